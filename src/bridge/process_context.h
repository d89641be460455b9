#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/process.h"
#include "bridge/account.h"

// How an agent's MCP server, a process of this same program, learns for whom it works: by variables of its
// environment, or a file that is turned into the same variables. Some agents start it anew for each of their
// sub-agents, so the file stays as long as their turn. It must lie where no agent can write: this process is in no
// sandbox.
namespace pelora {

// What an agent may build on, as far as its tools need to know.
struct ToolScope {
  std::string feature;
  std::uint64_t siteID = 0, designSystemID = 0, videoProjectID = 0;
  std::vector<std::uint64_t> visualReferenceFileIDs;
};

struct ToolContext {
  std::string conversationID, nonce;  // by the nonce the daemon knows the process
  ToolScope scope;
  std::string runID = {};  // of the run that the agent works on; empty in a chat
  Account account = {};    // under which the agent's work began; nobody's: whoever is signed in
  bool isRemote = false;   // the user asks from another device, and the conversation is a session there
  bool isWatched = false;  // somebody sees on the stream what the tools ask and make

  // The key of the conversation in the daemon of this machine.
  std::string localConversation() const;

  // The stream on which the user sees what the tools make: that of the run, if it is one.
  std::string stream() const { return runID.empty() ? localConversation() : runID; }
};

// The key of a session on another device: a chat of this machine may have the same number.
std::string remoteConversation(std::string_view session);

// The variables that make up the context, but for a video project, a run and an account, which are only passed by file.
std::vector<std::pair<std::string, std::string>> variablesOf(const ToolContext& context);

// The context of this process. What has no variable is empty.
ToolContext toolContextFromEnv();

struct MCPProcessContext {
  std::string conversationID, feature, siteID, designSystemID, videoProjectID, toolNonce;
  std::vector<std::uint64_t> visualReferenceFileIDs;
  std::string runID = {};
  Account account = {};
  Variables environment;  // those of the daemon's that tools need: some agents start their server with next to none
  std::string internalSecret;

  void members(auto&& json) {
    json("conversation_id", conversationID, json::OmitEmpty);
    json("feature", feature, json::OmitEmpty);
    json("site_id", siteID, json::OmitEmpty);
    json("design_system_id", designSystemID, json::OmitEmpty);
    json("video_project_id", videoProjectID, json::OmitEmpty);
    json("tool_nonce", toolNonce, json::OmitEmpty);
    json("visual_reference_file_ids", visualReferenceFileIDs, json::OmitEmpty);
    json("run_id", runID, json::OmitEmpty);
    json("service", account.service, json::OmitEmpty);
    json("tenant_id", account.tenantID, json::OmitEmpty);
    json("user_id", account.userID, json::OmitEmpty);
    json("environment", environment, json::OmitEmpty);
    json("internal_secret", internalSecret);
  }
};

// `account` is the one under which the agent's work began: its tools serve nobody else.
MCPProcessContext newMCPProcessContext(const Account& account, std::string conversationID, std::string toolNonce,
                                       const ToolScope& scope);

// Set in an AI turn whose conversation nobody watches: what tools ask or make would go unseen. The agent's own
// questions are shown.
inline constexpr auto noQuestionsVariable = "PELORA_TOOL_NO_QUESTIONS";

// Set where the agent answers the user's question from another device.
inline constexpr auto remoteSessionVariable = "PELORA_TOOL_REMOTE_SESSION";

// The hash of a script in the video project that this program hasn't written, and that the user lets the tools run.
inline constexpr auto allowedScriptVariable = "PELORA_TOOL_ALLOWED_SCRIPT";

// The new file in that folder.
Result<fs::path> writeMCPProcessContext(const fs::path& folder, const MCPProcessContext& context);

// Takes the context over into this process's environment, and no other variable that the file may name. Only before the
// first thread starts.
Result<> applyMCPProcessContext(const fs::path& file);

// By which the daemon and the processes that it starts know each other: `PELORA_INTERNAL_SECRET`, else a random value
// of this process.
std::string internalLoopbackSecret();

std::uint64_t parseLocalToolID(std::string_view text);  // 0 for what is no number

}  // namespace pelora
