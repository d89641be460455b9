#include "agents/adapters/approvals.h"

#include "agents/access/ruleset.h"

namespace pelora::agents {

PermissionDecision Approvals::decide(const runtime::ExecutionRequest& request, runtime::ApprovalEvent& approval) const {
  using enum PermissionVerdict;
  if (request.isStructured()) return {.reason = "Nobody can allow this."};
  auto decision = judge(request, approval.call);
  // In a chat the user may allow even what this program's rules deny, such as a push, but not what the service forbids.
  // Of a run the bridge pushes the work itself.
  if (decision.verdict == deny && decision.scope == "once" && request.runID.empty()) decision.verdict = ask;
  bool isTooMuch = request.workspaceAccess == "read-only" && !isReadOnlyTool(approval.call.tool);
  if (isTooMuch && decision.verdict == allow) decision = {.verdict = ask, .scope = "once"};
  // Outside of the agent's sandbox, a harmless command such as "make" may run what the agent has just written.
  bool isUsersWord = decision.scope == "session";
  if (approval.call.leavesSandbox && decision.verdict == allow && !isUsersWord) {
    decision = {.verdict = ask, .scope = "session"};
  }
  if (decision.verdict != ask) return decision;
  approval.supportsSession = decision.scope == "session";
  approval.reason = text::trimmed(fmt::format("{} {}", decision.reason, approval.reason));
  return decision;
}

void Approvals::remember(const runtime::ExecutionRequest& request, const runtime::AskedCall& call,
                         const runtime::ApprovalResolution& resolution) {
  if (resolution.allows() == true && resolution.isForSession()) allowForSession(request, call);
}

}  // namespace pelora::agents
