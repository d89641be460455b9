#pragma once

#include <functional>
#include <list>
#include <mutex>
#include <string>
#include <thread>

#include "base/context.h"

namespace pelora {

// Threads that belong to somebody. Each task gets a context that ends when the owner stops or the
// parent ends; the owner waits for all of them before it goes.
class Tasks {
 public:
  explicit Tasks(const Context& parent = Context()) : context_(parent.child()) {}
  ~Tasks() { stop(); }
  Tasks(const Tasks&) = delete;
  Tasks& operator=(const Tasks&) = delete;

  // `name` shows in debuggers (15 characters). Once stopped, nothing is started any more.
  void start(const std::string& name, std::function<void(const Context&)> work);

  // Ends the context and waits for every task. Not from within a task.
  void stop();

  // Waits for every task without ending it.
  void finish();

  const Context& context() const { return context_; }

 private:
  struct Task;
  void joinFinished();

  Context context_;
  std::mutex mutex_;
  std::list<std::shared_ptr<Task>> tasks_;
  bool stopped_ = false;
};

}  // namespace pelora
