#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "agents/access/ruleset.h"
#include "bridge/bridge.h"

namespace pelora::agents {

// The rules that count at this moment: those that the service has for an account, else those of this program. A new
// version counts from the next question on. Any thread may call.
class RulesetInForce {
 public:
  explicit RulesetInForce(Bridge& bridge) : bridge_(bridge) {}

  // When the service's can't be read, the last ones known stay; without any, nothing is allowed by itself.
  std::shared_ptr<const PermissionRuleset> get(const Account& account);

 private:
  Result<std::shared_ptr<const PermissionRuleset>> read(const Account& account);

  Bridge& bridge_;
  std::mutex mutex_;
  Account account_;
  std::string body_;                                // of the service's ruleset
  std::shared_ptr<const PermissionRuleset> known_;  // made from it
};

}  // namespace pelora::agents
