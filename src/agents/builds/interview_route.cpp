#include "agents/access/subscription.h"
#include "agents/builds/builds.h"
#include "agents/repositories/git_command.h"
#include "agents/roles/design_preview.h"
#include "agents/roles/interview.h"
#include "agents/turns/run_events.h"
#include "base/json_object.h"
#include "base/text.h"
#include "http/replies.h"
#include "runtime/plain_completion.h"

namespace pelora::agents {

namespace {

struct InterviewRequest {
  ModelAccess access;  // of the planner
  PlannerChoice planner;
  std::string draftID, workspace;
  std::vector<InterviewTurn> answers;
  std::string runtimeSessionID, runtimeSegmentID;
  std::uint64_t conversationID = 0;
  std::string lifecycleProfileTenantCode, lifecycleProfileURL, lifecycleProfileToken;
  bool wantDesignPreview = false;

  void members(auto&& json) {
    access.members(json);
    planner.members(json);
    json("DraftID", draftID);
    json("Workspace", workspace);
    json("Answers", answers);
    json("RuntimeSessionID", runtimeSessionID);
    json("RuntimeSegmentID", runtimeSegmentID);
    json("ConversationID", conversationID);
    json("LifecycleProfileTenantCode", lifecycleProfileTenantCode);
    json("LifecycleProfileURL", lifecycleProfileURL);
    json("LifecycleProfileToken", lifecycleProfileToken);
    json("WantDesignPreview", wantDesignPreview);
  }
};

struct InterviewRouteReply {
  std::string draftID;
  bool done = false;
  std::string question;
  std::optional<std::vector<std::string>> options;
  std::string draftSpec;
  std::vector<AcceptanceCriterion> criteria;
  std::string suggestedTestCmd, suggestedBuildCmd;
  LifecycleStageEvidence lifecycleEvidence;
  std::string designPreviewHTML, designPreviewReason;

  void members(auto&& json) {
    json("DraftID", draftID);
    json("Done", done);
    json("Question", question);
    json("Options", options);
    json("DraftSpec", draftSpec);
    json("Criteria", criteria);
    json("SuggestedTestCmd", suggestedTestCmd);
    json("SuggestedBuildCmd", suggestedBuildCmd);
    json("LifecycleEvidence", lifecycleEvidence);
    json("DesignPreviewHTML", designPreviewHTML);
    json("DesignPreviewReason", designPreviewReason);
  }
};

// Who shall plan is named as the planner of a build or, alone, as its agent.
Result<> applyPlanner(InterviewRequest& request) {
  auto& access = request.access;
  if (!access.execution) return {};
  TRY(validateExecution(*access.execution));
  auto& [version, agent, planner] = *access.execution;
  if (!text::isBlank(planner.adapterID)) {
    bool isMissing = keyedBackend(planner.backendID) && !planner.credential;
    if (isMissing) planner.credential = agent.credential;  // one serves both
    agent = std::move(planner);
  }
  planner = {};
  TRY(applyExecution(access));
  request.planner = {access.cli, access.model, access.reasoningEffort};
  return {};
}

// What came sealed for the planner. Its role reaches the model by its own way, but a wrong key is told at once.
Result<> checkCredentials(Bridge& bridge, InterviewRequest& request) {
  auto& planner = request.planner.planner;
  request.access.cli = planner;
  if (planner == "opencode" && normalizeEngineProvider(request.access.engineProvider) == "local") planner = "local";
  if (planner == "opencode") TRY(unsealOpenRouter(bridge, request.access));
  TRY(prepareSubscriptionEnvironment(bridge, request.access));
  return {};
}

std::optional<std::vector<std::string>> optionsOf(const InterviewReply& reply) {
  std::vector<std::string> options;
  for (const auto& option : reply.options) {
    if (!text::isBlank(option)) options.push_back(text::trimmed(option));
  }
  return reply.done || options.empty() ? std::nullopt : std::optional(std::move(options));
}

InterviewRouteReply replyOf(std::string draft, const InterviewReply& said, const DetectedCommands& detected) {
  BuildRecord suggested{.buildCmd = said.buildCmd, .testCmd = said.testCmd};
  if (said.done) pinVerificationCommands(suggested, detected);
  return {.draftID = std::move(draft),
          .done = said.done,
          .question = said.done ? "" : said.question,
          .options = optionsOf(said),
          .draftSpec = said.done ? said.spec : "",
          .criteria = assignCriterionIDs(said.criteria),
          .suggestedTestCmd = suggested.testCmd,
          .suggestedBuildCmd = suggested.buildCmd};
}

runtime::EventEnvelope eventOf(const InterviewRouteReply& reply, std::size_t answers) {
  if (reply.done) return runEvent("plan.updated", {.summary = reply.draftSpec});
  auto number = fmt::format("{}:question:{}", reply.draftID, answers);
  return runEvent("question.requested",
                  {.question = runtime::QuestionEvent{.requestID = number, .prompt = reply.question}});
}

}  // namespace

void Builds::handleInterview(http::Request& request, http::ResponseWriter& reply) {
  auto body = http::readJSON<InterviewRequest>(request);
  if (!body) return http::writeError(reply, 400, "bad JSON: " + body.error().text());
  auto& interview = *body;
  if (auto applied = applyPlanner(interview); !applied) return http::writeError(reply, 400, applied.error().text());
  fs::path workspace = text::trimmed(interview.workspace);
  std::optional<TemporaryFolder> scratch;
  if (workspace.empty()) {
    auto made = TemporaryFolder::make("interview-noworkspace-");
    if (!made) return http::writeError(reply, 500, "could not create scratch workspace: " + made.error().text());
    workspace = scratch.emplace(std::move(*made)).path();
  }
  if (auto valid = validateWorkspace(workspace); !valid) return http::writeError(reply, 400, valid.error().text());
  auto draft = text::trimmed(interview.draftID);
  if (draft.empty()) draft = fmt::format("draft-{}", ++drafts_);
  interview.planner.planner = runtime::effectivePlanner(models_, interview.planner.planner);
  if (auto fits = checkCredentials(bridge_, interview); !fits) return http::writeError(reply, 400, fits.error().text());

  const RoleTask task{.account = accountOf(*bridge_.config()),
                      .conversationID = interview.conversationID,
                      .delegation = {interview.lifecycleProfileURL, interview.lifecycleProfileToken,
                                     interview.lifecycleProfileTenantCode},
                      .folder = workspace,
                      .program = interview.planner.planner,
                      .model = interview.planner.model};
  auto detected = detectBuildTestCommands(workspace);
  auto turn = askOrFinish(roles_, request.context, task, interview.answers, detected);
  if (!turn.reply)
    return http::writeJSON(reply, 502,
                           json::object("error", turn.reply.error().text(), "LifecycleEvidence", turn.evidence));
  auto result = replyOf(std::move(draft), *turn.reply, detected);
  result.lifecycleEvidence = std::move(turn.evidence);
  // The conversation in which the build is planned has the answer before the preview, which may take minutes.
  auto tell = [&](runtime::EventEnvelope event) {
    appendCodeAgentRuntimeEvent(bridge_, store_, interview.runtimeSessionID, interview.runtimeSegmentID, event.kind,
                                std::move(event.data));
  };
  const auto& answers = interview.answers;
  if (!answers.empty()) tell(runEvent("message.completed", {.text = answers.back().answer, .role = "user"}));
  if (result.done && interview.wantDesignPreview) {
    auto preview = authorPlanPreview(roles_, request.context, task, result.draftSpec, result.criteria);
    preview ? result.designPreviewHTML = *preview : result.designPreviewReason = preview.error().text();
  }
  tell(eventOf(result, answers.size()));
  http::writeJSON(reply, 200, result);
}

}  // namespace pelora::agents
