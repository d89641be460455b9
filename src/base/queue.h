#pragma once

#include <algorithm>
#include <deque>
#include <mutex>
#include <optional>
#include <vector>

#include "base/context.h"

namespace pelora {

// A bounded hand-over between threads. Closing it refuses new items; those inside are still
// delivered.
template <class T>
class Queue {
 public:
  explicit Queue(std::size_t capacity) : capacity_(capacity) {}

  // Never waits: false when the queue is full or closed.
  bool offer(T item) {
    std::lock_guard lock(mutex_);
    if (closed_ || items_.size() >= capacity_) return false;
    items_.push_back(std::move(item));
    wakeAll(lock);
    return true;
  }

  // Waits for room. Fails when the queue is closed or the context ends.
  Result<> push(const Context& context, T item) {
    std::optional<Waiting> waiting;
    while (true) {
      {
        std::lock_guard lock(mutex_);
        if (closed_) return fail(errors::closed, "queue closed");
        if (items_.size() < capacity_) {
          items_.push_back(std::move(item));
          wakeAll(lock);
          return {};
        }
      }
      if (!waiting) {
        waiting.emplace(*this, context);
      } else if (!waiting->waiter.wait()) {
        return fail(context.cause());
      }
    }
  }

  // Waits for an item. None when the queue is closed and empty, or the context has ended.
  std::optional<T> pop(const Context& context) {
    std::optional<Waiting> waiting;
    while (true) {
      {
        std::lock_guard lock(mutex_);
        if (auto item = takeFirst(lock)) return item;
        if (closed_) return {};
      }
      if (!waiting) {
        waiting.emplace(*this, context);
      } else if (!waiting->waiter.wait()) {
        return {};
      }
    }
  }

  // An item that is there already.
  std::optional<T> poll() {
    std::lock_guard lock(mutex_);
    return takeFirst(lock);
  }

  // All that are there already. Whoever fills the queue is woken once, not after each item.
  std::deque<T> pollAll() {
    std::lock_guard lock(mutex_);
    auto items = std::exchange(items_, {});
    if (!items.empty()) wakeAll(lock);
    return items;
  }

  void close() {
    std::lock_guard lock(mutex_);
    closed_ = true;
    wakeAll(lock);
  }

  // Whether pop() would answer without waiting.
  bool ready() const {
    std::lock_guard lock(mutex_);
    return closed_ || !items_.empty();
  }

  // Wakes `waiter` at every change, until it is removed. For waitAny().
  void add(Waiter& waiter) {
    std::lock_guard lock(mutex_);
    waiters_.push_back(&waiter);
  }
  void remove(Waiter& waiter) {
    std::lock_guard lock(mutex_);
    waiters_.erase(std::find(waiters_.begin(), waiters_.end(), &waiter));
  }

 private:
  using Lock = std::lock_guard<std::mutex>;

  struct Waiting {
    Waiting(Queue& owner, const Context& context) : queue(owner), waiter(context) { queue.add(waiter); }
    ~Waiting() { queue.remove(waiter); }
    Queue& queue;
    Waiter waiter;
  };

  std::optional<T> takeFirst(const Lock& lock) {
    if (items_.empty()) return {};
    std::optional<T> item(std::move(items_.front()));
    items_.pop_front();
    wakeAll(lock);
    return item;
  }

  void wakeAll(const Lock&) {
    for (auto* waiter : waiters_) waiter->wake();
  }

  const std::size_t capacity_;
  mutable std::mutex mutex_;
  std::deque<T> items_;
  std::vector<Waiter*> waiters_;
  bool closed_ = false;
};

// For what only one thread may do at a time and what may take long, such as writing to a slow pipe.
// Unlike with a mutex, whoever waits for a turn stops when its context ends.
class Turns {
  struct GiveBack {
    void operator()(Queue<char>* taken) const { taken->poll(); }
  };

 public:
  using Turn = std::unique_ptr<Queue<char>, GiveBack>;  // lasts until it is dropped

  Result<Turn> take(const Context& context) {
    TRY(taken_.push(context, {}));
    return Turn(&taken_);
  }

 private:
  Queue<char> taken_{1};
};

// Waits until one of the queues has an item or is closed. False when the context ended first.
template <class... Items>
bool waitAny(const Context& context, Queue<Items>&... queues) {
  if ((queues.ready() || ...)) return true;
  Waiter waiter(context);
  (queues.add(waiter), ...);
  bool ready = false;
  while (!(ready = (queues.ready() || ...)) && waiter.wait()) {
  }
  (queues.remove(waiter), ...);
  return ready;
}

}  // namespace pelora
