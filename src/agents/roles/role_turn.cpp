#include "agents/roles/role_turn.h"

#include "agents/roles/workspace_fingerprint.h"
#include "base/json_object.h"
#include "runtime/open_turn.h"
#include "runtime/plain_completion.h"

namespace pelora::agents {

namespace {

using runtime::EventEnvelope;

constexpr Duration timeToStop = 5s, timeToVerify = 5s;  // the second at least
constexpr std::chrono::seconds longestLimit = 24h;
constexpr std::string_view schemaInstruction =
    "Return only valid JSON matching this JSON Schema. Do not use Markdown fences or add prose:\n";

Result<> validateLifecycleOneShotLimits(const LifecycleProfileLimits& limits) {
  if (limits.timeLimitSeconds.value_or(1) < 1) return fail("effective lifecycle time limit must be positive");
  if (limits.tokenLimit) return fail("selected lifecycle runtime cannot guarantee the effective token limit");
  if (limits.costLimitMicros) return fail("selected lifecycle runtime cannot guarantee the effective cost limit");
  return {};
}

// Whose turn it is: a delegated task may be a colleague's.
Account ownerOf(const LifecycleCompletionRequest& request) {
  const auto& [profile, own] = std::tie(request.profile, request.task.account);
  if (profile.tenantID == 0 || profile.taskOwnerUserID == 0) return own;
  return {own.service, profile.tenantID, profile.taskOwnerUserID};
}

struct Schema {
  std::map<std::string, json::Raw> properties;
  void members(auto&& json) { json("properties", properties); }
};

// The last object with a member that was asked for. Models think aloud, give examples, wrap what they answer and
// correct it.
std::string_view answerIn(std::string_view said, const std::string& schema) {
  const auto asked = json::decode<Schema>(schema).value_or(Schema()).properties;
  std::string_view found;
  for (std::size_t at = 0; (at = said.find('{', at)) != said.npos; ++at) {
    json::Reader reader(said.substr(at));
    bool isMeant = false;
    reader.readObject([&](std::string_view name) {
      isMeant |= std::ranges::any_of(asked, [&](auto& each) { return text::sameIgnoringCase(each.first, name); });
      reader.skip();
    });
    if (!isMeant || !reader.ok()) continue;
    found = json::Reader(said.substr(at)).skip();
    at += found.size() - 1;
  }
  return found;
}

class RoleTurn {
 public:
  RoleTurn(Bridge& bridge, runtime::Store& store, const LifecycleCompletionRequest& request,
           LifecycleStageEvidence& evidence)
      : bridge_(bridge), store_(store), request_(request), evidence_(evidence) {}

  Result<std::string> carryOut(const Context& context);

 private:
  const runtime::ProviderInstance& instance() const { return request_.selection.provider.instance; }
  // The user may save files while a build is planned, but not in the worktree in which it then works.
  bool mustLeaveWorkspace() const { return request_.role == "judge" || request_.role == "review"; }

  Result<> prepare();
  void demandJSON();
  Result<> admit();
  Result<std::string> work(const Context& context);
  Result<std::string> exchange(const Context& wanted, runtime::OpenTurn& turn);
  Result<bool> follow(const Context& wanted, runtime::EventQueue& events);
  Result<> hear(const EventEnvelope& event);
  Result<std::string> answer();
  void verifyWorkspace(const std::string& before, Duration patience, Result<std::string>& answer);

  Failure failAt(std::string stage, const Error& error);
  void spoil(Result<std::string>& answer, std::string stage, const Error& error);

  Bridge& bridge_;
  runtime::Store& store_;
  const LifecycleCompletionRequest& request_;
  LifecycleStageEvidence& evidence_;
  runtime::ExecutionRequest execution_;
  runtime::Admission at_;
  bool hasEvents_ = false;
  std::string content_;
};

Failure RoleTurn::failAt(std::string stage, const Error& error) {
  evidence_.failure = {std::move(stage), error.text()};
  return fail(error);
}

// For a failure after the answer, or after another failure, to whose text it is added.
void RoleTurn::spoil(Result<std::string>& answer, std::string stage, const Error& error) {
  auto before = answer ? "" : answer.error().text() + "\n";
  (void)failAt(std::move(stage), error);
  answer = fail(error.kind(), "{}{}", before, error.text());
}

Result<std::string> RoleTurn::carryOut(const Context& context) {
  auto limits = validateLifecycleOneShotLimits(request_.profile.effectiveLimits);
  if (!limits) return failAt("unsupported_limit", limits.error());
  TRY(prepare());
  std::string before;  // stays empty for models that see nothing of the workspace
  const auto begun = Clock::now();
  if (instance().capabilities.tools) {
    auto taken = lifecycleWorkspaceFingerprint(context, request_.task.folder);
    if (!taken && mustLeaveWorkspace()) return fail(taken.error().in("fingerprint read-only lifecycle workspace"));
    before = taken.value_or("");
  }
  // In a huge checkout both looks take long.
  const auto patience = std::max<Duration>(timeToVerify, 5 * (Clock::now() - begun));
  if (auto admitted = admit(); !admitted) return failAt("audit_persistence", admitted.error());

  auto answer = work(context);
  if (!before.empty()) verifyWorkspace(before, patience, answer);
  auto completed = store_.completeTurn(at_, execution_.requestID, answer ? "completed" : "failed");
  if (!completed) spoil(answer, "audit_persistence", completed.error().in("complete lifecycle audit turn"));
  return answer;
}

Result<> RoleTurn::prepare() {
  const auto& selection = request_.selection;
  const auto owner = ownerOf(request_);
  auto [resourceType, resourceRef] = lifecycleProfileResource(request_.profile);
  execution_ = {.requestID = fmt::format("lifecycle:{}:{}", request_.role, newUUID()),
                .tenantID = owner.tenantID,
                .userID = owner.userID,
                .logicalConversationID = "code-lifecycle:" + newUUID(),
                .segmentID = newUUID(),  // until it is admitted
                .providerInstanceID = instance().id,
                .runnerID = instance().runnerID,
                .workingDirectory = request_.task.folder,
                .profile = "structured",
                .modelID = selection.modelID,
                .reasoningEffort = selection.reasoningEffort,
                .serviceTier = selection.serviceTier,
                .controls = selection.controls,
                .permissionPosture = "ask",
                .resourceType = std::move(resourceType),
                .resourceRef = std::move(resourceRef),
                .instructions = text::trimmed(request_.instructions),
                .input = request_.input,
                .response = {.format = "text"},
                .workspaceAccess = "read-only"};
  if (!request_.schema.empty()) demandJSON();
  TRY_IN("validate lifecycle runtime request", runtime::validateRequest(execution_, instance().capabilities));

  evidence_.requestID = execution_.requestID;
  evidence_.appliedPermissionPosture = execution_.permissionPosture;
  evidence_.appliedWorkspaceAccess = execution_.workspaceAccess;
  evidence_.provenance = {instance().id,       instance().provider, instance().adapterID, instance().transport,
                          instance().runnerID, instance().location, selection.modelID,    instance().health.version};
  if (selection.byService) {
    execution_.cloudExecution = std::make_shared<runtime::LifecycleCloudExecution>(runtime::LifecycleCloudExecution{
        request_.task.delegation, request_.role, evidence_.profile.effectiveExecutor, evidence_.provenance});
  }
  return {};
}

// Providers without structured output get the schema in their instructions.
void RoleTurn::demandJSON() {
  const auto& schema = request_.schema;
  auto& instructions = execution_.instructions;
  evidence_.structuredRequested = true;
  evidence_.structuredApplied = instance().capabilities.structuredOutput;
  if (evidence_.structuredApplied) {
    execution_.response = {"json", {schema}};
  } else {
    instructions += fmt::format("{}{}{}", instructions.empty() ? "" : "\n\n", schemaInstruction, schema);
  }
}

// Gives the turn its place among the AI sessions of this machine.
Result<> RoleTurn::admit() {
  const runtime::AdmissionRequest admission{.clientRequestID = execution_.requestID,
                                            .logicalConversationID = execution_.logicalConversationID,
                                            .feature = "code",
                                            .surface = "lifecycle:" + request_.role,
                                            .providerInstanceID = instance().id,
                                            .model = execution_.modelID,
                                            .permissionPosture = execution_.permissionPosture,
                                            .dataPolicy = "standard",
                                            .resourceType = execution_.resourceType,
                                            .resourceRef = execution_.resourceRef};
  at_ = TRY_IN("admit lifecycle audit session", store_.admitLifecycleAudit(ownerOf(request_), admission, instance()));
  execution_.segmentID = at_.segmentID;
  evidence_.logicalConversationID = at_.logicalConversationID;
  evidence_.segmentID = evidence_.auditSegmentID = at_.segmentID;
  evidence_.auditSessionID = at_.sessionID;
  TRY_IN("begin lifecycle audit turn", store_.beginTurn(at_, execution_.requestID, {}, &execution_));
  return {};
}

// Returns when nothing of the turn is left.
Result<std::string> RoleTurn::work(const Context& context) {
  // Somebody else's sign-in is none for this task.
  bool needsSignIn = instance().location == "cloud" && !request_.selection.byService;
  if (needsSignIn) TRY(signedIn(bridge_, request_.task.account));

  auto wanted = context;
  if (auto limit = request_.profile.effectiveLimits.timeLimitSeconds) {
    wanted = context.within(std::min(std::chrono::seconds(*limit), longestLimit));
  }
  auto life = bridge_.tasks().context();
  if (auto deadline = wanted.deadline()) life = life.until(*deadline + timeToStop);
  runtime::OpenTurn turn(bridge_, life, timeToStop);
  auto answered = exchange(wanted, turn);
  if (!answered && wanted.ended()) {
    answered = context.ended() ? failAt("cancelled", context.cause())
                               : failAt("time_limit", Error("lifecycle runtime exceeded its effective time limit"));
  }
  if (!turn.letGo(timeToStop)) {
    auto first = evidence_.failure;
    spoil(answered, "cleanup", Error("stop lifecycle runtime: it doesn't end"));
    if (first) evidence_.failure = first;
  } else if (execution_.cloudExecution) {
    evidence_.provenance = execution_.cloudExecution->actualProvenance;
  }
  return answered;
}

Result<std::string> RoleTurn::exchange(const Context& wanted, runtime::OpenTurn& turn) {
  auto marked = store_.markTurnEffectStarted(at_, execution_.requestID);
  if (!marked) return failAt("audit_persistence", marked.error().in("start lifecycle audit effect"));
  TRY_IN("start lifecycle runtime", turn.open(wanted, *request_.selection.provider.adapter, execution_, {}));
  if (const auto& reference = turn.newSessionRef(); !reference.empty()) {
    auto bound = store_.setNativeSessionRef(at_, reference);
    if (!bound) return failAt("audit_persistence", bound.error().in("bind lifecycle audit effect"));
  }
  bool isOver = TRY(follow(wanted, *turn.session().events));
  return isOver ? answer() : fail(wanted.cause());
}

// True once all is told, false when the context ends first.
Result<bool> RoleTurn::follow(const Context& wanted, runtime::EventQueue& events) {
  while (!wanted.ended() && waitAny(wanted, events)) {
    auto told = events.pollAll();
    if (told.empty()) return true;
    hasEvents_ = true;
    std::vector<EventEnvelope> kept(told.begin(), told.end());  // long answers are cut there
    runtime::EventQueue none(1);
    auto stored = store_.appendEvents(at_, kept, none);
    if (!stored) return failAt("audit_persistence", stored.error());
    for (const auto& event : told) TRY(hear(event));
  }
  return false;
}

Result<> RoleTurn::hear(const EventEnvelope& event) {
  const auto& [kind, data] = std::tie(event.kind, event.data);
  if (kind.ends_with(".requested")) {
    return failAt("interaction_required", Error("lifecycle runtime requested interactive input"));
  }
  if (kind == "error") {
    auto code = text::trimmed(data.code);
    evidence_.failure = {code.empty() ? "runtime" : code, text::trimmed(data.message)};
  } else if (kind == "usage.updated") {
    evidence_.usage = data.usage;
  } else if (kind == "message.completed" && (data.role.empty() || data.role == "assistant")) {
    content_ = data.text;
  } else if (kind == "status.changed") {
    auto& status = evidence_.terminalStatus = text::lower(text::trim(data.status));
    bool isFailure = status == "failed" || status == "cancelled";
    if (isFailure && !evidence_.failure) evidence_.failure = {status, "lifecycle runtime " + status};
  }
  return {};
}

Result<std::string> RoleTurn::answer() {
  if (!hasEvents_) return fail("lifecycle runtime returned an empty event stream");
  if (evidence_.failure) return fail("{}", evidence_.failure->message);
  if (evidence_.terminalStatus != "completed") {
    return fail("lifecycle runtime ended without a completed terminal status");
  }
  if (text::isBlank(content_)) return fail("lifecycle runtime completed without output");
  if (request_.schema.empty()) return std::move(content_);
  if (const auto found = answerIn(content_, request_.schema); !found.empty()) return std::string(found);
  const auto said = runtime::withoutFence(content_);
  const bool isBrokenOff = said.starts_with('{');
  if (!request_.proseAs.empty() && !isBrokenOff) return json::encode(json::object(request_.proseAs, said));
  return failAt("invalid_structured_output", Error("lifecycle runtime returned invalid JSON"));
}

void RoleTurn::verifyWorkspace(const std::string& before, Duration patience, Result<std::string>& answer) {
  auto now = lifecycleWorkspaceFingerprint(Context().within(patience), request_.task.folder);
  evidence_.workspaceMutationDetected = now && *now != before;
  if (!mustLeaveWorkspace()) return;
  if (!now) spoil(answer, "workspace_verification", now.error().in("verify read-only lifecycle workspace"));
  if (evidence_.workspaceMutationDetected) {
    spoil(answer, "workspace_mutation", Error("read-only lifecycle runtime changed the workspace"));
  }
}

}  // namespace

Result<std::string> completeLifecycle(Bridge& bridge, runtime::Store& store, const Context& context,
                                      const LifecycleCompletionRequest& request, LifecycleStageEvidence& evidence) {
  return RoleTurn(bridge, store, request, evidence).carryOut(context);
}

}  // namespace pelora::agents
