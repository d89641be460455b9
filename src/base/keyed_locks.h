#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "base/queue.h"

namespace pelora {

// A TaskLock for each of many things, by their keys. Any thread may call.
template <class Key>
class KeyedLocks {
 public:
  struct Taken {
    std::shared_ptr<TaskLock> lock;
    TaskLock::Held held;  // last: it goes first
  };
  using Held = std::unique_ptr<Taken>;  // also when another one is assigned

  Result<Held> take(const Context& context, const Key& key) {
    auto lock = lockFor(key);
    auto held = TRY(lock->take(context));
    return Held(new Taken{std::move(lock), std::move(held)});
  }

 private:
  std::shared_ptr<TaskLock> lockFor(const Key& key) {
    std::lock_guard guard(mutex_);
    std::erase_if(locks_, [](const auto& each) { return each.second.expired(); });
    auto lock = locks_[key].lock();
    if (!lock) locks_[key] = lock = std::make_shared<TaskLock>();
    return lock;
  }

  std::mutex mutex_;
  std::map<Key, std::weak_ptr<TaskLock>> locks_;
};

}  // namespace pelora
