#pragma once

#include "agents/cli/launcher.h"

namespace pelora::agents {

// Whether the agent's program is there and signed in. Takes up to 8 s; for a closer look see managedCLISetupStatus().
bool cliSignedIn(Launcher& launcher, const Context& context, std::string_view agent);

// The token of the user's sign-in to claude; empty when there is none.
std::string readClaudeOAuthToken();

// Whether only claude itself can still use that sign-in: its program renews the token when it runs.
bool claudeSignInExpired();

// The user's key for codex; empty when there is none, as after a sign-in with an account.
std::string readCodexAPIKey();

}  // namespace pelora::agents
