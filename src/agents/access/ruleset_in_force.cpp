#include "agents/access/ruleset_in_force.h"

#include "wiki/sync.h"

namespace pelora::agents {

namespace {

Result<PermissionRuleset> rulesetOf(std::string_view body) {
  return text::isBlank(body) ? defaultRuleset() : parseRuleset(body);
}

}  // namespace

std::shared_ptr<const PermissionRuleset> RulesetInForce::get(const Account& account) {
  auto ruleset = read(account);
  if (ruleset) return std::move(*ruleset);
  bridge_.logf("permission ruleset: {}", ruleset.error().text());
  std::lock_guard lock(mutex_);
  if (known_ && account_ == account) return known_;
  return std::make_shared<PermissionRuleset>();
}

Result<std::shared_ptr<const PermissionRuleset>> RulesetInForce::read(const Account& account) {
  auto body = TRY(wiki::permissionRulesetOf(bridge_.database(), bridge_.context(), account));
  std::lock_guard lock(mutex_);
  if (!known_ || body != body_ || account != account_) {
    known_ = std::make_shared<PermissionRuleset>(TRY(rulesetOf(body)));
    body_ = std::move(body);
    account_ = account;
  }
  return known_;
}

}  // namespace pelora::agents
