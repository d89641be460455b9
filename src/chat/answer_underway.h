#pragma once

#include <optional>

#include "base/tasks.h"
#include "bridge/generations.h"
#include "chat/answers.h"

namespace pelora::chat {

// Stores the answer of a streamed job in its conversation: copies while it grows, and the whole at its end. When Pelora
// ends first, by itself or by a kill, the next process sends the last copy, which says so.
class AnswerUnderway {
 public:
  // `answer` has everything but the text, which comes from the generation. Without a conversation nothing is stored.
  AnswerUnderway(Answers& answers, Answer answer, Generation& generation);
  ~AnswerUnderway();  // without end() the job has failed

  // Sends the last frame of the job and stores the answer, unless a newer job has replaced this one. `error`: why it
  // isn't whole. `isNone`: what the generation has is no answer.
  void end(const Context& context, std::optional<Error> error, bool isNone = false);

 private:
  Answer soFar() const;
  void storeCopies(const Context& context);
  void storeCopy(const Context& context);

  Answers& answers_;
  const Answer answer_;
  Generation& generation_;
  Tasks tasks_;  // last: it uses the others
};

}  // namespace pelora::chat
