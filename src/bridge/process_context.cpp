#include "bridge/process_context.h"

#include <cstdlib>

#include "base/secrets.h"

namespace pelora {

namespace {

constexpr std::size_t longestContext = 16384;

constexpr auto conversationVariable = "PELORA_CONVERSATION_ID";
constexpr auto featureVariable = "PELORA_TOOL_FEATURE";
constexpr auto siteVariable = "PELORA_TOOL_SITE_ID";
constexpr auto designSystemVariable = "PELORA_TOOL_DESIGN_SYSTEM_ID";
constexpr auto videoProjectVariable = "PELORA_TOOL_VIDEO_PROJECT_ID";
constexpr auto nonceVariable = "PELORA_TOOL_NONCE";
constexpr auto runVariable = "PELORA_RUN_ID";
constexpr auto filesVariable = "PELORA_TOOL_VISUAL_REFERENCE_FILE_IDS";
constexpr auto serviceVariable = "PELORA_TOOL_SERVICE";
constexpr auto tenantVariable = "PELORA_TOOL_TENANT_ID";
constexpr auto userVariable = "PELORA_TOOL_USER_ID";
constexpr auto secretVariable = "PELORA_INTERNAL_SECRET";

// Where engines, models and programs lie, and the way to the network.
constexpr auto neededByTools = {"WHISPER_DIR", "PELORA_TOOLS_DIR", "PELORA_BUNDLED_MODELS_DIR",
                                "HTTP_PROXY",  "HTTPS_PROXY",      "ALL_PROXY",
                                "NO_PROXY",    "http_proxy",       "https_proxy",
                                "all_proxy",   "no_proxy"};

bool isForTools(const std::string& name) {
  return text::isOneOf(name, neededByTools) ||
         text::isOneOf(name, {noQuestionsVariable, remoteSessionVariable, allowedScriptVariable});
}

// "3,17", without zeros; read back, each once.
std::string encodeLocalToolIDs(const std::vector<std::uint64_t>& ids) {
  std::vector<std::string> texts;
  for (auto id : ids) {
    if (id != 0) texts.push_back(std::to_string(id));
  }
  return text::join(texts, ",");
}

std::vector<std::uint64_t> parseLocalToolIDs(std::string_view text) {
  std::vector<std::uint64_t> ids;
  for (auto part : text::split(text, ",")) {
    auto id = parseLocalToolID(part);
    if (id != 0 && std::find(ids.begin(), ids.end(), id) == ids.end()) ids.push_back(id);
  }
  return ids;
}

std::string variable(const char* name) { return text::trimmed(environmentVariable(name)); }

}  // namespace

std::vector<std::pair<std::string, std::string>> variablesOf(const ToolContext& context) {
  const auto& scope = context.scope;
  return {{featureVariable, scope.feature},
          {conversationVariable, context.conversationID},
          {siteVariable, std::to_string(scope.siteID)},
          {designSystemVariable, std::to_string(scope.designSystemID)},
          {nonceVariable, context.nonce},
          {filesVariable, encodeLocalToolIDs(scope.visualReferenceFileIDs)}};
}

ToolContext toolContextFromEnv() {
  bool hasStream = !variable(conversationVariable).empty() || !variable(runVariable).empty();
  return {.conversationID = variable(conversationVariable),
          .nonce = variable(nonceVariable),
          .scope = {.feature = variable(featureVariable),
                    .siteID = parseLocalToolID(variable(siteVariable)),
                    .designSystemID = parseLocalToolID(variable(designSystemVariable)),
                    .videoProjectID = parseLocalToolID(variable(videoProjectVariable)),
                    .visualReferenceFileIDs = parseLocalToolIDs(variable(filesVariable))},
          .runID = variable(runVariable),
          .account = {variable(serviceVariable), parseLocalToolID(variable(tenantVariable)),
                      parseLocalToolID(variable(userVariable))},
          .isRemote = !variable(remoteSessionVariable).empty(),
          .isWatched = hasStream && variable(noQuestionsVariable).empty()};
}

std::string ToolContext::localConversation() const {
  return isRemote && !conversationID.empty() ? remoteConversation(conversationID) : conversationID;
}

std::string remoteConversation(std::string_view session) { return fmt::format("remote-{}", session); }

MCPProcessContext newMCPProcessContext(const Account& account, std::string conversationID, std::string toolNonce,
                                       const ToolScope& scope) {
  Variables environment;
  for (const auto* name : neededByTools) {
    if (auto value = environmentVariable(name); !value.empty()) environment.emplace(name, std::move(value));
  }
  return {.conversationID = std::move(conversationID),
          .feature = scope.feature,
          .siteID = std::to_string(scope.siteID),
          .designSystemID = std::to_string(scope.designSystemID),
          .videoProjectID = std::to_string(scope.videoProjectID),
          .toolNonce = std::move(toolNonce),
          .visualReferenceFileIDs = scope.visualReferenceFileIDs,
          .account = account,
          .environment = std::move(environment),
          .internalSecret = internalLoopbackSecret()};
}

Result<fs::path> writeMCPProcessContext(const fs::path& folder, const MCPProcessContext& context) {
  if (context.internalSecret.empty()) return fail("MCP process context requires an internal secret");
  auto file = folder / fmt::format(".pelora-mcp-context-{}.json", randomHex(8));
  TRY(files::create(file, json::encode(context) + "\n"));
  return file;
}

Result<> applyMCPProcessContext(const fs::path& file) {
  auto text = files::read(file, longestContext);
  if (!text && text.error().is(errors::tooLarge)) return fail("MCP process context is too large");
  if (!text) return fail(text.error());
  auto context = TRY_IN("MCP process context", json::decode<MCPProcessContext>(*text));
  if (context.internalSecret.empty()) return fail("MCP process context is missing the internal secret");

  auto variables = variablesOf({.conversationID = context.conversationID,
                                .nonce = context.toolNonce,
                                .scope = {.feature = context.feature,
                                          .siteID = parseLocalToolID(context.siteID),
                                          .designSystemID = parseLocalToolID(context.designSystemID),
                                          .visualReferenceFileIDs = context.visualReferenceFileIDs}});
  variables.emplace_back(videoProjectVariable, std::to_string(parseLocalToolID(context.videoProjectID)));
  variables.emplace_back(runVariable, context.runID);
  variables.emplace_back(serviceVariable, context.account.service);
  variables.emplace_back(tenantVariable, std::to_string(context.account.tenantID));
  variables.emplace_back(userVariable, std::to_string(context.account.userID));
  variables.emplace_back(secretVariable, context.internalSecret);
  std::copy_if(context.environment.begin(), context.environment.end(), std::back_inserter(variables),
               [](const auto& variable) { return isForTools(variable.first); });
  for (const auto& [name, value] : variables) ::setenv(name.c_str(), value.c_str(), 1);
  return {};
}

std::string internalLoopbackSecret() {
  if (auto given = variable(secretVariable); !given.empty()) return given;
  static const std::string own = randomHex(32);
  return own;
}

std::uint64_t parseLocalToolID(std::string_view text) {
  return text::toNumber<std::uint64_t>(text::trim(text)).value_or(0);
}

}  // namespace pelora
