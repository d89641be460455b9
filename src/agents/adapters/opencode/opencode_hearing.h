#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "agents/adapters/opencode/opencode_client.h"
#include "agents/adapters/opencode/opencode_records.h"
#include "runtime/protocol/runtime_event.h"

namespace pelora::agents {

// Finds the events of one turn among all that OpenCode's server tells, and the agent's answer in them. Each event is to
// be shown to it, in order and on one thread.
class OpencodeHearing {
 public:
  explicit OpencodeHearing(std::string sessionID) : sessionID_(std::move(sessionID)) {}

  enum class Speaker { agent, subagent, other, unnamed };  // sub-agents have sessions of their own
  Speaker speakerOf(const OpencodeEvent& event, const opencode::Properties& told);

  // What the agent says with an event. Its thoughts and the summaries that it writes for itself don't count.
  std::string_view textIn(const opencode::Properties& told) const;
  // The same as it goes on with the answer: with an empty line before another message.
  std::string answerIn(const opencode::Properties& told);

  // Whether a tool is at work, which may take long without a word. A sub-agent isn't one: it can stall itself.
  bool isBusy() const { return !tools_.empty(); }

  // Why the turn can't come to an end: the model's provider refuses each request, and OpenCode never gives up. Empty as
  // long as the agent gets on.
  std::string hopeless() const;

  // All of it, once the last message is whole.
  std::string wholeAnswer(const opencode::Reply& last) const;

 private:
  void follow(const opencode::Properties& told);

  const std::string sessionID_;
  std::set<std::string> subagents_;  // their sessions
  std::set<std::string> aside_;      // messages and parts that are no answer
  std::set<std::string> tools_;      // that run
  int refusals_ = 0;                 // since the agent has last got on
  std::string refusal_;              // the last one
  std::string messageID_, message_;  // what the agent says now
  std::string earlier_;              // and what it has said before, in other messages of the turn
};

// What OpenCode wants to run, or wants to do otherwise.
std::string askedCommand(const opencode::Properties& permission);

// The files that it wants to change. The patterns of such a permission begin at the top of the repository, wherever the
// agent works, and leave out where a file is moved to.
std::vector<std::string> editedFiles(const opencode::Properties& permission);

// All of it, as permission rules know tools.
runtime::AskedCall askedCall(const opencode::Properties& permission);

// At least one, which may be empty.
std::vector<opencode::Question> askedQuestions(const opencode::Properties& asked);

// The text of the agent's last message.
std::string textOf(const opencode::Reply& reply);

// Why a message that finished so has no end, which OpenCode takes for no error; empty when it is whole.
std::string_view whyBrokenOff(std::string_view finish);

}  // namespace pelora::agents
