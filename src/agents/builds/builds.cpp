#include "agents/builds/builds.h"

#include <algorithm>

#include "agents/access/agent_facts.h"
#include "agents/adapters/coding_agent.h"
#include "agents/builds/build_worker.h"
#include "agents/builds/result_callback.h"
#include "agents/cli/cli_errors.h"
#include "agents/repositories/branch_lists.h"
#include "agents/repositories/branch_names.h"
#include "agents/repositories/clones.h"
#include "agents/repositories/prepared_workspaces.h"
#include "agents/repositories/repository_slug.h"
#include "agents/repositories/revisions.h"
#include "agents/runs/retained_workspace.h"
#include "agents/runs/run_manifests.h"
#include "agents/runs/run_request.h"
#include "agents/turns/chosen_model.h"
#include "base/json_object.h"
#include "base/tasks.h"
#include "base/text.h"
#include "http/replies.h"
#include "http/routes.h"
#include "runtime/plain_completion.h"

namespace pelora::agents {

namespace {

constexpr std::size_t longestContext = 0x20000;
constexpr std::int64_t longestBuild = 24 * 60 * 60, usualBuild = 30 * 60;  // in seconds

void writeBegun(http::ResponseWriter& reply, const RunRecord& run) {
  http::writeJSON(reply, 200,
                  json::object("id", run.id, "branch", run.branch, "cli", run.cli, "state", run.state, "conversationId",
                               run.conversationID));
}

void trim(std::string& text) { text = text::trimmed(text); }

int statusOf(const Error& error) {
  if (error.is(errors::notFound)) return 404;
  if (error.is(conflict) || error.is(errors::exists)) return 409;
  if (error.is(notPrepared)) return 422;
  if (error.is(tooManyRuns)) return 429;
  if (error.is(errors::closed)) return 503;
  return error.is(cloneFailed) ? 502 : 400;
}

// What doesn't depend on this machine.
Result<> check(const BuildRequest& request) {
  if (request.spec.empty()) return fail("spec is required");
  if (request.criteria.empty()) return fail("at least one acceptance criterion is required");
  TRY(checkAgent(request.access.cli));
  // Git could take it for an option.
  if (!request.baseBranch.empty() && !isRevisionName(request.baseBranch)) {
    return fail("not the name of a branch: {}", request.baseBranch);
  }
  return checkModel(request.access);
}

// Whether the same attempt may be made again: it was cut off, as by a restart, or failed for a reason that may pass.
bool mayGoOn(const RunRecord& run) {
  if (run.state != RunState::stopped) return run.state == RunState::error && mayPass(withKindOfWords(Error(run.error)));
  auto report = json::decode<BuildReport>(run.build.report.text);
  return !report || report->stopReason == StopReason::none;
}

Result<> choosePlanner(Bridge& bridge, models::Models& models, BuildRequest& request) {
  auto& planner = request.planner.planner;
  request.plannerRequested = runtime::normalizePlanner(planner);
  planner = runtime::effectivePlanner(models, planner);
  const auto& access = request.plannerAccess = request.access;
  if (planner != "opencode") return {};
  if (normalizeEngineProvider(access.engineProvider) == "local") {
    planner = "local";
    return {};
  }
  if (text::isBlank(access.openRouterSealedKey)) {
    return fail("the opencode planner needs an OpenRouter model and key - add an OpenRouter key in AI settings");
  }
  TRY(unsealOpenRouter(bridge, access));  // roles reach their models by other ways, but a wrong key is told at once
  return {};
}

std::vector<runtime::EventEnvelope> openingOf(const std::string& spec, bool isNew) {
  std::vector<runtime::EventEnvelope> events;
  if (isNew) events.push_back(runEvent("message.completed", {.text = spec, .role = "user"}));
  events.push_back(runEvent("plan.updated", {.summary = spec}));
  return events;
}

RunInputs inputsOf(const BuildRequest& request, ModelAccess access, ModelAccess plannerAccess) {
  return {.access = std::move(access),
          .plannerAccess = std::move(plannerAccess),
          .needsInput = {text::trimmed(request.needsInputCallbackURL), text::trimmed(request.needsInputToken), ""},
          .terminalResult = {request.terminalResultCallbackURL, request.terminalResultToken, ""},
          .lifecycleProfile = {text::trimmed(request.lifecycleProfileURL), text::trimmed(request.lifecycleProfileToken),
                               request.lifecycleProfileTenantCode},
          .unattended = request.unattended};
}

// The run keeps what is to be built. Limits, skills and callbacks are those of the resume, and new criteria, too.
BuildRequest settingsFor(const RunRecord& run, std::optional<BuildRequest> runtime) {
  BuildRequest request = std::move(runtime).value_or(BuildRequest());
  request.caps.maxIterations = request.caps.maxIterations > 0 ? request.caps.maxIterations : 10;
  request.caps.maxWallClockSecs =
      request.caps.maxWallClockSecs > 0 ? std::min(request.caps.maxWallClockSecs, longestBuild) : usualBuild;
  request.planner = run.build.planner;
  request.plannerRequested.clear();
  return request;
}

}  // namespace

Room Builds::room() {
  Room room;
  room.answer("POST", "/code-agent/build", http::with(&Builds::handleBuild, *this));
  room.answer("POST", "/code-agent/resume", http::with(&Builds::handleResume, *this));
  auto interview = http::with(&Builds::handleInterview, *this);
  room.answer("POST", "/code-agent/interview", http::until(bridge_.shutdownRequested(), interview));
  return room;
}

void Builds::handleBuild(http::Request& request, http::ResponseWriter& reply) {
  auto body = http::readJSON<BuildRequest>(request);
  if (!body) return http::writeError(reply, 400, "bad JSON: " + body.error().text());
  auto run = start(bridge_.context(), std::move(*body), {}, request.context);
  if (!run) return http::writeError(reply, statusOf(run.error()), run.error().text());
  writeBegun(reply, (*run)->record());
}

void Builds::handleResume(http::Request& request, http::ResponseWriter& reply) {
  auto body = http::readJSON<ResumeRequest>(request);
  if (!body) return http::writeError(reply, 400, "bad JSON: " + body.error().text());
  auto run = resume(bridge_.context(), std::move(*body), {}, request.context);
  if (!run) return http::writeError(reply, statusOf(run.error()), run.error().text());
  writeBegun(reply, (*run)->record());
}

Result<std::shared_ptr<AgentRun>> Builds::start(const Context& life, BuildRequest request, BuildHooks hooks,
                                                const std::optional<Context>& asking) {
  auto run = TRY(makeRun(asking.value_or(life), request));
  bridge_.logf(
      "[code-agent] build dispatch {}: cli={} transport={} model={} sealedKey={} planner={} engineProvider={} "
      "repo={}",
      run->id, request.access.cli, text::quote(nameOf(run->record().transport)),
      text::quote(request.plannerAccess.openRouterModel), !text::isBlank(request.plannerAccess.openRouterSealedKey),
      request.planner.planner, request.access.engineProvider, gitRemoteHostPath(request.repoURL));
  auto opening = openingOf(request.spec, true);
  auto inputs = inputsOf(request, request.access, request.plannerAccess);
  return startWork(life, std::move(run), std::move(inputs), std::move(request), std::move(opening), std::move(hooks),
                   {});
}

Result<std::shared_ptr<AgentRun>> Builds::makeRun(const Context& context, BuildRequest& request) {
  request.asker = sessionOf(*bridge_.config());  // somebody else may sign in while repositories are fetched
  auto& access = request.access;
  TRY(applyExecution(access, request.planner));
  access.cli = normalizeCLI(access.cli);
  for (auto* text : {&request.workspace, &request.repoURL, &request.spec, &request.baseBranch, &request.testCmd,
                     &request.buildCmd, &access.model}) {
    trim(*text);
  }
  TRY(check(request));
  if (!request.repoURL.empty()) TRY(findRepository(context, request));
  if (request.workspace.empty()) return fail("workspace is required (supply Workspace or RepoURL)");
  TRY(choosePlanner(bridge_, models_, request));
  // Without an `execution` the key is for opencode, here as the planner: other agents work under their own sign-in.
  bool isPlanners = !access.execution && !factsOf(access.cli).isEngine;
  if (isPlanners) access.openRouterBaseURL = access.openRouterModel = access.openRouterSealedKey = "";
  request.caps.maxIterations = std::clamp<std::int64_t>(request.caps.maxIterations, 1, 10);
  request.caps.maxWallClockSecs = std::clamp<std::int64_t>(request.caps.maxWallClockSecs, 30, longestBuild);
  trim(request.planner.model);
  request.planner.reasoningEffort = normalizeReasoningEffort(request.planner.reasoningEffort);
  access.execution.reset();  // applied by now; a run refuses one with a planner

  auto run = TRY(newRun(launcher_, context, runs_.registry(),
                        {.access = access,
                         .workspace = request.workspace,
                         .task = request.spec,
                         .baseBranch = request.baseBranch,
                         .posture = request.posture,
                         .runtimeSessionID = request.runtimeSessionID,
                         .runtimeSegmentID = request.runtimeSegmentID,
                         .transport = request.transport,
                         .conversationID = request.conversationID}));
  access = run->inputs()->access;
  run->update([&](RunRecord& record) {
    record.task = text::firstLine(request.spec);
    record.mode = RunMode::build;
    if (!factsOf(record.cli).isEngine) record.model.clear();
    record.build = {.phase = request.phase,
                    .spec = request.spec,
                    .criteria = request.criteria,
                    .plannerCredentialNeeded = request.planner.planner == "opencode",
                    .buildCmd = request.buildCmd,
                    .testCmd = request.testCmd};
    record.account = request.asker.account;
  });
  return run;
}

// Where the repository of an address lies on this machine, and at which of its branches the build begins.
Result<> Builds::findRepository(const Context& context, BuildRequest& request) {
  if (!isCloneableGitURL(request.repoURL)) {
    return fail("enter a valid git URL (https://, ssh://, or git@host:owner/repo)");
  }
  if (auto prepared = findPreparedWorkspace(context, request.repoURL); !prepared.empty()) {
    auto base = resolvePreparedWorkspaceBase(context, prepared, request.expectedBaseSHA);
    if (!base) {
      return fail(notPrepared, "could not use the prepared workspace's synced base branch: {}", base.error().text());
    }
    request.workspace = prepared;
    request.baseBranch = std::move(*base);
    return {};
  }
  if (!codeAgentWorkspacesRoot().empty()) {
    return fail(notPrepared,
                "workspace missing: this repository has not been prepared on the agent. Check the project's GitHub "
                "connector and repo sync, then retry.");
  }
  auto& base = request.baseBranch;
  auto clone =
      repositories_.cloneOrUpdateRepo(context, request.repoURL, base.empty() ? std::string(defaultBranch) : base);
  auto failure = clone ? "" : sanitizeCodeAgentGitDiagnostic(clone.error().text());
  bool isInTheWay = !clone && clone.error().is(inTheWay);
  if (isInTheWay) clone = repositories_.cloneOrUpdateRepo(context, request.repoURL, "");
  if (!clone) return fail(cloneFailed, "{}", failure);
  request.workspace = *clone;
  if (base.empty()) base = TRY(listRemoteBranches(context, *clone)).defaultBranch;
  if (!isInTheWay) return {};
  // The build works beside that, from where the remote stands.
  base = "origin/" + base;
  if (TRY(commitOf(context, *clone, "refs/remotes/" + base)).empty()) return fail(cloneFailed, "{}", failure);
  return {};
}

Result<std::shared_ptr<AgentRun>> Builds::startWork(const Context& life, std::shared_ptr<AgentRun> run,
                                                    RunInputs inputs, BuildRequest request,
                                                    std::vector<runtime::EventEnvelope> opening, BuildHooks hooks,
                                                    const RunRecord& before) {
  inputs.onFinished = [this, onFinished = std::move(hooks.onFinished), before, callback = inputs.terminalResult](
                          const RunRecord& finished, auto& saved) mutable {
    try {
      // Whoever gets the result may ask for the run again, after a restart too. A build that never began has none.
      bool hasBegun = !finished.build.report.text.empty();
      if (saved && hasBegun) postTerminalResult(bridge_, runs_.registry().get(finished.id), callback);
      if (!hasBegun) restoreResult(before);
    } catch (...) {
      reportException("the result of " + finished.id);  // others wait for it, too
    }
    if (auto tell = std::exchange(onFinished, {})) tell(finished);  // the run keeps its inputs, but needn't keep that
  };
  run->setInputs(std::move(inputs));
  auto limit = std::chrono::seconds(request.caps.maxWallClockSecs);
  auto work = [this, run, request = std::move(request), onIteration = std::move(hooks.onIteration)](
                  const Context& context, const std::shared_ptr<Generation>& generation) {
    return workOnBuild({bridge_, roles_, runs_.drivers(), context, run, request, generation, pause_, onIteration});
  };
  TRY(runs_.start(life.within(limit), run, std::move(opening), std::move(work)));
  return run;
}

// A resume that never began leaves the result of the build before.
void Builds::restoreResult(const RunRecord& before) {
  auto run = runs_.registry().get(before.id);
  if (!run || before.build.report.text.empty()) return;
  run->update([&](RunRecord& record) {
    record.build.report = before.build.report;
    record.diffStat = before.diffStat;
    record.files = before.files;
  });
  (void)persistRunManifest(*bridge_.config(), run->record());
}

Result<std::shared_ptr<AgentRun>> Builds::resume(const Context& life, ResumeRequest request, BuildHooks hooks,
                                                 const std::optional<Context>& whoAsks) {
  const auto asking = whoAsks.value_or(life);
  auto asker = sessionOf(*bridge_.config());
  auto run = runs_.registry().get(asker.account, text::trimmed(request.runID));
  if (!run) return fail(errors::notFound, "run not found");
  (void)run->awaitStop(asking);  // where it is being stopped
  runs_.collectLeftWork(asking, *run);
  auto held = TRY(run->lifecycle.take(asking));
  const auto attempt = request.continuationAttemptID;
  const bool isKnown = attempt != 0 && run->record().build.continuationAttemptID == attempt;
  if (isKnown && !mayGoOn(run->record())) return joined(run, hooks);
  TRY(checkResume(asking, run->record(), request));
  auto credentials = TRY(renewCredentials(asking, *run));

  const auto before = run->record();
  auto settings = settingsFor(before, std::move(request.runtime));
  settings.planner.planner = runtime::effectivePlanner(models_, before.build.planner.planner);
  settings.asker = std::move(asker);
  auto spec = before.build.spec;
  if (!isKnown && !text::isBlank(request.continuationContext)) spec += "\n\n" + request.continuationContext;
  run->update([&](RunRecord& record) {
    record.build.spec = spec;
    if (!settings.criteria.empty()) record.build.criteria = settings.criteria;
    record.build.continuationAttemptID = attempt;
    // They belong to the build before. Were the bridge killed, the next one would take them for the result of this one.
    record.finishedAt = {};
    record.build.report = {};
    record.diffStat.clear();
    record.files.clear();
  });
  auto takeBack = [&](const Error& error) {
    run->update([&](RunRecord& record) { record = before; });
    (void)persistRunManifest(*bridge_.config(), before);
    return fail(error);
  };
  auto underway = run->record();
  underway.state = RunState::running;
  underway.error.clear();
  auto saved = persistRunManifest(*bridge_.config(), underway);
  // After a restart, nobody would know that this attempt was carried out.
  if (!saved && attempt != 0) return takeBack(saved.error().in("the run can't be saved"));
  const auto ordered = run->inputs();
  auto inputs = inputsOf(settings, accessOf(*run), ordered->plannerAccess);
  auto installed = run->installCredentialState(std::move(credentials));
  auto started =
      startWork(life, run, std::move(inputs), std::move(settings), openingOf(spec, false), std::move(hooks), before);
  if (started) return started;
  run->releaseCredentialState(installed);
  return takeBack(started.error());
}

// For an attempt that was made already: tells its end as well.
Result<std::shared_ptr<AgentRun>> Builds::joined(const std::shared_ptr<AgentRun>& run, const BuildHooks& hooks) {
  if (!hooks.onFinished) return run;
  TRY(bridge_.tasks().start("end of " + run->id, [run, hooks](auto&) {
    (void)run->awaitEnd(Context());
    auto finished = run->record();
    auto held = run->lifecycle.take(Context());  // until that is stored, too
    hooks.onFinished(finished);
  }));
  return run;
}

Result<> Builds::checkResume(const Context& context, const RunRecord& run, const ResumeRequest& request) {
  if (run.running()) return fail(conflict, "run is already in progress");
  if (auto gone = checkContainer(run); !gone) return fail(conflict, "{}", gone.error().text());
  if (request.automationReview && run.state != RunState::done) {
    return fail(conflict, "The previous build must finish before review starts");
  }
  bool hasBegun = request.continuationAttemptID == run.build.continuationAttemptID;  // and changed the workspace itself
  if (request.continuationAttemptID != 0 && !hasBegun) {
    auto workspace = inspectAutomationWorkspace(*bridge_.config(), context, run);
    if (!workspace || workspace->fingerprint != request.expectedWorkspaceFingerprint) {
      return fail(conflict,
                  "The retained workspace changed since inspection. Review its current state before continuing.");
    }
  }
  if (!run.isBuild()) return fail("only autonomous builds can be resumed");
  std::error_code ignored;
  if (run.worktreeDir.empty() || !fs::is_directory(run.worktreeDir, ignored)) {
    return fail("the run's worktree is no longer available; start a new build");
  }
  if (request.continuationContext.size() > longestContext) return fail("continuation context is too large");
  bool isLimited =
      request.runtime && request.runtime->caps.maxIterations > 0 && request.runtime->caps.maxWallClockSecs > 0;
  if (request.continuationAttemptID != 0 && !isLimited) {
    return fail("approved continuation runtime limits are required");
  }
  return {};
}

// Checks that the agent's program is still there, if it isn't in a container, and the sealed keys, which this machine
// forgets at a restart.
Result<RunCredentials> Builds::renewCredentials(const Context& context, AgentRun& run) {
  const auto record = run.record();
  const auto access = accessOf(run), planner = run.inputs()->plannerAccess;
  if (!record.isInContainer()) TRY(checkProgram(launcher_, context, access));
  bool hasGone = (record.backendCredentialNeeded && text::isBlank(access.openRouterSealedKey)) ||
                 (record.build.plannerCredentialNeeded && text::isBlank(planner.openRouterSealedKey)) ||
                 (record.subscriptionNeeded && text::isBlank(access.subscriptionSealedCredential));
  if (hasGone) return fail("the personal subscription authorization is no longer available; start a new build");
  auto engine = TRY(chosenModel(bridge_, access));
  return RunCredentials{.subscription = TRY(prepareSubscriptionEnvironment(bridge_, access)),
                        .service = std::move(engine.service)};
}

}  // namespace pelora::agents
