/*
 * Keeps the list of live turns under one mutex. A Registration adds its turn when made and removes
 * it when destroyed, while `of` hands out copies that stay usable after the lock is released.
 */
#include "runtime/live_turns.h"

namespace pelora::runtime {

LiveTurns::Registration::Registration(LiveTurns& turns, LiveTurn turn) : turns_(turns) {
  std::lock_guard lock(turns_.mutex_);
  place_ = turns_.turns_.insert(turns_.turns_.end(), std::move(turn));
}

LiveTurns::Registration::~Registration() {
  std::list<LiveTurn> left;
  {
    std::lock_guard lock(turns_.mutex_);
    // Moves the node out without copying it, so the events are set and the turn destroyed outside
    // the lock.
    left.splice(left.end(), turns_.turns_, place_);
  }
  left.front().begun.set();
  left.front().ended.set();
}

LiveTurn LiveTurns::Registration::turn() const {
  std::lock_guard lock(turns_.mutex_);
  return *place_;
}

void LiveTurns::Registration::setProvider(Provider provider) {
  std::lock_guard lock(turns_.mutex_);
  place_->provider = std::move(provider);
}

std::vector<LiveTurn> LiveTurns::of(const Account& account, const std::string& sessionID) const {
  std::vector<LiveTurn> found;
  std::lock_guard lock(mutex_);
  for (const auto& turn : turns_) {
    if (turn.at.sessionID == sessionID && turn.at.account == account) found.push_back(turn);
  }
  return found;
}

}  // namespace pelora::runtime
