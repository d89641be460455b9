#include "agents/chat/chat_request.h"

#include "base/text.h"

namespace pelora::agents {

bool AgentChatRequest::isCompletionMode() const {
  return toolsDisabled || text::sameIgnoringCase(text::trim(mode), "complete");
}

bool isCloudConversationID(std::string_view id) { return parseLocalToolID(id) != 0; }

std::vector<std::string_view> saidBy(std::string_view role, const std::vector<AgentChatMessage>& messages) {
  std::vector<std::string_view> said;
  for (const auto& message : messages) {
    bool isTheirs = text::sameIgnoringCase(text::trim(message.role), role);
    if (isTheirs && !text::isBlank(message.content)) said.push_back(text::trim(message.content));
  }
  return said;
}

std::string contextIn(const std::vector<AgentChatMessage>& messages) {
  std::string context;
  for (auto each : saidBy("system", messages)) context += fmt::format("Context: {}\n\n", each);
  return context;
}

std::string_view latestCLIChatUserMessage(const std::vector<AgentChatMessage>& messages) {
  auto said = saidBy("user", messages);
  return said.empty() ? std::string_view() : said.back();
}

}  // namespace pelora::agents
