#pragma once

#include <string>

#include "base/context.h"
#include "base/files.h"

// Checkouts that were made for agents by the user, or by whoever has set up the machine.
namespace pelora::agents {

// Whether the folder's origin is this repository, by the address in its settings or the one that git derives from that.
bool isCheckoutOf(const Context& context, const fs::path& folder, std::string_view url);

// The folder that holds them, from the environment; empty on the user's own machine.
fs::path codeAgentWorkspacesRoot();

// The checkout of a repository; empty when there is none.
fs::path findPreparedWorkspace(const Context& context, const std::string& url);

// The commit from which work is to start. Fails when the checkout lacks it.
Result<std::string> resolvePreparedWorkspaceBase(const Context& context, const fs::path& workspace,
                                                 std::string_view expected);

}  // namespace pelora::agents
