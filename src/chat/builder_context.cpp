#include "chat/builder_context.h"

#include "base/process.h"

namespace pelora::chat {

namespace {

constexpr auto featureVariable = "PELORA_TOOL_FEATURE";
constexpr auto conversationVariable = "PELORA_CONVERSATION_ID";
constexpr auto siteVariable = "PELORA_TOOL_SITE_ID";
constexpr auto designSystemVariable = "PELORA_TOOL_DESIGN_SYSTEM_ID";
constexpr auto nonceVariable = "PELORA_TOOL_NONCE";
constexpr auto filesVariable = "PELORA_TOOL_VISUAL_REFERENCE_FILE_IDS";

std::string variable(const char* name) { return std::string(text::trim(environmentVariable(name))); }

}  // namespace

bool isBuilding(const ToolScope& scope) {
  return (scope.feature == "site" && scope.siteID != 0) || (scope.feature == "design" && scope.designSystemID != 0);
}

std::vector<std::pair<std::string, std::string>> localBuilderContextEnv(std::string_view conversationID,
                                                                        const ToolScope& scope,
                                                                        const std::string& nonce) {
  if (nonce.empty() || !isBuilding(scope)) return {};
  return {{featureVariable, scope.feature},
          {conversationVariable, std::string(text::trim(conversationID))},
          {siteVariable, std::to_string(scope.siteID)},
          {designSystemVariable, std::to_string(scope.designSystemID)},
          {nonceVariable, nonce},
          {filesVariable, encodeLocalToolIDs(scope.visualReferenceFileIDs)}};
}

std::optional<BuilderContext> localBuilderContextFromEnv() {
  BuilderContext context{.conversationID = variable(conversationVariable),
                         .nonce = variable(nonceVariable),
                         .scope = {.feature = variable(featureVariable),
                                   .siteID = parseLocalToolID(variable(siteVariable)),
                                   .designSystemID = parseLocalToolID(variable(designSystemVariable)),
                                   .visualReferenceFileIDs = parseLocalToolIDs(variable(filesVariable))}};
  if (context.conversationID.empty() || context.nonce.empty() || !isBuilding(context.scope)) return {};
  return context;
}

std::uint64_t parseLocalToolID(std::string_view text) {
  return text::toNumber<std::uint64_t>(text::trim(text)).value_or(0);
}

std::vector<std::uint64_t> parseLocalToolIDs(std::string_view text) {
  std::vector<std::uint64_t> ids;
  for (auto part : text::split(text, ",")) {
    auto id = parseLocalToolID(part);
    if (id != 0 && std::find(ids.begin(), ids.end(), id) == ids.end()) ids.push_back(id);
  }
  return ids;
}

}  // namespace pelora::chat
