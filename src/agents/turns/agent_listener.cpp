#include "agents/turns/agent_listener.h"

#include "agents/adapters/agent_event_stream.h"
#include "agents/turns/agent_program.h"
#include "base/text.h"

namespace pelora::agents {

void AgentListener::hear(std::string_view line) {
  auto said = output_.read(line);
  if (!said.session.empty()) session_ = said.session;
  if (said.ofTheProgram) remarks_.add(said.text);
  if (!said.progress.empty()) {
    passOn();
    audience_.progress(said.progress);
  }
  text_ += isCodex_ && audience_.onlyAnswers ? text::trim(said.answer) : said.text;
  if (said.isOver) program_.cancel(Error("the turn is over", turnIsOver));
}

void AgentListener::passOn() { tell(std::exchange(text_, {})); }

// Codex writes about itself there.
void AgentListener::hearError(std::string_view line) {
  auto text = std::string(line) + "\n";
  complaints_.add(text);
  if (!isCodex_) tell(text);
}

std::string AgentListener::reason() const {
  auto remarks = remarks_.text();
  return std::string(text::trim(text::isBlank(remarks) ? complaints_.text() : remarks));
}

void AgentListener::tell(std::string_view text) {
  if (text.empty()) return;
  if ((told_ += text.size()) <= longestTurnText) return audience_.text(text);
  program_.cancel(Error("the agent's answer had no end", endlessAnswer));
}

}  // namespace pelora::agents
