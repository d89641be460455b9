#pragma once

#include <string>

#include "base/context.h"
#include "base/files.h"

// Checkouts that others have made, the user or whoever prepares a machine for agents.
namespace pelora::agents {

// Whether the folder's origin is this repository, by the address that was set or by the one that git makes of it.
bool isCheckoutOf(const Context& context, const fs::path& folder, std::string_view url);

// The folder of prepared ones, which the environment names; empty on the user's own machine.
fs::path codeAgentWorkspacesRoot();

// The one of a repository; empty when there is none.
fs::path findPreparedWorkspace(const Context& context, const std::string& url);

// The commit at which work begins there. Fails when the checkout doesn't have it yet.
Result<std::string> resolvePreparedWorkspaceBase(const Context& context, const fs::path& workspace,
                                                 std::string_view expected);

}  // namespace pelora::agents
