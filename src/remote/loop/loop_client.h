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
  Result<LocalLoopOrders> renew(const Context& context, std::uint64_t run) const;
  Result<LocalLoopOrders> event(const Context& context, std::uint64_t run,
                                CodeAgentLocalLoopEventRequest request) const;
  Result<> scope(const Context& context, std::uint64_t run, const LocalLoopScopeOutcome& outcome) const;
  Result<LocalLoopPromoteResult> promote(const Context& context, const CodeAgentLocalLoopRun& phase,
                                         const LocalLoopBuildOutcome& outcome) const;
  Result<LocalLoopOrders> budget(const Context& context, std::uint64_t run) const;

 private:
  const std::string& installID() const { return bridge_.device().installID(); }
  Result<std::string> call(const Context& context, std::string_view method, const std::string& path,
                           std::string body = {}) const;

  Bridge& bridge_;
  const Account account_;
};

}  // namespace pelora::remote
