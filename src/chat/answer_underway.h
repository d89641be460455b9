#pragma once

#include <functional>

#include "base/tasks.h"
#include "bridge/generations.h"
#include "chat/answers.h"

namespace pelora::chat {

// The answer that a streamed job gives, on its way into its conversation. Copies are kept while it grows, so that a
// process that is killed loses little of it.
class AnswerUnderway {
 public:
  // `answer` tells whose it is; its text comes from the generation. One without a conversation is kept nowhere.
  AnswerUnderway(Answers& answers, Answer answer, Generation& generation);
  ~AnswerUnderway();  // without end() the job has failed

  // The last frame of the job, after which nobody gets any more. The answer is stored, unless a newer job has taken the
  // place of this one or it `isNone`.
  void end(const Context& context, std::optional<Error> error, bool isNone = false);

 private:
  Answer soFar() const;
  void keepCopies(const Context& context);

  Answers& answers_;
  const Answer answer_;
  Generation& generation_;
  Tasks tasks_;  // last: it uses the others
};

}  // namespace pelora::chat
