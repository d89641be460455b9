#include "base/tasks.h"

#include "base/standard_error.h"

namespace pelora {

namespace {

// Only what a task touches takes memory, unless there is room for one of the huge pages (2 MiB) that
// some systems hand out.
constexpr std::size_t stackSize = (2 << 20) - (64 << 10);

int startThread(pthread_t& thread, void* (*run)(void*), void* argument) {
  pthread_attr_t attributes;
  ::pthread_attr_init(&attributes);
  ::pthread_attr_setstacksize(&attributes, stackSize);
  int error = ::pthread_create(&thread, &attributes, run, argument);
  ::pthread_attr_destroy(&attributes);
  return error;
}

}  // namespace

struct Tasks::Task {
  Tasks& owner;
  std::string name;
  std::function<void(const Context&)> work;
};

Result<> Tasks::start(const std::string& name, std::function<void(const Context&)> work) {
  auto task = std::make_unique<Task>(*this, name, std::move(work));
  {
    std::lock_guard lock(mutex_);
    if (closed_) return fail(errors::closed, "{}: no task is started any more", name);
    ++running_;
  }
  pthread_t thread;
  if (int error = startThread(thread, run, task.get()); error != 0) {
    leave({});
    return fail("no thread left for {}: {}", name, Error::ofSystem(error).text());
  }
  (void)task.release();
  return {};
}

void* Tasks::run(void* argument) {
  std::unique_ptr<Task> task(static_cast<Task*>(argument));
  ::pthread_setname_np(::pthread_self(), task->name.substr(0, 15).c_str());
  try {
    task->work(task->owner.context_);
  } catch (...) {
    reportException(task->name);
  }
  auto& owner = task->owner;
  task.reset();  // what the work holds goes before the task counts as ended
  owner.leave(::pthread_self());
  return nullptr;
}

// Each ended thread is joined by the next that ends. It counts as ended only when nothing is left to do but
// to exit: if it still waited for others, they would pile up behind each other.
void Tasks::leave(std::optional<pthread_t> thread) {
  std::unique_lock lock(mutex_);
  while (auto before = std::exchange(lastEnded_, {})) {
    lock.unlock();
    ::pthread_join(*before, nullptr);
    lock.lock();
  }
  lastEnded_ = thread;
  bool last = --running_ == 0 && closed_;
  lock.unlock();
  if (last) allEnded_.set();
}

void Tasks::stop() {
  context_.cancel();
  finish(Context());
}

bool Tasks::finish(const Context& context) {
  bool idle;
  {
    std::lock_guard lock(mutex_);
    closed_ = true;
    idle = running_ == 0;
  }
  if (idle) allEnded_.set();
  if (!allEnded_.await(context)) return false;
  std::unique_lock lock(mutex_);
  auto last = std::exchange(lastEnded_, {});
  lock.unlock();
  if (last) ::pthread_join(*last, nullptr);
  return true;
}

// Libraries cite what they choked on, which may be a secret: nothing from the first quote on is told.
Error errorOf(const std::exception_ptr& thrown) {
  std::string reason = "unknown exception";
  try {
    std::rethrow_exception(thrown);
  } catch (const std::bad_alloc&) {
    reason = "out of memory";
  } catch (const std::exception& exception) {
    reason = exception.what();
  } catch (...) {
  }
  return Error(reason.substr(0, reason.find_first_of("'\"\n")));
}

void reportException(std::string_view what) {
  writeToStandardError(fmt::format("{} failed: {}", what, errorOf(std::current_exception()).text()));
}

}  // namespace pelora
