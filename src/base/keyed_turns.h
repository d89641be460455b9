#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "base/queue.h"

namespace pelora {

// Turns for many things, each of which has a key. Any thread may call.
template <class Key>
class KeyedTurns {
 public:
  struct Turn {
    std::shared_ptr<Turns> line;
    Turns::Turn turn;  // last: it goes first
  };

  Result<Turn> take(const Context& context, const Key& key) {
    auto line = lineFor(key);
    auto turn = TRY(line->take(context));
    return Turn{std::move(line), std::move(turn)};
  }

 private:
  std::shared_ptr<Turns> lineFor(const Key& key) {
    std::lock_guard lock(mutex_);
    std::erase_if(lines_, [](const auto& each) { return each.second.expired(); });
    auto line = lines_[key].lock();
    if (!line) lines_[key] = line = std::make_shared<Turns>();
    return line;
  }

  std::mutex mutex_;
  std::map<Key, std::weak_ptr<Turns>> lines_;
};

}  // namespace pelora
