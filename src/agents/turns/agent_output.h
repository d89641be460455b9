#pragma once

#include <string>
#include <string_view>

namespace pelora::agents {

// What a line of an agent's output tells; mostly one of these, or nothing.
struct AgentSaid {
  std::string text;           // goes on with the answer
  bool ofTheProgram = false;  // the text isn't the model's: a warning, or why there is no answer
  std::string answer;         // its last text again, when the turn is complete
  std::string progress;       // what the agent is doing: "Using local tools..."
  std::string session;        // the agent's own name for the conversation, by which it can be resumed
  bool isOver = false;        // nothing more will come: codex takes up to six more seconds to end
};

// Understands what an agent's program writes to its standard output in one turn. A line that is no event of the agent
// is text. The error output holds other things: warnings, and from codex its whole prompt.
class AgentOutput {
 public:
  explicit AgentOutput(std::string_view agent) : agent_(agent) {}

  AgentSaid read(std::string_view line);

  // Why the answer has no end though the program finds nothing wrong with it: opencode. Else empty.
  std::string_view brokenOff() const { return brokenOff_; }

 private:
  AgentSaid readClaude(std::string_view line);
  AgentSaid readCodex(std::string_view line);
  AgentSaid readOpencode(std::string_view line);
  std::string restOf(const std::string& block);
  std::string paragraph(std::string_view text);

  const std::string agent_;
  bool said_ = false;       // some text of the answer
  bool streaming_ = false;  // claude: the next piece belongs to the same block
  std::string block_;       // claude: the last text, as far as it has come
  std::string answer_;      // codex: so far
  std::string_view brokenOff_;  // opencode: why its last step has no end
};

}  // namespace pelora::agents
