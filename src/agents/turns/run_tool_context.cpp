#include "agents/turns/run_tool_context.h"

#include "agents/access/turn_folder.h"
#include "bridge/generations.h"
#include "runtime/protocol/execution_request.h"

namespace pelora::agents {

namespace {

bool containsAny(std::string_view text, std::initializer_list<std::string_view> phrases) {
  auto contained = [&](std::string_view phrase) { return text.find(phrase) != text.npos; };
  return std::any_of(phrases.begin(), phrases.end(), contained);
}

bool siteExplicitImagePlacement(std::string_view text) {
  return containsAny(text, {"embed the attached", "place the attached", "show the attached image",
                            "use the attached image as", "use this image as", "use the reference image as"});
}

// Whether the pictures show how the site shall look, and aren't to be put into it.
bool siteDesignReferenceInput(std::string_view input) {
  auto lower = text::lower(input);
  std::string_view own = lower;
  own = own.substr(0, own.find("\n\nattached visual references for design analysis:"));
  if (siteExplicitImagePlacement(own)) return false;
  return containsAny(lower,
                     {"reference", "based on", "look like", "match this", "design image", "screenshot", "style this"});
}

std::vector<std::uint64_t> managedVisualReferenceFileIDs(const runtime::ExecutionRequest& request) {
  auto now = std::string_view(request.input).substr(std::min(request.earlierConversation, request.input.size()));
  if (request.resourceType != "site" || !siteDesignReferenceInput(now)) return {};
  std::vector<std::uint64_t> ids;
  for (const auto& attachment : request.attachments) {
    if (attachment.kind != "image") continue;
    auto digits = text::trim(attachment.id);
    if (digits.starts_with("file-")) digits.remove_prefix(5);
    auto id = text::toNumber<std::uint64_t>(digits).value_or(0);
    if (id != 0 && std::find(ids.begin(), ids.end(), id) == ids.end()) ids.push_back(id);
  }
  return ids;
}

}  // namespace

bool needsTools(const runtime::ExecutionRequest& request) {
  auto scope = toolScopeOf(request);
  if (scope.feature == "site" && scope.siteID != 0) return true;
  if (scope.feature == "design" && scope.designSystemID != 0) return true;
  if (scope.feature == "video-project" && scope.videoProjectID != 0) return true;
  auto profile = text::trim(request.toolProfileID);
  return !profile.empty() && profile != "none";
}

ToolScope toolScopeOf(const runtime::ExecutionRequest& request) {
  ToolScope scope{.feature = request.resourceType, .visualReferenceFileIDs = managedVisualReferenceFileIDs(request)};
  if (request.artifactRequest) scope.siteID = request.artifactRequest->siteID;
  if (scope.feature == "site" && scope.siteID == 0) scope.siteID = parseLocalToolID(request.resourceRef);
  if (scope.feature == "video-project") scope.videoProjectID = parseLocalToolID(request.resourceRef);
  if (scope.feature == "design-system") {
    scope.feature = "design";
    scope.designSystemID = text::toNumber<std::uint64_t>(request.resourceRef).value_or(0);
  }
  return scope;
}

Result<TurnTools> toolServer(Bridge& bridge, const MCPProcessContext& context) {
  auto program = files::ownProgram();
  if (program.empty()) return fail("Pelora bridge executable is unavailable");
  auto folder = std::make_shared<TemporaryFolder>(TRY(makeToolFolder(*bridge.config())));
  auto file = TRY(writeMCPProcessContext(folder->path(), context));
  // Some agents have a home of their own, where the server wouldn't find the bridge's configuration.
  return TurnTools{{program, "--mode", "stdio", "--mcp-context", file.string(), "--config",
                    fs::absolute(bridge.configuration().file()).string()},
                   std::move(folder)};
}

Result<TurnTools> prepareManagedMCPContext(Bridge& bridge, chat::BuilderTools& builder, std::string_view agent,
                                           const runtime::ExecutionRequest& request) {
  auto scope = toolScopeOf(request);
  auto conversation = runtime::managedBuilderConversationID(request);
  auto turn = fmt::format("runtime_mcp_context provider={} segment={} feature={}", text::quote(agent),
                          text::quote(request.segmentID), text::quote(scope.feature));
  auto note = [&bridge, turn](std::string_view result) { bridge.diagf("{} result={}", turn, text::quote(result)); };
  if (!needsTools(request)) {
    bridge.diagf(R"({} site_id={} design_system_id={} video_project_id={} conversation_present={} result="skipped")",
                 turn, scope.siteID, scope.designSystemID, scope.videoProjectID, !conversation.empty());
    return TurnTools{};
  }
  auto nonce = builder.managedBuilderToolNonce(conversation);
  auto context = newMCPProcessContext(accountOfTurn(request), conversation, nonce, scope);
  context.runID = request.runID;
  auto stream = bridge.generations().get(context.account, conversation);
  bool isWatched = !request.runID.empty() || (stream && stream->hasSubscribers());
  if (!isWatched) context.environment[noQuestionsVariable] = "1";
  context.environment.insert(request.toolVariables.begin(), request.toolVariables.end());
  auto tools = toolServer(bridge, context);
  note(tools ? "ready" : "failed");
  if (!tools) return tools;
  auto release = [held = std::move(tools->held), note](void*) mutable {
    held.reset();
    note("released");
  };
  tools->held = std::shared_ptr<void>(nullptr, std::move(release));
  tools->asked = request.askedTools;
  return tools;
}

}  // namespace pelora::agents
