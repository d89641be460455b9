#pragma once

#include <pthread.h>

#include <exception>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/context.h"

namespace pelora {

// Threads that belong to somebody. Each task gets a context that ends when the owner stops or the
// parent ends; the owner waits for all of them before it goes. An exception ends only the task that
// threw it. Fit for thousands of short tasks a second, and for thousands that wait for hours.
class Tasks {
 public:
  explicit Tasks(const Context& parent = Context()) : context_(parent.child()) {}
  ~Tasks() { stop(); }
  Tasks(const Tasks&) = delete;
  Tasks& operator=(const Tasks&) = delete;

  // `name` shows in debuggers (15 characters). Fails when the system has no thread left, and with
  // errors::closed once stop() or finish() was called. A task has a stack of 2 MiB.
  Result<> start(const std::string& name, std::function<void(const Context&)> work);

  // Ends the context and waits for every task. Not from within a task.
  void stop();

  // Waits for every task without ending it. False when `context` ended first. Not from within a task.
  bool finish(const Context& context);

  const Context& context() const { return context_; }

 private:
  struct Task;
  static void* run(void* task);
  void leave(std::optional<pthread_t> thread);

  const Context context_;
  const Event allEnded_;  // no task is left, and no other can follow
  std::mutex mutex_;
  std::size_t running_ = 0;
  bool closed_ = false;
  std::optional<pthread_t> lastEnded_;  // not yet joined
};

// What an exception tells, without what a library may cite.
Error errorOf(const std::exception_ptr& thrown);

// For a catch block: tells on standard error, in one line, that `what` failed and why.
void reportException(std::string_view what);

}  // namespace pelora
