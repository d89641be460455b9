#include "runtime/protocol/lifecycle_execution.h"

#include "base/process.h"
#include "base/text.h"

namespace pelora::runtime {

bool LifecycleProfileDelegation::present() const { return !text::isBlank(url) || !text::isBlank(token); }

bool LifecycleProfileDelegation::complete() const { return !text::isBlank(url) && !text::isBlank(token); }

std::string lifecycleDelegationTenant(const LifecycleProfileDelegation& delegation) {
  std::string named(text::trim(delegation.tenantCode));
  return named.empty() ? text::trimmed(environmentVariable("AGENT_TENANT")) : named;
}

}  // namespace pelora::runtime
