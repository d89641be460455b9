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

// Events of the engine itself.
EventEnvelope progressEvent(std::string summary);
EventEnvelope errorEvent(const Outcome& outcome);
EventEnvelope statusEvent(std::string status);

// Finds out how a turn has ended, from the events of its adapter.
class OutcomeFinder {
 public:
  void add(const EventEnvelope& event);

  bool isEmpty() const { return !any_; }
  const std::string& status() const { return status_; }               // the last one
  const std::optional<std::string>& error() const { return error_; }  // the text of the last one
  bool isRefused() const { return refused_; }                         // the model has refused something

  // The beginning of an answer that has no end, as a message that later turns can go on from; else nothing.
  std::vector<EventEnvelope> unfinishedAnswer() const;

  // How the turn has ended if no event can come any more.
  Outcome outcome() const;

  // The same where events may have been lost. None when one of them could change it.
  std::optional<Outcome> certainOutcome() const;

 private:
  std::optional<Outcome> outcomeOfStatus() const;

  bool any_ = false, answer_ = false, refused_ = false;
  std::string status_, pieces_;  // the latter of a message that isn't whole yet
  std::optional<std::string> error_;
};

}  // namespace pelora::runtime
