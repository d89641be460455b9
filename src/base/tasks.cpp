#include "base/tasks.h"

#include <pthread.h>

#include <atomic>

namespace pelora {

struct Tasks::Task {
  std::thread thread;
  std::atomic<bool> finished = false;
};

void Tasks::start(const std::string& name, std::function<void(const Context&)> work) {
  std::lock_guard lock(mutex_);
  if (stopped_) return;
  joinFinished();
  auto task = std::make_shared<Task>();
  task->thread = std::thread([name, task, work = std::move(work), context = context_]() mutable {
    ::pthread_setname_np(::pthread_self(), name.substr(0, 15).c_str());
    std::exchange(work, nullptr)(context);  // what the work holds goes before the task counts as finished
    task->finished = true;
  });
  tasks_.push_back(std::move(task));
}

void Tasks::stop() {
  context_.cancel();
  finish();
}

void Tasks::finish() {
  std::list<std::shared_ptr<Task>> tasks;
  {
    std::lock_guard lock(mutex_);
    stopped_ = true;
    tasks.swap(tasks_);
  }
  for (auto& task : tasks) task->thread.join();
}

void Tasks::joinFinished() {
  tasks_.remove_if([](const auto& task) {
    if (!task->finished) return false;
    task->thread.join();
    return true;
  });
}

}  // namespace pelora
