#pragma once

#include <set>
#include <string>
#include <string_view>

#include "agents/adapters/opencode/opencode_client.h"

namespace pelora::agents {

// Follows one turn among all that OpenCode's server tells: who speaks, what of it is an answer, how it gets on. Each
// event has to be added, in order and on one thread.
class OpencodeTranscript {
 public:
  explicit OpencodeTranscript(std::string sessionID) : sessionID_(std::move(sessionID)) {}

  enum class Speaker { agent, subagent, other, unnamed };  // sub-agents have sessions of their own
  Speaker add(const OpencodeEvent& event);

  // The piece of an answer in an event. The agent's thoughts and the summaries that it writes for itself are none.
  std::string_view textIn(const opencode::Properties& event) const;

  // Whether a tool is at work, which may take long without a word. A sub-agent isn't one: it can stall itself.
  bool isBusy() const { return !tools_.empty(); }

  // Why the turn can't come to an end: the model's provider refuses each request or doesn't answer for minutes, and
  // OpenCode never gives up. None as long as the agent gets on.
  const std::optional<Error>& hopeless() const { return hopeless_; }

 private:
  void follow(const opencode::Properties& event);
  void followRetry(const opencode::Status& status);

  const std::string sessionID_;
  std::set<std::string> subagents_;  // their sessions
  std::set<std::string> notes_;      // messages and parts that the agent writes for itself
  std::set<std::string> tools_;      // that run
  int refusals_ = 0;                 // since the agent has last got on
  Time firstFailed_;                 // since when the provider fails to answer the model's last request
  std::optional<Error> hopeless_;
};

// "run: npm test", "edit: main.ts"
std::string toolProgressLabel(const opencode::Part& part);

// The text of the agent's last message.
std::string textOf(const opencode::Reply& reply);

// Why a message that finished so has no end, which OpenCode takes for no error; empty when it is whole.
std::string_view whyBrokenOff(std::string_view finish);

}  // namespace pelora::agents
