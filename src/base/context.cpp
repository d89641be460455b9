#include "base/context.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <unordered_set>

namespace pelora {

// The mutex is held while the action runs, so that dropping the watch from another thread waits for
// it. It is recursive because an action may drop its own watch.
struct Context::Watch::Action {
  std::recursive_mutex mutex;
  std::function<void()> function;

  void run() {
    std::lock_guard lock(mutex);
    if (auto taken = std::exchange(function, nullptr)) taken();
  }
  void forget() {
    std::lock_guard lock(mutex);
    function = nullptr;
  }
};

struct Context::Parent {
  std::shared_ptr<State> state;  // kept alive: the end of those further up comes through it
  Watch end;
};

struct Context::State {
  std::atomic<bool> cancelled = false;
  std::optional<Clock::time_point> deadline;
  std::mutex mutex;
  std::optional<Error> cause;
  std::unordered_set<std::shared_ptr<Watch::Action>> actions;
  Parent first, second;  // last, so that they are dropped first

  bool expired() const { return deadline && Clock::now() >= *deadline; }
};

Context::Context() : state_(std::make_shared<State>()) {}

Context Context::child() const { return until(Clock::time_point::max()); }

Context Context::until(Clock::time_point deadline) const {
  Context child;
  auto& state = *child.state_;
  state.deadline = state_->deadline;
  if (deadline < state.deadline.value_or(Clock::time_point::max())) state.deadline = deadline;
  child.endWith(state.first, *this);
  return child;
}

Context Context::endingWith(const Context& other) const {
  auto both = until(other.deadline().value_or(Clock::time_point::max()));
  both.endWith(both.state_->second, other);
  return both;
}

void Context::endWith(Parent& place, const Context& parent) const {
  place.state = parent.state_;
  place.end = parent.onCancel([child = std::weak_ptr(state_), parent = std::weak_ptr(parent.state_)] {
    if (auto living = child.lock()) Context(living).cancel(Context(parent.lock()).cause());
  });
}

Context Context::within(Duration limit) const { return until(Clock::now() + limit); }

void Context::cancel(Error cause) const {
  std::unordered_set<std::shared_ptr<Watch::Action>> actions;
  {
    std::lock_guard lock(state_->mutex);
    if (state_->cancelled) return;
    state_->cause = state_->expired() ? Error("context deadline exceeded", errors::timedOut) : std::move(cause);
    state_->cancelled = true;
    actions.swap(state_->actions);
  }
  for (const auto& action : actions) action->run();
}

bool Context::ended() const { return state_->cancelled || state_->expired(); }

Error Context::cause() const {
  std::lock_guard lock(state_->mutex);
  return state_->cause ? *state_->cause : Error("context deadline exceeded", errors::timedOut);
}

std::optional<Clock::time_point> Context::deadline() const { return state_->deadline; }

bool Context::awaitEnd(const Context& limit) const {
  Waiter waiter(endingWith(limit));
  while (waiter.wait()) {
  }
  return ended();
}

Context::Watch Context::onCancel(std::function<void()> action) const {
  auto entry = std::make_shared<Watch::Action>();
  entry->function = std::move(action);
  {
    std::lock_guard lock(state_->mutex);
    if (!state_->cancelled && !state_->expired()) {
      state_->actions.insert(entry);
      return Watch(state_, std::move(entry));
    }
  }
  entry->run();
  return Watch();
}

Context::Watch::Watch(std::weak_ptr<State> state, std::shared_ptr<Action> action)
    : state_(std::move(state)), action_(std::move(action)) {}

Context::Watch::Watch(Watch&& other) noexcept
    : state_(std::move(other.state_)), action_(std::exchange(other.action_, nullptr)) {}

Context::Watch& Context::Watch::operator=(Watch&& other) noexcept {
  drop();
  state_ = std::move(other.state_);
  action_ = std::exchange(other.action_, nullptr);
  return *this;
}

Context::Watch::~Watch() { drop(); }

void Context::Watch::drop() {
  auto action = std::exchange(action_, nullptr);
  if (!action) return;
  if (auto state = state_.lock()) {
    std::lock_guard lock(state->mutex);
    state->actions.erase(action);
  }
  action->forget();
}

namespace {

// One event descriptor for each thread that ever waits for another descriptor.
class ThreadEvent {
 public:
  ~ThreadEvent() { ::close(descriptor_); }

  // Negative when the process has no descriptor left.
  int descriptor() {
    if (descriptor_ < 0) descriptor_ = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    return descriptor_;
  }
  void clear() const {
    eventfd_t count;
    ::eventfd_read(descriptor_, &count);
  }

 private:
  int descriptor_ = -1;
};

timespec partsOf(Duration time) {
  auto seconds = std::chrono::duration_cast<std::chrono::seconds>(time);
  return {.tv_sec = seconds.count(), .tv_nsec = (time - seconds).count()};
}

}  // namespace

Result<> Context::waitFor(std::span<pollfd> descriptors) const {
  thread_local ThreadEvent event;
  const int wake = event.descriptor();
  std::vector<pollfd> all(descriptors.begin(), descriptors.end());
  all.push_back({wake, POLLIN, 0});
  bool woken = false;
  int polled = 0;
  {
    auto watch = onCancel([wake, &woken] {
      woken = true;
      ::eventfd_write(wake, 1);
    });
    do {
      auto until = state_->deadline;
      if (wake < 0) until = std::min(Clock::now() + 50ms, until.value_or(Clock::time_point::max()));
      auto limit = partsOf(until ? std::max<Duration>(*until - Clock::now(), 0ns) : 0ns);
      polled = ::ppoll(all.data(), all.size(), until ? &limit : nullptr, nullptr);
    } while (polled < 0 ? errno == EINTR : polled == 0 && !ended());
  }
  auto error = errno;
  if (woken) event.clear();
  std::copy_n(all.begin(), descriptors.size(), descriptors.begin());
  if (polled < 0) return fail(Error::ofSystem(error));
  if (ended()) return fail(cause());
  return {};
}

// The steady clock, by which contexts end, stands still meanwhile. Without the timer that one does.
Result<> Context::sleep(Duration time) const {
  pollfd timer{::timerfd_create(CLOCK_BOOTTIME, TFD_CLOEXEC), POLLIN, 0};
  const itimerspec end{.it_value = partsOf(time)};
  ::timerfd_settime(timer.fd, 0, &end, nullptr);
  (void)within(time).waitFor({&timer, 1});
  ::close(timer.fd);
  if (ended()) return fail(cause());
  return {};
}

Result<> Context::waitReadable(int descriptor) const {
  pollfd one{descriptor, POLLIN, 0};
  return waitFor({&one, 1});
}

Result<> Context::waitWritable(int descriptor) const {
  pollfd one{descriptor, POLLOUT, 0};
  return waitFor({&one, 1});
}

struct Waiter::Flag {
  std::mutex mutex;
  std::condition_variable changed;
  bool woken = false;

  void raise() {
    {
      std::lock_guard lock(mutex);
      if (std::exchange(woken, true)) return;
    }
    changed.notify_all();
  }
};

Waiter::Waiter(const Context& context)
    : context_(context), flag_(std::make_shared<Flag>()), watch_(context.onCancel([flag = flag_] { flag->raise(); })) {}

Waiter::~Waiter() = default;

void Waiter::wake() { flag_->raise(); }

bool Waiter::wait() {
  std::unique_lock lock(flag_->mutex);
  auto woken = [&] { return flag_->woken; };
  if (auto deadline = context_.deadline()) {
    flag_->changed.wait_until(lock, *deadline, woken);
  } else {
    flag_->changed.wait(lock, woken);
  }
  flag_->woken = false;
  return !context_.ended();
}

bool Waiter::waitAtMost(Duration limit) {
  std::unique_lock lock(flag_->mutex);
  auto end = Clock::now() + limit;
  if (auto deadline = context_.deadline()) end = std::min(end, *deadline);
  bool woken = flag_->changed.wait_until(lock, end, [&] { return flag_->woken; });
  flag_->woken = false;
  return woken || context_.ended();
}

}  // namespace pelora
