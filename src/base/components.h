#pragma once

#include <memory>
#include <mutex>
#include <typeindex>
#include <unordered_map>
#include <vector>

namespace pelora {

// One object of each type that anybody asked for. They go in the reverse order of their making.
class Components {
 public:
  Components() = default;
  ~Components() {
    slots_.clear();
    while (!made_.empty()) made_.pop_back();
  }
  Components(const Components&) = delete;
  Components& operator=(const Components&) = delete;

  // Made by `make`, which gives a std::unique_ptr<T>, when it is first asked for. Making one may ask
  // for others.
  template <class T, class Make>
  T& get(Make make) {
    auto slot = slotOf(typeid(T));
    std::call_once(slot->once, [&] {
      slot->object = std::shared_ptr<T>(make());
      std::lock_guard lock(mutex_);
      slot->ready = true;
      made_.push_back(slot);
    });
    return *static_cast<T*>(slot->object.get());
  }

  // Null when nobody has asked for it yet.
  template <class T>
  T* existing() {
    std::lock_guard lock(mutex_);
    auto found = slots_.find(typeid(T));
    return found != slots_.end() && found->second->ready ? static_cast<T*>(found->second->object.get()) : nullptr;
  }

 private:
  struct Slot {
    std::once_flag once;
    std::shared_ptr<void> object;
    bool ready = false;
  };

  std::shared_ptr<Slot> slotOf(std::type_index type) {
    std::lock_guard lock(mutex_);
    auto& slot = slots_[type];
    if (!slot) slot = std::make_shared<Slot>();
    return slot;
  }

  std::mutex mutex_;
  std::unordered_map<std::type_index, std::shared_ptr<Slot>> slots_;
  std::vector<std::shared_ptr<Slot>> made_;
};

}  // namespace pelora
