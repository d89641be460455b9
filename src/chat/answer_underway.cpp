#include "chat/answer_underway.h"

namespace pelora::chat {

AnswerUnderway::AnswerUnderway(Answers& answers, Answer answer, Generation& generation)
    : answers_(answers), answer_(std::move(answer)), generation_(generation) {
  (void)tasks_.start("keep answer", [this](const Context& context) { storeCopies(context); });
}

AnswerUnderway::~AnswerUnderway() {
  if (generation_.isDone()) return;
  generation_.record("error", R"({"error":"internal error"})");
  generation_.finish(Error("internal error"));
}

void AnswerUnderway::storeCopies(const Context& context) {
  constexpr auto between = 2s;
  for (std::optional<std::size_t> kept; context.sleep(between);) {  // also of one that has said nothing yet
    auto length = generation_.contentString().size();
    if (std::exchange(kept, length) != length) storeCopy(context);
  }
}

void AnswerUnderway::storeCopy(const Context& context) {
  auto unfinished = soFar();
  if (!unfinished.content.empty()) unfinished.content += "\n\n";
  unfinished.content += "Pelora ended before this was finished.";  // only then does somebody read the copy
  answers_.storeUnfinished(context, unfinished);
}

void AnswerUnderway::end(const Context& context, std::optional<Error> error, bool isNone) {
  tasks_.stop();
  // A client that has got the end may begin the next job at once, which must not discard this answer.
  bool replaced = generation_.isDiscarded();
  generation_.record({}, "[DONE]");
  if (error && !replaced && answers_.bridge().context().ended()) {
    storeCopy(Context());
  } else if (replaced || isNone || generation_.contentString().empty()) {
    answers_.forget(soFar());
  } else {
    answers_.persistAssistantMessage(context, soFar());
  }
  generation_.finish(std::move(error));
}

Answer AnswerUnderway::soFar() const {
  auto answer = answer_;
  answer.content = generation_.contentString();
  answer.clientMsgID = generation_.idempotencyKey();
  return answer;
}

}  // namespace pelora::chat
