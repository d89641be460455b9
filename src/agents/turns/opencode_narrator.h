#pragma once

#include <map>
#include <set>
#include <string>

#include "agents/adapters/opencode/opencode_transcript.h"
#include "agents/adapters/stall_watch.h"
#include "agents/turns/agent_driver.h"
#include "base/tasks.h"

namespace pelora::agents {

// Turns OpenCode's events of one turn into plain text, and has the broker decide on its requests.
class OpencodeNarrator {
 public:
  struct Turn {
    const OpencodeClient& client;
    std::string sessionID;
    Broker& broker;
    const TurnTask& task;
    StallWatch& watch;
  };
  OpencodeNarrator(const Context& context, Turn turn)
      : turn_(std::move(turn)),
        asker_(askerOf(turn_.task.run, *turn_.task.inputs, turn_.task.folder)),
        transcript_(turn_.sessionID),
        answering_(context) {}

  // One at a time; never waits for a person. Fails when the turn can't come to an end any more.
  Result<> tell(const OpencodeEvent& event);

  // The events so far, for logs and errors: "events=7 meaningful=5 deltaBytes=120 last=session.idle".
  std::string summary() const;

 private:
  using Properties = opencode::Properties;
  using Answer = void (OpencodeNarrator::*)(const Context& question, const Properties& asked);

  void say(std::string_view text);
  std::string progressOf(const opencode::Part& part);
  void attend(const Properties& asked, Answer answer);
  void answerPermission(const Context& question, const Properties& asked);
  void answerQuestion(const Context& question, const Properties& asked);

  const Turn turn_;
  const Asker asker_;
  OpencodeTranscript transcript_;
  std::set<std::string> told_;              // messages about tools, of which each is shown once
  std::map<std::string, Event> questions_;  // by id; set when somebody has answered it
  int events_ = 0, meaningful_ = 0;
  std::size_t said_ = 0;  // bytes
  std::string last_ = "none";
  Tasks answering_;  // last: they use the rest
};

}  // namespace pelora::agents
