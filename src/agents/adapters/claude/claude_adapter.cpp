#include "agents/adapters/claude/claude_adapter.h"

#include <re2/re2.h>

#include "agents/adapters/claude/claude_words.h"
#include "base/secrets.h"

namespace pelora::agents {

namespace {

constexpr std::string_view helperProtocol = "1";
constexpr std::string_view incompatible = "Claude helper protocol is incompatible";

// The helper kills a claude that doesn't end within 2 s. One that needs longer than this hangs itself. Whoever stops a
// turn waits 5 s.
constexpr Duration stopTime = 4s;
constexpr Duration closeTime = 3s;  // for all turns to end in peace

// Bytes, in Base64.
constexpr std::size_t largestAttachment = 32 << 20, largestAttachments = 64 << 20;

struct Health {
  std::string_view state, message;
};

constexpr Health unusualHealth[] = {
    {"degraded", "Claude is degraded"},
    {"updating", "Claude is updating"},
    {"unavailable", "Claude is unavailable"},
    {"authentication-required", "Claude authentication is required"},
};

runtime::AdapterHealth healthOf(const ClaudeHelperInfo& info) {
  runtime::AdapterHealth health{.state = "ready", .version = info.version, .protocolVersion = info.protocolVersion};
  if (info.protocolVersion != helperProtocol) health.state = "degraded", health.message = incompatible;
  auto word = text::lower(text::trim(info.health));
  for (const auto& [state, message] : unusualHealth) {
    if (word == state) health.state = state, health.message = message;
  }
  return health;
}

bool isPath(const std::string& id) {
  static const RE2 windowsPath(R"re((?i)\b[a-z]:[\\/][^\s"'<>]+)re");
  return id.starts_with('/') || RE2::PartialMatch(id, windowsPath);
}

std::vector<runtime::ModelDescriptor> safeModels(std::vector<runtime::ModelDescriptor> models) {
  std::vector<runtime::ModelDescriptor> safe;
  for (auto& model : models) {
    model.id = text::trim(model.id);
    if (model.id.empty() || isPath(model.id)) continue;
    model.label = firstNonBlank({sanitizeText(model.label, {}), model.id});
    auto effort =
        runtime::modelSelectControl("reasoningEffort", "Effort", model.reasoningEfforts, model.defaultReasoningEffort);
    model.reasoningEfforts.clear();
    for (const auto& option : effort.options) model.reasoningEfforts.push_back(option.id);
    model.speedTiers.clear();
    model.controls.clear();
    if (!effort.options.empty()) model.controls.push_back(std::move(effort));
    safe.push_back(std::move(model));
  }
  return safe;
}

Result<std::vector<ClaudeAttachment>> encoded(const std::vector<TurnFile>& files) {
  std::vector<ClaudeAttachment> attachments;
  std::size_t size = 0;
  for (const auto& file : files) {
    auto data = toBase64(file.bytes);
    if (data.size() > largestAttachment) return fail("Claude attachment exceeds the supported size");
    size += data.size();
    if (size > largestAttachments) return fail("Claude attachments exceed the supported request size");
    bool isImage = file.mediaType.starts_with("image/");
    if (!isImage && file.mediaType != "application/pdf") return fail("Claude attachment media type is invalid");
    attachments.push_back({isImage ? "image" : "pdf", file.mediaType, std::move(data)});
  }
  return attachments;
}

}  // namespace

Result<std::shared_ptr<ClaudeAdapter>> ClaudeAdapter::start(ClaudeOptions options) {
  TRY_IN("Claude provider instance", runtime::validateInstance(options.instance));
  if (text::isBlank(options.workingDirectory)) return fail("Claude adapter configuration is incomplete");
  options.instance.capabilities.modelControls = true;
  auto helper = TRY(ClaudeHelper::start(options.command, options.errorOutput));
  return std::shared_ptr<ClaudeAdapter>(new ClaudeAdapter(std::move(options), std::move(helper)));
}

Result<runtime::ProviderInstance> ClaudeAdapter::describe(const Context& context) {
  auto info = helper_->describe(context);
  auto instance = options_.instance;
  auto now = Time::now();
  if (info) {
    instance.health = healthOf(*info);
    instance.models = safeModels(std::move(info->models));
  } else {
    instance.health = {.state = "unavailable", .message = "Claude is unavailable"};
  }
  instance.health.checkedAt = now;
  if (info && info->protocolVersion == helperProtocol) protocolVerified_ = true;
  if (instance.ready()) {
    instance.catalogue = runtime::ModelCatalogueStatus{.known = true, .lastSuccessfulAt = now, .lastAttemptAt = now};
  }
  return instance;
}

Result<> ClaudeAdapter::ensureProtocol(const Context& context) {
  if (protocolVerified_) return {};
  auto info = helper_->describe(context);
  if (!info) return fail("Claude is unavailable");
  if (info->protocolVersion != helperProtocol) return fail("{}", incompatible);
  protocolVerified_ = true;
  return {};
}

Result<runtime::SessionHandle> ClaudeAdapter::begin(const Context& context, const runtime::ExecutionRequest& request,
                                                    bool resumed) {
  if (!request.serviceTier.empty()) return fail("Claude helper does not support speed selection");
  TRY(runtime::validateRequest(request, options_.instance.capabilities));
  TRY(ensureProtocol(context));
  if (resumed && text::isBlank(request.resumeCursor)) return fail("Claude resume requires a native session reference");

  const auto& folder = request.workingDirectory;
  ClaudeTurnRequest message{.segmentID = request.segmentID,
                            .sessionID = resumed ? request.resumeCursor : "",
                            .workingDirectory = folder.empty() ? options_.workingDirectory : folder,
                            .model = request.modelID,
                            .reasoningEffort = request.reasoningEffort,
                            .permissionPosture = request.permissionPosture,
                            .workspaceAccess = request.workspaceAccess,
                            .instructions = request.knownInstructions + request.instructions,
                            .input = request.input,
                            .response = request.response,
                            .profile = request.profile};
  if (!request.attachments.empty()) message.attachments = TRY(encoded(TRY(options_.filesOf(context, request))));
  auto tools = TRY(claude::sanitized(options_.tools(context, request)));
  if (!tools.command.empty()) {
    message.toolServers = {{"pelora", {.command = tools.command.front(), .arguments = tools.arguments()}}};
    for (const auto& tool : tools.asked) message.askedTools.push_back("mcp__pelora__" + tool);
  }

  for (const auto& earlier : turns_.earlier(request.segmentID, message.sessionID)) {
    // A turn that has been stopped takes a moment to end.
    bool isStopped = earlier->life.ended() || earlier->over.isSet();
    if (!isStopped || !earlier->closed.await(context)) return fail("Claude session is already active");
  }
  if (!usable()) return fail(programEnded, "Claude has ended");  // it couldn't be stopped otherwise

  auto turn = std::make_shared<ClaudeTurn>(context, *helper_, request, options_.approvals);
  turn->events.emit("status.changed", {.status = "running"});
  auto onEvent = [turn](const ClaudeEvent& event) {
    turn->onEvent(event);
    if (turn->events.isEndless()) turn->life.cancel();
  };
  auto sessionID = TRY(claude::sanitized(helper_->begin(turn->life, std::move(message), onEvent)));
  if (text::isBlank(sessionID)) return fail("Claude returned an invalid session");
  turn->sessionID = sessionID;
  Result<> begun = fail("Claude resumed an unexpected session");
  if (!resumed || sessionID == request.resumeCursor) {
    begun = turns_.attend(turn, std::move(tools.held), [this, turn] {
      if (!turn->over.await(turn->life)) stop(turn->sessionID);
    });
  }
  if (!begun) {
    stop(sessionID);
    return fail(begun.error());
  }
  return runtime::SessionHandle{.nativeSessionRef = sessionID, .events = turn->events.events(), .turn = turn};
}

void ClaudeAdapter::stop(const std::string& sessionID) {
  auto stopped = helper_->stop(Context().within(stopTime), sessionID);
  if (!stopped && stopped.error().is(errors::timedOut)) helper_->close();
}

ClaudeAdapter::~ClaudeAdapter() {
  turns_.cancel();
  turns_.finish(Context().within(closeTime));
  helper_->close();
  turns_.stop();
}

}  // namespace pelora::agents
