#include "agents/turns/agent_listener.h"

#include "agents/adapters/agent_event_stream.h"
#include "agents/cli/terminal_text.h"
#include "base/text.h"

namespace pelora::agents {

void AgentListener::onLine(std::string_view line) {
  if (handlers_.anyLine) handlers_.anyLine();
  auto content = output_->read(line);
  if (!content.session.empty()) session_ = content.session;
  if (content.isFromProgram) remarks_.add(content.text);
  refused_ |= content.isRefused;
  answered_ |= !content.isFromProgram && !content.text.empty();
  if (!content.progress.empty()) {
    flush();
    handlers_.progress(content.progress);
  }
  if (!content.answer.empty()) answer_ = content.answer;
  text_ += thinksAloud_ && handlers_.onlyAnswers ? text::trim(content.answer) : content.text;
  if (content.isOver) program_.cancel(Error("the turn is over", turnIsOver));
}

void AgentListener::flush() { emit(std::exchange(text_, {}), handlers_.text); }

void AgentListener::onErrorLine(std::string_view line) {
  if (handlers_.anyLine) handlers_.anyLine();
  auto text = shownInTerminal(line) + "\n";  // some use colours even here
  complaints_.add(text);
  if (!thinksAloud_) emit(text, handlers_.errorText ? handlers_.errorText : handlers_.text);
}

Result<> AgentListener::outcome(const Result<>& ended) const {
  auto brokenOff = output_->brokenOff();
  if (ended && !brokenOff.empty()) return fail("{}", brokenOff);
  if (ended || ended.error().is(turnIsOver)) return {};
  auto remarks = remarks_.text();
  auto reason = text::isBlank(remarks) ? complaints_.text() : remarks;
  if (program_.ended() || text::isBlank(reason)) return ended;
  return fail("{}: {}", ended.error().text(), text::trim(reason));
}

void AgentListener::emit(std::string_view text, const std::function<void(std::string_view text)>& handler) {
  if (text.empty()) return;
  if ((length_ += text.size()) <= longestTurnText) return handler(text);
  program_.cancel(Error("the agent's answer had no end", endlessAnswer));
}

}  // namespace pelora::agents
