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
    }
    last->began = Clock::now();
    last->outcome = work(pass);
    if (pass.ended()) last->began = Clock::time_point::min();  // those who wait need one of their own
  }
  auto outcome = last->outcome;
  last_.offer(std::move(*last));
  return outcome;
}

void Passes::endThatOfAnotherAccount() {
  Context obsolete;
  {
    std::lock_guard lock(mutex_);
    auto account = accountOf(*bridge_.config());
    if (account == account_) return;
    account_ = std::move(account);
    obsolete = running_;
  }
  obsolete.cancel(Error("another account has signed in", errors::cancelled));
}

}  // namespace pelora::wiki
