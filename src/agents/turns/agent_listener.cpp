#include "agents/turns/agent_listener.h"

#include "agents/adapters/agent_event_stream.h"
#include "agents/cli/terminal_text.h"
#include "base/text.h"

namespace pelora::agents {

void AgentListener::hear(std::string_view line) {
  if (audience_.stirs) audience_.stirs();
  auto said = output_.read(line);
  if (!said.session.empty()) session_ = said.session;
  if (said.ofTheProgram) remarks_.add(said.text);
  answered_ |= !said.ofTheProgram && !said.text.empty();
  if (!said.progress.empty()) {
    passOn();
    audience_.progress(said.progress);
  }
  if (!said.answer.empty()) answer_ = said.answer;
  text_ += isCodex_ && audience_.onlyAnswers ? text::trim(said.answer) : said.text;
  if (said.isOver) program_.cancel(Error("the turn is over", turnIsOver));
}

void AgentListener::passOn() { tell(std::exchange(text_, {}), audience_.text); }

void AgentListener::hearError(std::string_view line) {
  if (audience_.stirs) audience_.stirs();
  auto text = shownInTerminal(line) + "\n";  // some colour what they do, whoever reads it
  complaints_.add(text);
  // Codex writes about itself there, and repeats its prompt.
  if (!isCodex_) tell(text, audience_.errorText ? audience_.errorText : audience_.text);
}

Result<> AgentListener::outcome(const Result<>& ended) const {
  auto brokenOff = output_.brokenOff();
  if (ended && !brokenOff.empty()) return fail("{}", brokenOff);
  if (ended || ended.error().is(turnIsOver)) return {};
  auto remarks = remarks_.text();
  auto reason = text::isBlank(remarks) ? complaints_.text() : remarks;
  if (program_.ended() || text::isBlank(reason)) return ended;
  return fail("{}: {}", ended.error().text(), text::trim(reason));
}

void AgentListener::tell(std::string_view text, const std::function<void(std::string_view text)>& whom) {
  if (text.empty()) return;
  if ((told_ += text.size()) <= longestTurnText) return whom(text);
  program_.cancel(Error("the agent's answer had no end", endlessAnswer));
}

}  // namespace pelora::agents
