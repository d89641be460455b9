#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>

#include "agents/adapters/opencode/opencode_client.h"
#include "agents/adapters/stall_watch.h"
#include "base/files.h"

namespace pelora::agents {

// Failures of prompts that a StallWatch has ended: without progress, and without an end.
inline constexpr ErrorKind opencodeSilent{"OpenCode is silent"}, opencodeEndless{"OpenCode doesn't finish"};

// Prompts the session and listens until the turn has ended, over as many connections as that takes. The answer is the
// agent's last message, in JSON. When this fails, the agent has been told to stop.
// `onEvent` gets what happens in all sessions of the folder, on one thread; when it fails, so does the prompt.
// `steered` counts the messages that were sent meanwhile: one that is too late for the answer gets another.
Result<std::string> promptOpencode(const Context& context, const OpencodeClient& client, std::string_view sessionID,
                                   const OpencodePrompt& prompt, StallWatch& watch,
                                   const std::function<Result<>(const OpencodeEvent& event)>& onEvent,
                                   const std::atomic<int>& steered = 0);

// What a repository tells every agent, for the prompt's `system`. Servers that we start leave its files alone, since
// the settings among them could run commands and send the user's keys elsewhere. Links that lead out of the repository
// don't count: they may go to any file of the user's.
std::string opencodeInstructions(const fs::path& folder);

}  // namespace pelora::agents
