#include "agents/adapters/stall_watch.h"

namespace pelora::agents {

void StallWatch::progress() {
  std::lock_guard lock(mutex_);
  idleUntil_ = Clock::now() + limits_.idle;
}

void StallWatch::setBusy(bool busy) {
  std::lock_guard lock(mutex_);
  if (std::exchange(busy_, busy) != busy) idleUntil_ = Clock::now() + limits_.idle;
}

std::optional<StallWatch::Stall> StallWatch::await(const Context& context) {
  Duration left;
  do {
    std::lock_guard lock(mutex_);
    auto now = Clock::now();
    if (busy_ || pauses_ > 0) idleUntil_ = now + limits_.idle;
    left = pauses_ > 0 ? limits_.idle : std::min(idleUntil_, until_) - now;
    if (left <= 0s) return idleUntil_ < until_ ? Stall::idle : Stall::endless;
  } while (context.sleep(left));
  return {};
}

void StallWatch::pause() {
  std::lock_guard lock(mutex_);
  if (pauses_++ == 0) pausedAt_ = Clock::now();
}

void StallWatch::resume() {
  std::lock_guard lock(mutex_);
  if (--pauses_ > 0) return;
  auto now = Clock::now();
  until_ += now - pausedAt_;
  idleUntil_ = now + limits_.idle;
}

}  // namespace pelora::agents
