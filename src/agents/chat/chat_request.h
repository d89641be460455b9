#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "agents/access/model_access.h"
#include "agents/turns/chat_images.h"
#include "bridge/process_context.h"

namespace pelora::agents {

struct AgentChatMessage {
  std::string role, content;

  void members(auto&& json) {
    json("Role", role);
    json("Content", content);
  }
};

// What a client sends for one turn of a chat with an agent: the whole conversation, and who shall go on with it.
struct AgentChatRequest {
  ModelAccess access;
  std::vector<AgentChatMessage> messages;
  std::string conversationID;
  ToolScope scope;  // what the agent may build on
  std::vector<ChatImage> images;
  bool disableGrounding = false;
  bool toolsDisabled = false;
  std::string mode;

  void members(auto&& json) {
    access.chatMembers(json);
    json("Messages", messages);
    json("ConversationID", conversationID);
    json("Feature", scope.feature, json::OmitEmpty);
    json("SiteID", scope.siteID, json::OmitEmpty);
    json("DesignSystemID", scope.designSystemID, json::OmitEmpty);
    json("Images", images, json::OmitEmpty);
    json("DisableGrounding", disableGrounding, json::OmitEmpty);
    json("toolsDisabled", toolsDisabled);
    json("Mode", mode);
  }

  // A single answer without tools, of which the agent remembers nothing.
  bool isCompletionMode() const;
};

// Whether a conversation is one of the service's, which stores its answers. Others are the client's own affair.
bool isCloudConversationID(std::string_view id);

// What the "user" or another role has said, oldest first and without blank messages.
std::vector<std::string_view> saidBy(std::string_view role, const std::vector<AgentChatMessage>& messages);

// What the page tells the agent itself, such as the open document: "Context: …", with an empty line behind each.
std::string contextIn(const std::vector<AgentChatMessage>& messages);

// The last of what the user has said; empty when there is nothing.
std::string_view latestCLIChatUserMessage(const std::vector<AgentChatMessage>& messages);

}  // namespace pelora::agents
