#pragma once

#include <string>
#include <vector>

#include "agents/access/permission_terms.h"
#include "bridge/toolbox.h"

namespace pelora::agents {

// With these an agent asks its user, by way of the daemon: whether it may use a tool, or anything else. The latter only
// where this process works for a chat or a run that somebody watches.
std::vector<Tool> tools(Bridge& bridge);

// Why a request is denied that comes from no chat or run.
inline constexpr auto nobodyIsAsked = "No active Pelora question UI is attached to this request.";

// What the daemon is told.
struct PermissionRequestBody {
  std::string runID, conversationID, kind, toolName;
  ToolInput toolInput;
  std::string question;
  std::vector<std::string> options;

  void members(auto&& json) {
    json("RunID", runID);
    json("ConversationID", conversationID);
    json("Kind", kind);
    json("ToolName", toolName);
    json("ToolInput", toolInput);
    json("Question", question);
    json("Options", options);
  }
};

}  // namespace pelora::agents
