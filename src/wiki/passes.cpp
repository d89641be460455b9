#include "wiki/passes.h"

namespace pelora::wiki {

Passed Passes::run(const Context& context, Clock::time_point since, const Work& work) {
  endThatOfAnotherAccount();
  auto last = last_.pop(context);
  if (!last) return {fail(context.cause()), fail(context.cause())};
  if (last->began <= since) {
    auto pass = context.child();
    {
      std::lock_guard lock(mutex_);
      running_ = pass;
      progress_.running = true;
    }
    last->began = Clock::now();
    last->outcome = work(pass);
    if (pass.ended()) last->began = Clock::time_point::min();  // those who wait need one of their own
    std::lock_guard lock(mutex_);
    progress_.running = false;
    if (!pass.ended()) progress_.last = last->outcome;
  }
  auto outcome = last->outcome;
  last_.offer(std::move(*last));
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
