#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "base/result.h"

struct pollfd;

namespace pelora {

using Clock = std::chrono::steady_clock;
using Duration = std::chrono::nanoseconds;
using namespace std::chrono_literals;

// How long a piece of work may go on. Everything that waits takes one, and stops waiting when it
// ends: by cancel(), by its deadline, or with its parent. Copies share one life. Any thread may
// call anything.
class Context {
 public:
  // A context that ends only by cancel().
  Context();

  [[nodiscard]] Context child() const;
  [[nodiscard]] Context within(Duration limit) const;
  [[nodiscard]] Context until(Clock::time_point deadline) const;

  // One that ends with this context or with `other`, whichever is first.
  [[nodiscard]] Context endingWith(const Context& other) const;

  // For work that outlives its caller: neither the end nor the deadline of this one reaches it.
  [[nodiscard]] Context detached() const { return Context(); }

  // Ends this context and its children. Only the first cause counts.
  void cancel(Error cause = Error("context canceled", errors::cancelled)) const;

  bool ended() const;

  // Why it ended. Only for a context that has.
  Error cause() const;

  // The nearest deadline, its parents' included.
  std::optional<Clock::time_point> deadline() const;

  // Fails with the cause when the context ends first.
  Result<> sleep(Duration time) const;

  // Waits for this context to end. False when `limit` ended first.
  bool awaitEnd(const Context& limit) const;

  // Waits until `descriptor` can be read (or written), or has hung up.
  Result<> waitReadable(int descriptor) const;
  Result<> waitWritable(int descriptor) const;

  // Waits for the first of several descriptors, as ::poll() does.
  Result<> waitFor(std::span<pollfd> descriptors) const;

  // Runs `action` once when cancel() ends the context, on the thread that cancels; at once when it
  // has ended already. That thread may be one that serves everybody, so an action only wakes or signals
  // somebody: it never waits, writes, or takes a lock that is held for longer than a moment. What takes
  // time is done by a task that waits for the end. Dropping the handle takes the action back and waits
  // for it if it is running. Nobody is called at a deadline: whoever waits, waits no longer than
  // deadline() tells.
  class Watch;
  [[nodiscard]] Watch onCancel(std::function<void()> action) const;

 private:
  struct State;
  struct Parent;
  explicit Context(std::shared_ptr<State> state) : state_(std::move(state)) {}
  void endWith(Parent& place, const Context& parent) const;

  std::shared_ptr<State> state_;
};

class Context::Watch {
 public:
  Watch() = default;
  Watch(Watch&&) noexcept;
  Watch& operator=(Watch&&) noexcept;
  ~Watch();

 private:
  friend class Context;
  struct Action;
  Watch(std::weak_ptr<State> state, std::shared_ptr<Action> action);
  void drop();

  std::weak_ptr<State> state_;
  std::shared_ptr<Action> action_;
};

// Something that happens once. Copies tell of the same. As a context it is the time until then.
class Event {
 public:
  Event() : Event(Context()) {}

  // One that counts as set when `end` ends, if it wasn't before.
  static Event atLatestWith(const Context& end) { return Event(end.child()); }

  void set() const { before_.cancel(); }
  bool isSet() const { return before_.ended(); }

  // False when `limit` ended first.
  bool await(const Context& limit) const { return before_.awaitEnd(limit); }

  operator const Context&() const { return before_; }

 private:
  explicit Event(Context before) : before_(std::move(before)) {}

  Context before_;
};

// Blocks one thread until another one wakes it or its context ends.
//   Waiter waiter(context);
//   ... hand `waiter` to whoever shall call wake() ...
//   while (!ready()) if (!waiter.wait()) return waiter.cause();
class Waiter {
 public:
  explicit Waiter(const Context& context);
  ~Waiter();
  Waiter(const Waiter&) = delete;
  Waiter& operator=(const Waiter&) = delete;

  void wake();

  // False when the context has ended. A wake() since the last wait ends it at once.
  bool wait();

  // False when nobody woke it for `limit`; the context's end counts as a wake.
  bool waitAtMost(Duration limit);

 private:
  struct Flag;
  Context context_;
  std::shared_ptr<Flag> flag_;
  Context::Watch watch_;
};

}  // namespace pelora
