#include "agents/access/subscription.h"
#include "agents/builds/builds.h"
#include "agents/repositories/git_command.h"
#include "agents/roles/design_preview.h"
#include "agents/roles/interview.h"
#include "agents/turns/run_events.h"
#include "base/text.h"
#include "http/replies.h"
#include "runtime/plain_completion.h"

namespace pelora::agents {

namespace {

constexpr std::size_t mostAnswers = 6;  // then the user has been asked enough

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

struct FailureReply {
  std::string error;
  LifecycleStageEvidence lifecycleEvidence;

  void members(auto&& json) {
    json("error", error);
    json("LifecycleEvidence", lifecycleEvidence);
  }
};

// Who shall plan is named as the planner of a build or, alone, as its agent.
Result<> applyPlanner(InterviewRequest& request) {
  auto& access = request.access;
  if (!access.execution) return {};
  if (!text::isBlank(access.execution->planner.adapterID)) access.execution->agent = access.execution->planner;
  access.execution->planner = {};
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

std::vector<std::string> withoutBlank(const std::vector<std::string>& options) {
  std::vector<std::string> kept;
  for (const auto& option : options) {
    if (!text::isBlank(option)) kept.push_back(text::trimmed(option));
  }
  return kept;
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
  const auto& answers = interview.answers;
  auto detected = detectBuildTestCommands(workspace);
  auto turn = runInterviewTurn(roles_, request.context, task, answers, detected, answers.size() >= mostAnswers);
  auto requested = answers.empty() ? "" : text::trimmed(answers.front().answer);
  if (turn.reply && !requested.empty() && !turn.reply->done && isGenericTaskRestatement(turn.reply->question)) {
    turn = runInterviewTurn(roles_, request.context, task, answers, detected, true);
    if (turn.reply) turn.reply = ensureCompletedInterviewReply(std::move(*turn.reply), requested);
  }
  if (!turn.reply) return http::writeJSON(reply, 502, FailureReply{turn.reply.error().text(), turn.evidence});

  auto& said = *turn.reply;
  InterviewRouteReply result{.draftID = draft,
                             .done = said.done,
                             .question = said.done ? "" : said.question,
                             .draftSpec = said.done ? said.spec : "",
                             .criteria = assignCriterionIDs(said.criteria),
                             .suggestedTestCmd = said.testCmd,
                             .suggestedBuildCmd = said.buildCmd,
                             .lifecycleEvidence = std::move(turn.evidence)};
  auto tell = [&](std::string kind, runtime::EventData data) {
    appendCodeAgentRuntimeEvent(bridge_, store_, interview.runtimeSessionID, interview.runtimeSegmentID,
                                std::move(kind), std::move(data));
  };
  if (!answers.empty()) tell("message.completed", {.text = answers.back().answer, .role = "user"});
  if (!said.done) {
    if (auto options = withoutBlank(said.options); !options.empty()) result.options = std::move(options);
    auto number = fmt::format("{}:question:{}", draft, answers.size());
    tell("question.requested", {.question = runtime::QuestionEvent{.requestID = number, .prompt = said.question}});
    return http::writeJSON(reply, 200, result);
  }
  if (text::isBlank(said.testCmd)) result.suggestedTestCmd = detected.testCmd;
  if (text::isBlank(said.buildCmd)) result.suggestedBuildCmd = detected.buildCmd;
  if (interview.wantDesignPreview) {
    auto preview = authorPlanPreview(roles_, request.context, task, said.spec, result.criteria);
    (preview ? result.designPreviewHTML : result.designPreviewReason) = preview ? *preview : preview.error().text();
  }
  tell("plan.updated", {.summary = said.spec});
  http::writeJSON(reply, 200, result);
}

}  // namespace pelora::agents
