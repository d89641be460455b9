#pragma once

#include "runtime/protocol/execution_request.h"

namespace pelora::agents {

// From the strictest to the mildest.
enum class Leave {
  no,
  ask,       // the user, each time
  harmless,  // only what the permission rules know as harmless goes without asking
  yes,
};

// What an agent may do in a turn. Each adapter tells it to its agent in the agent's own words.
struct Posture {
  Leave edits;  // of files in the folder where it works; elsewhere it asks, or leaves it
  Leave commands;
  Leave web;
  Leave others;  // whatever else it has, such as tool servers of the user's own
};

Posture postureOf(const runtime::ExecutionRequest& request);

}  // namespace pelora::agents
