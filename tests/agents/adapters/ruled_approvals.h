#pragma once

#include <mutex>
#include <set>

#include "agents/access/ruleset.h"
#include "agents/adapters/approvals.h"

namespace pelora::agents {

// By this program's own rules.
class RuledApprovals : public Approvals {
  static PermissionSignals signalsOf(const runtime::ExecutionRequest& request, const runtime::AskedCall& call) {
    return deriveSignals(call.tool, call.input, request.workingDirectory);
  }
  PermissionDecision judge(const runtime::ExecutionRequest& request, const runtime::AskedCall& call) const override {
    auto signals = signalsOf(request, call);
    std::lock_guard lock(mutex_);
    if (allowed_.contains(sessionSignature(signals))) return {.verdict = PermissionVerdict::allow, .scope = "session"};
    auto ruling = evaluate(defaultRuleset(), normalizePosture(request.permissionPosture), signals);
    if (ruling.verdict != PermissionVerdict::ask)
      return {.verdict = ruling.verdict, .scope = "once", .reason = ruling.reason};
    return {.verdict = PermissionVerdict::ask, .scope = "session", .reason = ruling.isFloor ? ruling.reason : ""};
  }
  void allowForSession(const runtime::ExecutionRequest& request, const runtime::AskedCall& call) override {
    std::lock_guard lock(mutex_);
    allowed_.insert(sessionSignature(signalsOf(request, call)));
  }

  mutable std::mutex mutex_;
  std::set<std::string> allowed_;
};

}  // namespace pelora::agents
