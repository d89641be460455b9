#pragma once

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
    put(std::move(item), lock);
    return true;
  }

  // Waits for room. Fails when the queue is closed or the context ends.
  Result<> push(const Context& context, T item) {
    std::optional<Place> place;
    while (true) {
      {
        std::lock_guard lock(mutex_);
        if (closed_) return fail(errors::closed, "queue closed");
        if (items_.size() < capacity_) {
          put(std::move(item), lock);
          return {};
        }
      }
      if (!place) {
        place.emplace(*this, senders_, context);
      } else if (!place->waiter.wait()) {
        return fail(context.cause());
      }
    }
  }

  // Waits for an item. None when the queue is closed and empty, or the context has ended.
  std::optional<T> pop(const Context& context) {
    std::optional<Place> place;
    while (true) {
      {
        std::lock_guard lock(mutex_);
        if (auto item = takeFirst(lock)) return item;
        if (closed_) return {};
      }
      if (!place) {
        place.emplace(*this, receivers_, context);
      } else if (!place->waiter.wait()) {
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
    if (!items.empty()) wakeNext(lock);
    return items;
  }

  void close() {
    std::lock_guard lock(mutex_);
    closed_ = true;
    wakeNext(lock);
  }

  // Whether pop() would answer without waiting.
  bool ready() const {
    std::lock_guard lock(mutex_);
    return closed_ || !items_.empty();
  }

  // Wakes `waiter` whenever the queue is ready, until it is removed. For waitAny().
  void add(Waiter& waiter) {
    std::lock_guard lock(mutex_);
    watchers_.push_back(&waiter);
  }
  void remove(Waiter& waiter) {
    std::lock_guard lock(mutex_);
    std::erase(watchers_, &waiter);
  }

 private:
  using Lock = std::lock_guard<std::mutex>;
  using Line = std::vector<Waiter*>;

  // In the line of those who wait for an item, or for room.
  struct Place {
    Place(Queue& owner, Line& taken, const Context& context) : queue(owner), line(taken), waiter(context) {
      Lock lock(queue.mutex_);
      line.push_back(&waiter);
    }
    ~Place() {
      Lock lock(queue.mutex_);
      std::erase(line, &waiter);
      queue.wakeNext(lock);
    }
    Queue& queue;
    Line& line;
    Waiter waiter;
  };

  void put(T item, const Lock& lock) {
    items_.push_back(std::move(item));
    wakeNext(lock);
  }

  std::optional<T> takeFirst(const Lock& lock) {
    if (items_.empty()) return {};
    std::optional<T> item(std::move(items_.front()));
    items_.pop_front();
    wakeNext(lock);
    return item;
  }

  // Only the first of a line, who will do the same on leaving it: what there is may be for one alone.
  void wakeNext(const Lock&) {
    bool ready = closed_ || !items_.empty(), hasRoom = closed_ || items_.size() < capacity_;
    if (ready && !receivers_.empty()) receivers_.front()->wake();
    if (hasRoom && !senders_.empty()) senders_.front()->wake();
    if (!ready) return;
    for (auto* waiter : watchers_) waiter->wake();
  }

  const std::size_t capacity_;
  mutable std::mutex mutex_;
  std::deque<T> items_;
  Line receivers_, senders_, watchers_;
  bool closed_ = false;
};

// A mutex for what may take long, such as writing to a slow pipe: whoever waits for it stops when its context ends.
class TaskLock {
  struct GiveBack {
    void operator()(Queue<char>* taken) const { taken->poll(); }
  };

 public:
  using Held = std::unique_ptr<Queue<char>, GiveBack>;  // lasts until it is dropped

  Result<Held> take(const Context& context) {
    TRY(taken_.push(context, {}));
    return Held(&taken_);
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
