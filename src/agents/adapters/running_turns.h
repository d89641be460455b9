#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace pelora::agents {

// The turns that an adapter attends to, each until its events have ended. Any thread may call.
template <class Turn>
class RunningTurns {
 public:
  void add(std::shared_ptr<Turn> turn) {
    std::lock_guard lock(mutex_);
    turns_.push_back(std::move(turn));
  }

  // False, and it isn't added, when it doesn't go together with one of the others.
  template <class Excludes>
  bool addUnless(Excludes excludes, std::shared_ptr<Turn> turn) {
    std::lock_guard lock(mutex_);
    for (const auto& other : turns_) {
      if (excludes(*other)) return false;
    }
    turns_.push_back(std::move(turn));
    return true;
  }

  void remove(const std::shared_ptr<Turn>& turn) {
    std::lock_guard lock(mutex_);
    std::erase(turns_, turn);
  }

  std::vector<std::shared_ptr<Turn>> all() const {
    std::lock_guard lock(mutex_);
    return turns_;
  }

  // Null when there is none.
  template <class Fits>
  std::shared_ptr<Turn> find(Fits fits) const {
    for (auto& turn : all()) {
      if (fits(*turn)) return std::move(turn);
    }
    return nullptr;
  }

 private:
  mutable std::mutex mutex_;
  std::vector<std::shared_ptr<Turn>> turns_;
};

}  // namespace pelora::agents
