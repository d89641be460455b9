#pragma once

#include "agents/access/broker.h"
#include "runtime/protocol/adapter.h"

namespace pelora::agents {

// Decides by the permission rules whether an agent may do something, or the user has to be asked. This one always asks;
// the one with the rules stands above this room. Any thread may call.
class Approvals {
 public:
  virtual ~Approvals() = default;

  // "allow", "deny", or "ask" when only the user can tell: then the approval is made ready to be shown. Agents are to
  // be told that it holds for this once, whatever the user says: what they would allow for a session is more.
  PermissionDecision decide(const runtime::ExecutionRequest& request, runtime::ApprovalEvent& approval) const;

  // What the user has allowed for the session isn't asked again.
  void remember(const runtime::ExecutionRequest& request, const runtime::AskedCall& call,
                const runtime::ApprovalResolution& resolution);

 private:
  virtual PermissionDecision judge(const runtime::ExecutionRequest&, const runtime::AskedCall&) const {
    return {.verdict = PermissionVerdict::ask, .scope = "session"};
  }
  virtual void allowForSession(const runtime::ExecutionRequest&, const runtime::AskedCall&) {}
};

}  // namespace pelora::agents
