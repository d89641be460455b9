#pragma once

#include "base/files.h"
#include "bridge/account.h"
#include "runtime/protocol/execution_request.h"

// Where agents work in chats and turns that belong to no project. Each conversation of each account has a folder of its
// own: what one agent leaves there, the next one reads, and may go by.
namespace pelora::agents {

// Where these folders lie. Nobody works there itself: agents also go by what lies above them.
fs::path conversationFolders(const Config& config);

// The folder of that conversation. It is always the same, since agents know their sessions by it.
Result<fs::path> conversationFolder(const Config& config, const Account& account, std::string_view conversation);

// Names it in the request, unless that has a folder.
Result<> giveFolder(runtime::ExecutionRequest& request, const Config& config);

// Removes what has lain in the folder for more than a day, but no folders that hold something.
void removeOld(const fs::path& folder);

}  // namespace pelora::agents
