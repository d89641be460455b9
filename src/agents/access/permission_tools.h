#pragma once

#include <string>
#include <vector>

#include "agents/access/tool_call.h"
#include "bridge/toolbox.h"

namespace pelora::agents {

// The tools by which an agent asks its user, through the daemon: "request_permission", and "ask_user" where this
// process works for a chat or a run that somebody watches.
std::vector<Tool> tools(Bridge& bridge);

// The reason for denying a request that comes from no chat or run.
inline constexpr auto nobodyIsAsked = "No active Pelora question UI is attached to this request.";

// The request to the daemon.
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
