#include "remote/host/project_runs.h"

#include "agents/repositories/project_clones.h"
#include "agents/repositories/repositories.h"
#include "agents/runs/discard.h"
#include "agents/runs/run_request.h"
#include "base/paths.h"
#include "models/model_folders.h"

namespace pelora::remote {

namespace {

constexpr std::size_t longestPrompt = 12'000;

bool isRemote(const agents::RunRecord& run) { return run.remoteSessionID != 0; }

}  // namespace

struct ProjectRuns::Backend {
  agents::ModelAccess access;
  std::string baseURL = {};  // of a server that the user runs
};

Result<PreparedWork> ProjectRuns::startRemoteProjectCodeAgent(const Context& context, const CommandReference& command,
                                                              const ProjectCodeAgentRunPayload& payload) {
  auto prompt = text::trimmed(payload.prompt);
  if (payload.projectID == 0 || prompt.empty() || prompt.size() > longestPrompt) {
    return fail("remote project run request is not valid");
  }
  TRY(checkCapacity());  // before a clone is made for nothing
  auto backend = TRY(backendOf(payload));
  auto workspace = TRY(remoteProjectWorkspace(context, command.account, payload.projectID));
  agents::RunRequest request{.access = std::move(backend.access), .workspace = workspace, .task = std::move(prompt)};
  auto run = TRY(agents::newRun(launcher_, context, runs_.registry(), std::move(request)));
  if (!backend.baseURL.empty()) {
    auto credentials = *run->credentials();
    credentials.service.baseURL = backend.baseURL + "/v1";
    run->installCredentialState(std::move(credentials));
  }
  return prepared(command, std::move(run), "Project Code Agent run started");
}

Result<PreparedWork> ProjectRuns::continueRemoteProjectCodeAgent(const Context& context,
                                                                 const CommandReference& command,
                                                                 std::string_view message) {
  auto task = text::trimmed(message);
  if (task.empty() || task.size() > longestPrompt) return fail("remote project continuation is not valid");
  auto last = remoteProjectCodeAgentRun(command);
  if (last) awaitEndTold(context, *last);
  auto before = last ? last->record() : agents::RunRecord();
  if (last && before.running()) {
    // The refusal says neither this nor that the run goes on. Without a line end, it is told some seconds later.
    auto tell = last->inputs()->onOutput;
    if (tell) tell("\nThe agent is still at work. Send your message again when it has finished. ");
    return fail("the current Project Code Agent turn is still running");
  }
  if (before.worktreeDir.empty()) return fail("remote project continuation has no recoverable worktree");
  std::error_code ignored;
  if (!fs::is_directory(before.worktreeDir, ignored)) {
    return fail("remote project continuation worktree is not available");
  }
  // One that was stopped before it said anything may not have heard its task.
  if (before.answer.empty()) task = fmt::format("{}\n\n{}", before.task, task);
  agents::RunRecord next{.id = fmt::format("run-{}", runs_.registry().nextNumber()),
                         .workspace = before.workspace,
                         .task = std::move(task),
                         .cli = before.cli,
                         .baseBranch = before.baseBranch,
                         .branch = before.branch,
                         .startedAt = Time::now(),
                         .worktreeDir = before.worktreeDir,
                         .posture = before.posture,
                         .model = before.model,
                         .cliModel = before.cliModel,
                         .startCommit = before.startCommit};
  agents::RunInputs inputs{.access = agents::accessOf(*last), .earlier = conversationIn(before.worktreeDir)};
  auto run = std::make_shared<agents::AgentRun>(std::move(next), std::move(inputs));
  auto service = last->credentials()->service;
  if (service.baseURL.empty()) service.baseURL = serverOf(*last);
  run->installCredentialState({.service = std::move(service)});
  return prepared(command, std::move(run), "Project Code Agent continuation started");
}

// What the user has asked for in that worktree, and the last answer.
std::string ProjectRuns::conversationIn(const std::string& worktree) const {
  std::string asked, answer;
  for (const auto& run : runs_.registry().list()) {
    if (run.worktreeDir != worktree) continue;
    if (answer.empty()) answer = text::trim(run.answer);
    asked = fmt::format("User: {}\n\n{}", run.task, asked);
  }
  return fmt::format("Conversation so far:\n\n{}Assistant: {}\n\nUser: ", asked, answer);
}

Result<ProjectRuns::Backend> ProjectRuns::backendOf(const ProjectCodeAgentRunPayload& payload) const {
  auto harness = text::trimmed(payload.harness), model = text::trimmed(payload.model);
  if (harness == "cli:codex" || harness == "cli:claude") return Backend{{.cli = harness.substr(4), .model = model}};
  if (harness == "harness:opencode") return Backend{{.cli = "opencode", .engineProvider = "subscription"}};
  if (harness == "harness:local-llama") {
    TRY(models::findInstalledModel(*host_.bridge().config(), model));
    return Backend{{.cli = "opencode", .openRouterModel = model, .engineProvider = "local"}};
  }
  if (harness != "harness:ollama" && harness != "harness:openai-compatible") {
    return fail("remote project run backend is not allowed");
  }
  auto adapter = TRY(capabilities_.remoteLocalAdapter(model, harness));
  return Backend{{.cli = "opencode", .openRouterModel = adapter.model, .engineProvider = "local"}, adapter.baseURL};
}

// Of the user's own, on which a run of an earlier process has worked. Its record has the name of the model only.
std::string ProjectRuns::serverOf(const agents::AgentRun& run) const {
  bool isOfThisProcess = !run.inputs()->access.cli.empty();
  auto access = agents::accessOf(run);
  if (isOfThisProcess || access.engineProvider != "local") return {};
  for (const auto& adapter : remoteLocalAdapters(*host_.bridge().config())) {
    if (adapter.model == access.openRouterModel) return adapter.baseURL + "/v1";
  }
  return {};
}

Result<fs::path> ProjectRuns::remoteProjectWorkspace(const Context& context, const Account& account,
                                                     std::uint64_t projectID) {
  auto& bridge = host_.bridge();
  const auto limit = context.within(10min);
  auto isSignedIn = [&] { return signedIn(bridge, account).has_value(); };
  // Another account has other projects under the same numbers.
  auto access =
      isSignedIn() ? agents::fetchRepoToken(limit, bridge, projectID, 0) : fail("somebody else has signed in");
  if (access && !isSignedIn()) access = fail("somebody else has signed in");
  if (access && !agents::isCloneableGitURL(access->url)) access = fail("it has no address that can be cloned");
  if (!access) return fail("could not resolve the configured project repository: {}", access.error().text());
  auto isBusy = [this](const fs::path& folder) { return runs_.registry().isCheckoutBusy(folder); };
  auto root = bridge.config()->dataFolder() / "remote-project-repos";
  auto clone = agents::cloneOrUpdate(limit, isBusy, root, *access, "");
  if (!clone) return fail("could not prepare the configured project repository: {}", clone.error().text());
  return clone;
}

// Others find the run from here on, and it counts.
Result<PreparedWork> ProjectRuns::prepared(const CommandReference& command, RunPointer run, std::string summary) {
  run->update([&](agents::RunRecord& record) {
    record.mode = agents::RunMode::edit;
    record.remoteSessionID = command.sessionID;
    record.account = command.account;
  });
  auto reporter = std::make_shared<RunReporter>(host_, command);
  auto inputs = *run->inputs();
  inputs.unattended = true;
  inputs.onOutput = [reporter](std::string_view text) { reporter->output(text); };
  inputs.onFinished = [reporter](auto&, auto&) { reporter->finish(); };
  run->setInputs(std::move(inputs));
  {
    std::lock_guard lock(mutex_);  // two sessions may begin at once
    TRY(checkCapacity());
    runs_.registry().put(run);
  }
  auto record = run->record();
  return PreparedWork{
      .accepted = {.bridgeRunID = run->id, .branch = record.branch, .state = "running", .summary = std::move(summary)},
      .begin = [=, this] { begin(command, run, reporter); },
      .takeBack =
          [=, this] {
            run->stop();
            runs_.registry().remove(run->id);
          }};
}

void ProjectRuns::begin(const CommandReference& command, const RunPointer& run,
                        const std::shared_ptr<RunReporter>& reporter) {
  auto& bridge = host_.bridge();
  if (!bridge.config()->remoteAccessEnabled) run->stop();  // any more: it ends before its agent begins
  auto minutes = std::chrono::minutes(bridge.config()->remoteRunMaxMinutesOrDefault());
  auto started = runs_.start(bridge.context().within(minutes), run);
  if (!started) {  // it is in no list any more, and so is told as one that has failed
    bridge.logf("[remote] {}: {}", run->id, started.error().text());
    reporter->finish();
  }
  report(command, reporter);
}

// Unless it goes on. Whoever follows the session takes what is told last for its state.
void ProjectRuns::awaitEndTold(const Context& context, const agents::AgentRun& run) {
  (void)run.awaitStop(context);
  const auto record = run.record();
  if (record.running()) return;
  auto accepted = accepted_.unreported(context, record.account);
  for (const auto& one : accepted.value_or(std::vector<AcceptedCommand>())) {
    if (one.runID == run.id) (void)reportMissingEnd(one.command).await(context.within(1min));
  }
}

Event ProjectRuns::reportMissingEnd(const CommandReference& command) {
  auto reporter = std::make_shared<RunReporter>(host_, command);
  reporter->finish();
  return report(command, reporter);
}

// In a task of its own: the service may be away for long.
Event ProjectRuns::report(const CommandReference& command, const std::shared_ptr<RunReporter>& reporter) {
  Event done;
  {
    std::lock_guard lock(mutex_);
    auto [place, isNew] = reported_.try_emplace(command.digest, done);
    if (!isNew) return place->second;
  }
  auto work = [=, this](const Context& context) {
    auto untold = reporter->work(context);
    auto accepted = accepted_.unreported(Context(), command.account);
    for (auto& one : accepted.value_or(std::vector<AcceptedCommand>())) {
      if (one.command.digest != command.digest) continue;
      one.untold.insert(one.untold.end(), untold.begin(), untold.end());
      if (!untold.empty()) orLog("an agent's last words", accepted_.accept(one));  // for the next process
      reportEndOf(context, one);
    }
    {
      std::lock_guard lock(mutex_);
      reported_.erase(command.digest);
    }
    done.set();
  };
  orLog("remote run's reports", host_.bridge().tasks().start("remote run", work));
  return done;
}

void ProjectRuns::reportEndOf(const Context& context, const AcceptedCommand& accepted) {
  auto run = runs_.registry().get(accepted.runID);
  if (run) runs_.collectLeftWork(context, *run);  // its work counts, also when the bridge was killed under it
  auto record = run ? std::optional(run->record()) : std::nullopt;
  bool isCutOff = host_.bridge().context().ended();  // the next process tells that
  if (isCutOff || (record && record->running())) return;
  auto result = resultOf(record ? &*record : nullptr, accepted.runID, since_);
  if (tellRunEnd(context, host_, accepted, result)) accepted_.forget(accepted.command);
}

bool ProjectRuns::stopRemoteProjectCodeAgent(const Context& context, const CommandReference& command) {
  auto run = remoteProjectCodeAgentRun(command);
  if (!run) return false;
  if (run->is(&agents::RunRecord::running)) return runs_.stopCodeAgentRun(context, *run);
  // The answer to a late stop says "cancelled". So the next heartbeat tells again how the run has ended.
  bool isDiscarded = !isThere(run->record().worktreeDir);
  if (!isDiscarded) orLog(run->id, accepted_.accept({command, "project", run->id, newRemoteHostRelayID()}));
  return false;
}

CommandResult ProjectRuns::discard(const Context& context, const CommandReference& command) {
  auto run = remoteProjectCodeAgentRun(command);
  if (run) awaitEndTold(context, *run);
  if (!run || run->record().worktreeDir.empty()) {
    return {.state = "cancelled", .summary = "The isolated worktree was already unavailable."};
  }
  if (agents::discardCodeAgentWorktree(host_.bridge(), context, runs_.registry(), *run)) {
    return {.state = "cancelled", .summary = "The isolated worktree was discarded."};
  }
  return {.state = "failed_recoverable", .summary = "Stop the Project Code Agent run before discarding its worktree."};
}

// Those that have ended aren't waited for: somebody may be pushing the work of one.
void ProjectRuns::stopAllRemoteProjectCodeAgentRuns(const Context& context, const Account* account) {
  auto isMeant = [&](const agents::RunRecord& run) {
    return isRemote(run) && run.running() && (!account || run.account == *account);
  };
  for (const auto& run : runs_.registry().all()) {
    if (run->is(isMeant)) runs_.stopCodeAgentRun(context, *run);
  }
}

// The newest of the session.
ProjectRuns::RunPointer ProjectRuns::remoteProjectCodeAgentRun(const CommandReference& command) const {
  return runs_.registry().last([&](const agents::RunRecord& run) {
    return isRemote(run) && run.remoteSessionID == command.sessionID && run.account == command.account;
  });
}

long ProjectRuns::activeRemoteProjectCodeAgentRuns() const {
  const auto runs = runs_.registry().all();
  return std::ranges::count_if(runs, [](const auto& run) {
    return run->is([](auto& record) { return isRemote(record) && record.running(); }) && !run->isStopping();
  });
}

Result<> ProjectRuns::checkCapacity() const {
  if (activeRemoteProjectCodeAgentRuns() < host_.bridge().config()->remoteMaxConcurrentRunsOrDefault()) return {};
  return fail("paired desktop remote run capacity is reached");
}

}  // namespace pelora::remote
