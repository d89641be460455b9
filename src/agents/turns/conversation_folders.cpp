#include "agents/turns/conversation_folders.h"

#include "agents/turns/run_tool_context.h"
#include "base/crypto.h"
#include "base/secrets.h"

namespace pelora::agents {

fs::path conversationFolders(const Config& config) {
  return config.dataFolder() / "ai-runtime" / "providers" / "conversations";
}

Result<fs::path> conversationFolder(const Config& config, const Account& account, std::string_view conversation) {
  // The conversation's name comes from outside. People see the folder's where an agent asks for something.
  auto name = toHex(sha256(fmt::format("{} {}", nameOf(account), conversation))).substr(0, 16);
  auto folder = conversationFolders(config) / ("conversation-" + name);
  TRY_IN("prepare the conversation's folder", files::makeFolders(folder));
  std::error_code failure;
  fs::last_write_time(folder, fs::file_time_type::clock::now(), failure);  // no turn takes as long as removeOld() waits
  return folder;
}

Result<> giveFolder(runtime::ExecutionRequest& request, const Config& config) {
  if (!request.workingDirectory.empty()) return {};
  request.workingDirectory = TRY(conversationFolder(config, accountOfTurn(request), request.logicalConversationID));
  return {};
}

void removeOld(const fs::path& folder) {
  std::error_code gone;
  for (const auto& entry : fs::directory_iterator(folder, gone)) {
    auto written = entry.last_write_time(gone);
    if (!gone && fs::file_time_type::clock::now() - written > 24h) fs::remove(entry.path(), gone);
  }
}

}  // namespace pelora::agents
