#pragma once

#include <optional>
#include <string>
#include <vector>

#include "runtime/protocol/runtime_event.h"

namespace pelora::runtime {

// How a turn has ended.
struct Outcome {
  std::string status;        // "completed", "failed", "cancelled", "interrupted"
  std::string code = {};     // of the message
  std::string message = {};  // why it failed, for the user; may be empty
};

inline const Outcome interrupted = {"interrupted", "bridge_restarted",
                                    "Pelora was restarted before this request was finished."};

// What the engine itself tells of a turn.
EventEnvelope progressEvent(std::string summary);
EventEnvelope errorEvent(const Outcome& outcome);
EventEnvelope statusEvent(std::string status);

// What an adapter has told of a turn, and what follows from it.
class OutcomeFinder {
 public:
  void look(const EventEnvelope& event);

  bool nothing() const { return !any_; }
  const std::string& status() const { return status_; }               // the last one
  const std::optional<std::string>& error() const { return error_; }  // what the last one tells

  // What there is of an answer that broke off, as a message: later turns can go on from there.
  std::vector<EventEnvelope> brokenOff() const;

  // How the turn has ended, whether or not more events were to come. None when they were needed.
  std::optional<Outcome> end() const;

  // How it has ended when no more can come.
  Outcome outcome() const;

 private:
  std::optional<Outcome> outcomeOfStatus() const;

  bool any_ = false, answer_ = false;
  std::string status_, pieces_;  // the latter of a message that isn't whole yet
  std::optional<std::string> error_;
};

}  // namespace pelora::runtime
