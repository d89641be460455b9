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
  auto turn = turns_.take(context);
  if (!turn) return {fail(turn.error()), fail(turn.error())};
  if (last_.began <= since) {
    auto pass = context.child();
    {
      std::lock_guard lock(mutex_);
      running_ = pass;
      progress_.running = true;
    }
    last_.began = Clock::now();
    last_.outcome = attempt(work, pass);
    if (pass.ended()) last_.began = Clock::time_point::min();  // those who wait need one of their own
    std::lock_guard lock(mutex_);
    progress_.running = false;
    if (!pass.ended()) progress_.last = last_.outcome;
  }
  return last_.outcome;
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
