#pragma once

#include "agents/adapters/codex/codex_turn.h"

// Lines for the provider log about what comes from codex. They hold names, lengths and short hashes, and never what is
// talked about.
namespace pelora::agents {

// News, and whether a turn took it.
std::string codexNewsLine(const RPCMessage& message, const CodexNews& news, bool accepted);

// A request that belongs to no turn.
std::string codexStrayRequestLine(const RPCMessage& message, const CodexNews& news);

// A request that the user is asked about, as `approval`.
std::string codexApprovalLine(const RPCMessage& message, const runtime::ApprovalEvent& approval);

}  // namespace pelora::agents
