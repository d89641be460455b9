#include "wiki/passes.h"

#include "base/tasks.h"

namespace pelora::wiki {

namespace {

// Memory may run out over a large document; the next pass finds it there again.
Passed attempt(const Passes::Work& work, const Context& context) try { return work(context); } catch (...) {
  reportException("wiki sync");
  return {fail("internal error"), fail("internal error")};
}

}  // namespace

Passed Passes::run(const Context& context, Clock::time_point since, const Work& work) {
  endThatOfAnotherAccount();
  auto held = lock_.take(context);
  if (!held) return {fail(held.error()), fail(held.error())};
  if (auto last = progress().last; last && lastBegan_ > since) return *last;

  const auto pass = context.child();
  {
    std::lock_guard lock(mutex_);
    running_ = pass;
    progress_.running = true;
  }
  const auto began = Clock::now();
  auto outcome = attempt(work, pass);
  std::lock_guard lock(mutex_);
  progress_.running = false;
  if (pass.ended()) return outcome;  // those who wait need one of their own
  lastBegan_ = began;
  progress_.last = outcome;
  return outcome;
}

Passes::Progress Passes::progress() const {
  std::lock_guard lock(mutex_);
  return progress_;
}

void Passes::endThatOfAnotherAccount() {
  Context obsolete;
  {
    std::lock_guard lock(mutex_);
    auto account = accountOf(*bridge_.config());
    if (account == account_) return;
    account_ = std::move(account);
    progress_.last.reset();
    obsolete = running_;
  }
  obsolete.cancel(Error("another account has signed in", errors::cancelled));
}

}  // namespace pelora::wiki
