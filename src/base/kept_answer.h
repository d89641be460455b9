#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/tasks.h"

namespace pelora {

// The last answer to a question that takes its time, such as one to a program. It is asked in the background, never
// twice at once, and goes on when nobody waits any more: what it brings serves the next caller. One that fails, throws
// or is cut off leaves the last answer as it was. Any thread may call.
//   KeptAnswer<Engine> engine(bridge.context(), "engine", detectEngine);
//   auto now = engine.get(context, 8s);  // waits for a new answer when the last one is older
//   engine.renew(8s);                    // never waits
//   auto known = engine.last();
template <class T>
class KeptAnswer {
 public:
  // Gives up when the context ends, which has no deadline of its own.
  using Ask = std::function<Result<T>(const Context& context)>;

  // Nothing is asked yet, and nothing after the end of `life`. `name` shows in debuggers and in logs.
  KeptAnswer(const Context& life, std::string name, Ask ask)
      : name_(std::move(name)), ask_(std::move(ask)), tasks_(life) {}

  // None when there is no answer yet, or none that is new enough.
  std::optional<T> last(Duration age = Duration::max()) const {
    std::lock_guard lock(mutex_);
    return Clock::now() - answeredAt_ < age ? answer_ : std::nullopt;
  }

  // Has it asked, unless that was done within `age`, with or without success. The event is the end of the question
  // that runs now; it is set when none does.
  Event renew(Duration age = {}) {
    std::shared_ptr<const Question> question;
    {
      std::lock_guard lock(mutex_);
      if (question_) return question_->done;
      if (askedAt_ && Clock::now() - *askedAt_ < age) return over();
      question = question_ = std::make_shared<const Question>(tasks_.context());
    }
    auto work = [this, question](const Context&) { keep(*question, ask(*question)); };
    if (!tasks_.start(name_, work)) keep(*question, {});
    return question->done;
  }

  // The last answer, after waiting for a new one if it is older than `age`. An older one is better than none, when the
  // context ends first or the question fails.
  std::optional<T> get(const Context& context, Duration age) {
    while (renew(age).await(context)) {
      std::lock_guard lock(mutex_);
      if (askedAt_ || tasks_.context().ended()) return answer_;  // else it has been forgotten meanwhile
    }
    return last();
  }

  bool isAsked() const {
    std::lock_guard lock(mutex_);
    return question_ && !question_->done.isSet();
  }

  // How long it took to ask the last time, or takes now if that is longer already. Nobody need wait for a program that
  // is known to hang.
  Duration takes() const {
    std::lock_guard lock(mutex_);
    return question_ ? std::max<Duration>(took_, Clock::now() - question_->began) : took_;
  }

  // For when the answer would be another one now. That to a question which runs isn't kept either: it is asked again
  // for whoever waits.
  void forget() {
    std::unique_lock lock(mutex_);
    answer_.reset();
    askedAt_.reset();
    auto question = std::exchange(question_, nullptr);
    lock.unlock();
    if (question) question->done.set();
  }

 private:
  struct Question {
    explicit Question(const Context& life) : done(Event::atLatestWith(life)) {}
    const Event done;
    const Clock::time_point began = Clock::now();
  };

  static Event over() {
    Event event;
    event.set();
    return event;
  }

  std::optional<T> ask(const Question& question) const try {
    auto answer = ask_(question.done);
    return answer ? std::optional<T>(std::move(*answer)) : std::nullopt;
  } catch (...) {
    reportException(name_);
    return {};
  }

  void keep(const Question& question, std::optional<T> answer) {
    std::unique_lock lock(mutex_);
    // Otherwise it tells of this program's end, or of what has been forgotten.
    if (question_.get() == &question && !question.done.isSet()) {
      question_.reset();
      askedAt_ = Clock::now();
      took_ = *askedAt_ - question.began;
      if (answer) {
        answer_ = std::move(answer);
        answeredAt_ = *askedAt_;
      }
    }
    lock.unlock();
    question.done.set();
  }

  const std::string name_;
  const Ask ask_;
  mutable std::mutex mutex_;
  std::optional<T> answer_;
  Clock::time_point answeredAt_;
  std::optional<Clock::time_point> askedAt_;  // when the last question ended
  Duration took_{};
  std::shared_ptr<const Question> question_;  // that runs now
  Tasks tasks_;                               // last: they use the rest
};

}  // namespace pelora
