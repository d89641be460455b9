#pragma once

#include <functional>
#include <string>

#include "runtime/protocol/execution_request.h"

namespace pelora::agents {

// From the strictest to the mildest.
enum class Permission {
  no,
  ask,       // the user, each time
  harmless,  // only what the permission rules know as harmless goes without asking
  yes,
};

// What an agent may do in a turn. Each adapter tells it to its agent in the agent's own words. Where nobody is there
// for questions, it is "yes" or "no".
struct Posture {
  Permission edits;  // of files in the folder where it works; elsewhere it asks, or leaves it
  Permission commands;
  Permission web;
  Permission others;  // whatever else it has, such as tool servers of the user's own
};

Posture postureOf(const runtime::ExecutionRequest& request);

// Whether the permission rules know a shell command as harmless.
using IsHarmless = std::function<bool(const runtime::ExecutionRequest& request, const std::string& command)>;

// Whether an agent that asks gets its leave without the user. `command` is all that a shell would run.
bool goesUnasked(const runtime::ExecutionRequest& request, Permission Posture::*what, const std::string& command,
                 const IsHarmless& isHarmless);

}  // namespace pelora::agents
