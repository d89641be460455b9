#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"

namespace pelora::agents {

// A step of the service's work that was interrupted and goes on in the folder that it left.
struct Continuation {
  std::uint64_t attemptID = 0, checkpointID = 0;
  std::string decision, liveStateFingerprint, liveProgressJSON, progressJSON, interruptedAction, nextAction,
      uncertainty, role;

  // What its agent is told, behind the specification.
  std::string prompt() const;

  void members(auto&& json) {
    json("AttemptID", attemptID);
    json("CheckpointID", checkpointID);
    json("Decision", decision);
    json("LiveStateFingerprint", liveStateFingerprint);
    json("LiveProgressJSON", liveProgressJSON);
    json("ProgressJSON", progressJSON);
    json("InterruptedAction", interruptedAction);
    json("NextAction", nextAction);
    json("Uncertainty", uncertainty);
    json("Role", role);
  }
};

}  // namespace pelora::agents
