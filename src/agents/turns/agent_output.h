#pragma once

#include <string>
#include <string_view>

namespace pelora::agents {

// The content of a line of an agent's output; mostly one of these, or nothing.
struct AgentLine {
  std::string text;            // the next piece of the answer
  bool isFromProgram = false;  // the text isn't the model's: a warning, or why there is no answer
  std::string answer;          // the last message once more, when the turn is complete
  std::string progress;        // what the agent is doing: "Using local tools..."
  std::string session;         // the agent's own name for the conversation, by which it can be resumed
  bool isOver = false;         // nothing more will come: codex takes up to six more seconds to end
};

// Parses what an agent's program writes to its standard output in one turn. A line that is no event of the agent is
// text. The error output is no use for this: it has warnings, and from codex its whole prompt.
class AgentOutput {
 public:
  explicit AgentOutput(std::string_view agent) : agent_(agent) {}

  AgentLine read(std::string_view line);

  // Why the answer is incomplete though the program has reported no error, as opencode does. Else empty.
  std::string_view brokenOff() const { return brokenOff_; }

 private:
  AgentLine readClaude(std::string_view line);
  AgentLine readCodex(std::string_view line);
  AgentLine readOpencode(std::string_view line);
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
