#pragma once

#include "runtime/protocol/execution_request.h"

namespace pelora::agents {

// From the strictest to the mildest.
enum class Permission { no, ask, yes };

// What an agent may do in a turn before it asks. Where nobody is there for questions, it is "yes" or "no".
struct Posture {
  Permission edits;  // of files in the folder where it works; elsewhere it asks, or leaves it
  Permission commands;
  Permission others;  // whatever else it has, such as tool servers of the user's own
};

Posture postureOf(const runtime::ExecutionRequest& request);

}  // namespace pelora::agents
