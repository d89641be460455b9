#include "chat/builder_context.h"

#include "base/text.h"
#include "chat/agent_instructions.h"

namespace pelora::chat {

bool isBuilding(const ToolScope& scope) {
  return (scope.feature == "site" && scope.siteID != 0) || (scope.feature == "design" && scope.designSystemID != 0);
}

std::string_view builderInstruction(const ToolScope& scope) {
  if (!isBuilding(scope)) return {};
  return scope.feature == "site" ? siteInstruction : designInstruction;
}

std::vector<std::pair<std::string, std::string>> localBuilderContextEnv(std::string_view conversationID,
                                                                        const ToolScope& scope,
                                                                        const std::string& nonce) {
  if (nonce.empty() || !isBuilding(scope)) return {};
  return variablesOf({text::trimmed(conversationID), nonce, scope});
}

std::optional<ToolContext> localBuilderContextFromEnv() {
  auto context = toolContextFromEnv();
  if (context.conversationID.empty() || context.nonce.empty() || !isBuilding(context.scope)) return {};
  return context;
}

}  // namespace pelora::chat
