#include "remote/loop/phases.h"

#include "agents/access/agent_facts.h"
#include "agents/adapters/coding_agent.h"
#include "agents/cli/cli_errors.h"
#include "agents/repositories/branch_lists.h"
#include "agents/repositories/branch_names.h"
#include "agents/repositories/revisions.h"
#include "agents/roles/interview.h"
#include "agents/runs/retained_workspace.h"
#include "agents/runs/run_changes.h"
#include "agents/runs/run_manifests.h"
#include "agents/runs/run_patch.h"
#include "agents/worktrees/worktrees.h"
#include "remote/loop/phase_texts.h"
#include "remote/loop/work_branch.h"
#include "runtime/plain_completion.h"

namespace pelora::remote {

namespace {

constexpr std::int64_t usualIterations = 5, usualSeconds = 1800;

bool isOf(const agents::RunRecord& record, const CodeAgentLocalLoopRun& phase) {
  return record.account == phase.account && record.build.phase == phase.id();
}

std::vector<agents::InterviewTurn> answersOf(const CodeAgentLocalLoopRun& phase) {
  std::vector<agents::InterviewTurn> answers{{"What should the agent do?", text::trimmed(phase.goal)}};
  if (!phase.criteria.empty()) {
    answers.push_back({"Which acceptance criteria are already agreed?", text::join(phase.criteria, "\n")});
  }
  if (!text::isBlank(phase.scopeAnswers)) {
    answers.push_back({"Answers to the earlier scope questions", text::trimmed(phase.scopeAnswers)});
  }
  return answers;
}

// What was to be done, without the diff that a review round was shown: its own pushed work is part of the next one.
bool isSameWork(const agents::RunRecord& done, const agents::BuildRequest& wanted) {
  auto isSame = [](const auto& a, const auto& b) { return a.text == b.text; };
  bool isReview = done.build.phase.kind == "review";
  return std::ranges::equal(done.build.criteria, wanted.criteria, isSame) &&
         (isReview ? done.task == text::firstLine(wanted.spec) : done.build.spec == text::trim(wanted.spec));
}

// With what there is to push, unless the run was cut off.
Result<LocalLoopBuildOutcome> resultWith(const Config& config, const Context& context, const agents::RunRecord& run) {
  if (run.state == agents::RunState::error) return fail(agents::withKindOfWords(Error(run.error)));
  LocalLoopBuildOutcome outcome{.localRun = run.id};
  outcome.report = json::decode<agents::BuildReport>(run.build.report.text).value_or(agents::BuildReport());
  auto& stopReason = outcome.report.stopReason;
  if (context.ended() || (run.state == agents::RunState::stopped && stopReason == agents::StopReason::none))
    stopReason = agents::StopReason::cancelled;
  if (stopReason == agents::StopReason::cancelled) return outcome;
  outcome.headSHA = TRY(resultOf(context, run));
  outcome.summary = localLoopSummary(run.build.spec, outcome.report);
  // Its tests may have passed by these alone.
  if (const auto left = agents::leftInSubmodules(config, context, run); !left.empty()) {
    outcome.summary +=
        fmt::format("\n## Not on the branch, as nobody has committed it in its submodule\n\n```\n{}```\n", left);
  }
  return outcome;
}

}  // namespace

std::vector<std::string> Phases::localLoopEngines(const Context& context) {
  static FailureLog log("[local-loop] offer to work");
  bool hasRoom = files::freeDiskBytesAt(bridge_.config()->dataFolder()) >= 1 << 30;
  log.note(hasRoom ? Result<>() : fail("less than 1 GiB of the disk is free"));
  std::vector<std::string> engines;
  if (!hasRoom) return engines;
  for (auto agent : {"claude", "codex", "opencode"}) {
    if (capabilities_.isReady(context, agent)) engines.emplace_back(agent);
  }
  return engines;
}

std::string Phases::localLoopPlanner(const std::string& engine) {
  return runtime::effectivePlanner(models_, agents::factsOf(engine).isEngine ? "" : engine);
}

// The clone of the phase's repository, with `branch` checked out as origin has it; an empty one becomes the default.
Result<fs::path> Phases::prepare(const Context& context, const CodeAgentLocalLoopRun& phase, std::string& branch) {
  auto url = text::trimmed(phase.repoURL);
  if (!agents::isCloneableGitURL(url)) {
    return fail("the project repository URL is not a git URL the bridge can clone");
  }
  auto failed = [](const Error& error) {
    return fail(
        agents::withKindOfWords(Error("prepare repository: " + agents::sanitizeCodeAgentGitDiagnostic(error.text()))));
  };
  branch = text::trimmed(branch);
  if (!branch.empty() && !agents::isRevisionName(branch)) return failed(Error("not the name of a branch: " + branch));
  // People rebase their branches, and a build that comes again replaces what it has pushed.
  auto clone = repositories_.cloneOrUpdateRepo(context, url, branch, true);
  if (!clone) return failed(clone.error());
  if (!branch.empty()) return clone;
  auto known = agents::listRemoteBranches(context, *clone);
  if (!known) return failed(known.error());
  branch = known->defaultBranch;
  if (branch.empty()) return failed(Error("the repository has no default branch: push a first commit to it"));
  return clone;
}

Result<LocalLoopScopeOutcome> Phases::scope(const Context& context, const CodeAgentLocalLoopRun& phase) {
  auto branch = phase.baseBranch;
  auto checkout = TRY(prepare(context, phase, branch));
  const agents::RoleTask task{
      .account = phase.account,
      .conversationID = phase.conversationID,
      .delegation = {phase.lifecycleProfileURL, phase.lifecycleProfileToken, phase.lifecycleProfileTenantCode},
      .folder = checkout,
      .program = localLoopPlanner(agents::normalizeCLI(phase.engine))};
  auto reply =
      agents::askOrFinish(roles_, context, task, answersOf(phase), agents::detectBuildTestCommands(checkout)).reply;
  if (!reply) return fail(agents::withKindOfWords(reply.error().in("scope pass")));
  if (!reply->done) return LocalLoopScopeOutcome{.question = text::trimmed(reply->question)};
  LocalLoopScopeOutcome outcome{.spec = text::trimmed(reply->spec)};
  for (auto& criterion : agents::assignCriterionIDs(reply->criteria)) outcome.criteria.push_back(criterion.text);
  return outcome;
}

agents::BuildRequest Phases::baseRequest(const CodeAgentLocalLoopRun& phase, std::string baseBranch) {
  const auto gate = phase.gate.value_or(CodeAgentLocalLoopGate());
  auto engine = agents::normalizeCLI(phase.engine);
  return {.access = {.cli = engine, .engineProvider = "subscription"},
          .planner = {.planner = localLoopPlanner(engine)},
          .repoURL = text::trimmed(phase.repoURL),
          .baseBranch = std::move(baseBranch),
          .testCmd = text::trimmed(phase.testCommand),
          .buildCmd = text::trimmed(phase.buildCommand),
          .caps = {.maxIterations = phase.maxIterations > 0 ? phase.maxIterations : usualIterations,
                   .maxWallClockSecs = phase.wallClockSeconds > 0 ? phase.wallClockSeconds : usualSeconds,
                   .maxReviewRemediations = gate.maxRemediationCycles},
          .conversationID = phase.conversationID,
          .lifecycleProfileTenantCode = phase.lifecycleProfileTenantCode,
          .lifecycleProfileURL = phase.lifecycleProfileURL,
          .lifecycleProfileToken = phase.lifecycleProfileToken,
          .reviewSkillIDs = gate.reviewSkillIDs,
          .checkSkillIDs = gate.checkSkillIDs,
          .gateSkillSnapshots = gate.skillSnapshots,
          .posture = "auto",
          .phase = phase.id(),
          .unattended = true};
}

Result<LocalLoopBuildOutcome> Phases::build(const Context& context, const CodeAgentLocalLoopRun& phase,
                                            const LocalLoopProgress& progress) {
  TRY(localLoopValidBranch(phase.workBranch));
  auto branch = text::trimmed(phase.baseBranch);
  auto clone = TRY(prepare(context, phase, branch));
  if (!phase.continuation) TRY(checkWorkBranchIsFree(context, clone, phase));
  auto request = baseRequest(phase, branch);
  request.spec = text::trimmed(text::isBlank(phase.spec) ? phase.goal : phase.spec);
  request.criteria = agents::assignCriterionIDs(phase.criteria);
  if (request.criteria.empty()) {
    request.criteria = agents::assignCriterionIDs(
        {"The repository diff implements the approved scope and the pinned build and test commands pass."});
  }
  auto outcome = TRY(runPhase(context, phase, std::move(request), progress));
  outcome.title = text::firstLine(phase.goal);
  return outcome;
}

Result<LocalLoopBuildOutcome> Phases::review(const Context& context, const CodeAgentLocalLoopRun& phase,
                                             const LocalLoopProgress& progress) {
  TRY(localLoopValidBranch(phase.workBranch));
  auto branch = phase.workBranch;
  auto checkout = TRY(prepare(context, phase, branch));
  const agents::RunRecord pullRequest{.workspace = checkout, .baseBranch = publishedBase(phase)};
  auto diff = agents::judgedPatchOf(context, pullRequest, "HEAD");
  auto request = baseRequest(phase, branch);
  request.spec = localLoopReviewSpec(phase, diff.value_or(""));
  request.criteria = agents::assignCriterionIDs(
      {fmt::format("Every finding raised in AI review round {} is fixed on the branch or explicitly justified, and the "
                   "pinned build and test commands pass.",
                   phase.reviewRound)});
  auto outcome = TRY(runPhase(context, phase, std::move(request), progress));
  outcome.title = fmt::format("AI review round {}", phase.reviewRound);
  outcome.summary = fmt::format("AI review round {} of {} on {}\n\n{}", phase.reviewRound, phase.reviewRoundsMax,
                                phase.prURL, outcome.summary);
  return outcome;
}

Result<LocalLoopBuildOutcome> Phases::runPhase(const Context& context, const CodeAgentLocalLoopRun& phase,
                                               agents::BuildRequest request, const LocalLoopProgress& progress) {
  if (accountOf(*bridge_.config()) != phase.account) {
    return fail(errors::signInExpired, "somebody else has signed in on this device");
  }
  if (auto earlier = undeliveredResult(context, phase, request))
    return resultWith(*bridge_.config(), context, *earlier);
  return resultWith(*bridge_.config(), context, TRY(finishedRun(context, phase, std::move(request), progress)));
}

// The result of an earlier claim of this phase, which couldn't be delivered.
std::optional<agents::RunRecord> Phases::undeliveredResult(const Context& context, const CodeAgentLocalLoopRun& phase,
                                                           const agents::BuildRequest& request) {
  auto run = phase.continuation ? nullptr : runs_.registry().last([&](auto& record) { return isOf(record, phase); });
  if (!run) return {};
  auto earlier = run->record();
  if (!agents::hasResult(earlier) || !isSameWork(earlier, request)) return {};
  auto commit = resultOf(context, earlier).value_or("");
  if (commit.empty() || isDelivered(context, earlier, commit)) return {};
  // Somebody has pushed since: a review has to look at that, too, and its own result would be refused for ever.
  const auto published = "refs/remotes/origin/" + text::trimmed(phase.workBranch);
  bool isOutdated = phase.kind == "review" && !agents::isAncestor(context, earlier.workspace, published, commit);
  return isOutdated ? std::nullopt : std::optional(std::move(earlier));
}

// The record of the phase's run once it has ended, which it does with `context` at the latest.
Result<agents::RunRecord> Phases::finishedRun(const Context& context, const CodeAgentLocalLoopRun& phase,
                                              agents::BuildRequest request, const LocalLoopProgress& progress) {
  struct Watch {
    Queue<std::int64_t> iterations{64};
    agents::RunRecord finished;  // once the queue is closed
  };
  auto watch = std::make_shared<Watch>();
  agents::BuildHooks hooks{.onIteration = [watch](std::int64_t number) { (void)watch->iterations.offer(number); },
                           .onFinished =
                               [watch](const agents::RunRecord& finished) {
                                 watch->finished = finished;
                                 watch->iterations.close();
                               }};
  const auto most = request.caps.maxIterations;
  auto begun = phase.continuation ? resume(context, phase, std::move(request), std::move(hooks))
                                  : builds_.start(context, std::move(request), std::move(hooks));
  if (!begun) {
    const auto& error = begun.error();
    return fail(error.is(agents::cloneFailed) ? agents::withKindOfWords(error) : Error(error.text()));
  }
  (*begun)->update([](agents::RunRecord& record) { record.build.isPaused &= !record.running(); });
  while (auto number = watch->iterations.pop(Context())) {
    progress(*number, fmt::format("Iteration {} of {}", *number, most));
  }
  return watch->finished;
}

Result<std::shared_ptr<agents::AgentRun>> Phases::resume(const Context& context, const CodeAgentLocalLoopRun& phase,
                                                         agents::BuildRequest request, agents::BuildHooks hooks) {
  const auto& continuation = *phase.continuation;
  auto stopped = runs_.registry().last([&](const agents::RunRecord& record) {
    return isOf(record, phase) &&
           (record.state == agents::RunState::stopped || record.build.continuationAttemptID == continuation.attemptID);
  });
  if (!stopped) {
    return fail("The stopped phase workspace could not be found. Review its saved state before continuing.");
  }
  return builds_.resume(context,
                        {.runID = stopped->id,
                         .expectedWorkspaceFingerprint = continuation.liveStateFingerprint,
                         .continuationContext = continuationPrompt(continuation),
                         .continuationAttemptID = continuation.attemptID,
                         .runtime = std::move(request)},
                        std::move(hooks));
}

Result<> Phases::push(const Context& context, const CodeAgentLocalLoopRun& phase,
                      const LocalLoopBuildOutcome& outcome) {
  auto local = runs_.registry().get(outcome.localRun);
  if (!local) return fail("the phase's run was discarded before it was pushed");
  return pushToWorkBranch(context, local->record(), outcome.headSHA, phase);
}

void Phases::noteDelivered(const LocalLoopBuildOutcome& outcome) {
  auto local = runs_.registry().get(outcome.localRun);
  if (local) remote::noteDelivered(Context().within(10s), local->record(), outcome.headSHA);
}

// The agent may have been done when the stop came. Its result isn't delivered then, and the phase goes on from there.
void Phases::notePaused(const CodeAgentLocalLoopRun& phase) {
  const auto context = Context().within(10s);
  auto local = runs_.registry().last([&](auto& record) { return isOf(record, phase); });
  auto held = local ? local->lifecycle.take(context) : fail("there is none");
  if (!held) return;
  const auto record = local->record();
  auto commit = resultOf(context, record).value_or("");
  bool isUndelivered =
      record.state == agents::RunState::done && !commit.empty() && !isDelivered(context, record, commit);
  if (record.state != agents::RunState::stopped && !isUndelivered) return;
  local->update([](agents::RunRecord& record) {
    record.state = agents::RunState::stopped;
    record.build.isPaused = true;
  });
  orLog("[local-loop] paused run", agents::persistRunManifest(*bridge_.config(), local->record()));
}

CodeAgentLocalLoopEventRequest Phases::inspect(const Context& context, const CodeAgentLocalLoopInspection& asked) {
  CodeAgentLocalLoopEventRequest answer{.inspectionCheckpointID = asked.checkpointID,
                                        .inspectionToken = asked.requestToken};
  auto stopped = runs_.registry().last([&](const agents::RunRecord& record) {
    const auto& phase = record.build.phase;
    return record.account == asked.account && phase.tenantID == asked.tenantID && phase.runID == asked.runID &&
           record.state == agents::RunState::stopped;
  });
  if (stopped) runs_.collectLeftWork(context, *stopped);
  auto found =
      agents::inspectAutomationWorkspace(*bridge_.config(), context, stopped ? stopped->record() : agents::RunRecord());
  if (found) {
    answer.inspectionProgressJSON = found->progress;
    answer.inspectionFingerprint = found->fingerprint;
  } else {
    answer.inspectionError =
        "The retained workspace could not be inspected. Reconnect the original device and verify the workspace still "
        "exists.";
  }
  return answer;
}

}  // namespace pelora::remote
