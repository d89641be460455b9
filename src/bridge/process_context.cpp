#include "bridge/process_context.h"

#include <cstdlib>

#include "base/process.h"
#include "base/secrets.h"

namespace pelora {

namespace {

constexpr std::size_t longestContext = 16384;

}  // namespace

MCPProcessContext newMCPProcessContext(std::string conversationID, std::string toolNonce, const ToolScope& scope) {
  return {.conversationID = std::move(conversationID),
          .feature = scope.feature,
          .siteID = std::to_string(scope.siteID),
          .designSystemID = std::to_string(scope.designSystemID),
          .videoProjectID = std::to_string(scope.videoProjectID),
          .toolNonce = std::move(toolNonce),
          .visualReferenceFileIDs = scope.visualReferenceFileIDs,
          .internalSecret = internalLoopbackSecret()};
}

Result<MCPProcessContextFile> writeMCPProcessContext(const fs::path& folder, const MCPProcessContext& context) {
  if (context.internalSecret.empty()) return fail("MCP process context requires an internal secret");
  auto file = folder / fmt::format(".pelora-mcp-context-{}.json", randomHex(8));
  TRY(files::create(file, json::encode(context) + "\n"));
  return MCPProcessContextFile{file, [file] { (void)files::remove(file); }};
}

Result<> applyMCPProcessContext(const fs::path& file) {
  auto path = fs::absolute(file);
  auto text = files::read(path, longestContext);
  if (!text && text.error().is(errors::tooLarge)) return fail("MCP process context is too large");
  if (!text) return fail(text.error());
  auto context = TRY_IN("MCP process context", json::decode<MCPProcessContext>(*text));
  if (context.internalSecret.empty()) return fail("MCP process context is missing the internal secret");
  TRY(files::remove(path));  // first, so that no second process can take it over

  auto set = [](const char* name, const std::string& value) { ::setenv(name, value.c_str(), 1); };
  auto setID = [&](const char* name, const std::string& id) { set(name, id.empty() ? "0" : id); };
  set("PELORA_CONVERSATION_ID", context.conversationID);
  set("PELORA_TOOL_FEATURE", context.feature);
  setID("PELORA_TOOL_SITE_ID", context.siteID);
  setID("PELORA_TOOL_DESIGN_SYSTEM_ID", context.designSystemID);
  setID("PELORA_TOOL_VIDEO_PROJECT_ID", context.videoProjectID);
  set("PELORA_TOOL_NONCE", context.toolNonce);
  set("PELORA_TOOL_VISUAL_REFERENCE_FILE_IDS", encodeLocalToolIDs(context.visualReferenceFileIDs));
  set("PELORA_INTERNAL_SECRET", context.internalSecret);
  return {};
}

std::string internalLoopbackSecret() {
  auto given = environmentVariable("PELORA_INTERNAL_SECRET");
  if (!text::isBlank(given)) return std::string(text::trim(given));
  static const std::string own = randomHex(32);
  return own;
}

std::string encodeLocalToolIDs(const std::vector<std::uint64_t>& ids) {
  std::vector<std::string> texts;
  for (auto id : ids) {
    if (id != 0) texts.push_back(std::to_string(id));
  }
  return text::join(texts, ",");
}

}  // namespace pelora
