#pragma once

#include "bridge/cloud.h"
#include "remote/loop/loop_records.h"

namespace pelora::remote {

// The service's calls about phases, each by the sign-in of `account` as it is then. The context limits their time;
// mayPass() tells whether a failure may. Any thread may call.
class LocalLoopClient {
 public:
  LocalLoopClient(Bridge& bridge, Account account) : bridge_(bridge), account_(std::move(account)) {}

  // Whether this machine still works for its user, signed in or not.
  bool isForUser() const { return accountOf(*bridge_.config()) == account_; }

  Result<LocalLoopClaimResult> claim(const Context& context, const std::vector<std::string>& engines) const;
  Result<CodeAgentLocalLoopLease> renew(const Context& context, std::uint64_t run) const;
  Result<LocalLoopEventResult> event(const Context& context, std::uint64_t run,
                                     CodeAgentLocalLoopEventRequest request) const;
  Result<> scope(const Context& context, std::uint64_t run, CodeAgentLocalLoopScopeRequest request) const;
  Result<LocalLoopPromoteResult> promote(const Context& context, std::uint64_t run,
                                         CodeAgentLocalLoopPromoteRequest request) const;
  Result<LocalLoopBudget> budget(const Context& context, std::uint64_t run) const;

 private:
  template <class Reply, class Request>
  Result<Reply> post(const Context& context, const std::string& path, Request request) const;

  Bridge& bridge_;
  const Account account_;
};

}  // namespace pelora::remote
