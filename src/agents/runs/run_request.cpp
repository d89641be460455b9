#include "agents/runs/run_request.h"

#include "agents/access/agent_facts.h"
#include "agents/access/ruleset.h"
#include "agents/adapters/coding_agent.h"
#include "agents/repositories/branch_names.h"
#include "agents/repositories/git_command.h"
#include "agents/turns/chosen_model.h"
#include "agents/worktrees/thread_workspaces.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

void trim(std::string& text) { text = text::trim(text); }

std::optional<Transport> transportOf(const RunRequest& request) {
  return withName<Transport>(text::lower(text::trim(request.transport)));
}

// Clients expect the first of several errors in this order.
Result<> check(const RunRequest& request) {
  constexpr std::size_t mostImages = 10;
  const auto& cli = request.access.cli;
  if (request.task.empty()) return fail("task is required");
  if (request.workspace.empty()) return fail("workspace is required");
  TRY(checkAgent(cli));
  if (!withName<ThreadPlace>(request.location)) {
    return fail("unsupported location: {} (expected checkout or worktree)", request.location);
  }
  const auto transport = transportOf(request);
  if (!request.images.empty()) {
    if (cli != "codex" && cli != "claude") {
      return fail("direct image input is supported for Codex and Claude Code runs only");
    }
    if (transport == Transport::container) return fail("direct image input is not available in the local sandbox");
    if (request.images.size() > mostImages) return fail("too many images: maximum {}", mostImages);
  }
  TRY(validateWorkspace(request.workspace));
  if (!transport) return fail("unsupported transport: {}", request.transport);
  return {};
}

// Also true after the user has renamed the project's folder.
bool isOfProject(const RunRecord& earlier, const std::string& workspace) {
  return earlier.workspace == workspace || !dirExists(earlier.workspace);
}

// The branch of the thread's last turn; empty for a new thread, or none.
std::string threadBranch(const RunRegistry& runs, const RunRecord& turn) {
  if (!isThreadTurn(turn)) return {};
  for (auto earlier : runs.list()) {
    if (isOfProject(earlier, turn.workspace)) earlier.workspace = turn.workspace;
    if (isSameThread(earlier, turn)) return earlier.branch;
  }
  return {};
}

Result<> chooseBranch(const RunRegistry& runs, RunRecord& run, std::uint64_t number) {
  auto& branch = run.branch;
  if (branch.empty()) branch = threadBranch(runs, run);
  if (branch.empty()) branch = deriveBranchName(run.task, number);
  if (isProtectedBranch(branch)) return fail("refusing to operate directly on a protected branch: {}", branch);
  for (const auto& name : {branch, run.baseBranch}) {
    if (!name.empty() && !isRevisionName(name)) return fail("not the name of a branch: {}", name);
  }
  // Git would make "refs/heads/refs/heads/main" of it.
  if (branch.starts_with("refs/")) return fail("not the name of a branch: {}", branch);
  return {};
}

// Later turns of a thread are compared with the base of its first one: by then, the checkout is on the thread's own
// branch.
void takeBaseOfThread(const RunRegistry& runs, RunRecord& run) {
  if (!isThreadTurn(run)) return;
  for (const auto& earlier : runs.list()) {
    bool sameThread = earlier.account == run.account && earlier.conversationID == run.conversationID &&
                      earlier.branch == run.branch && isOfProject(earlier, run.workspace);
    bool sameBase = run.baseBranch.empty() || run.baseBranch == earlier.baseBranch;
    if (!sameThread || !sameBase || earlier.baseBranch.empty()) continue;
    run.baseBranch = earlier.baseBranch;
    run.startCommit = earlier.startCommit;
    return;
  }
}

// If an earlier run has left the checkout on its own branch, which is yet to be reviewed, the new one starts from that
// run's base.
void takeBaseOfLeftBranch(const Context& context, const RunRegistry& runs, RunRecord& run) {
  if (!run.baseBranch.empty()) return;
  auto current = gitCurrentBranch(context, run.workspace).value_or("");
  for (const auto& earlier : runs.list()) {
    bool hasLeftIt = earlier.branch == current && worksInCheckout(earlier) && !earlier.baseBranch.empty() &&
                     sameWorkspacePath(earlier.workspace, run.workspace);
    if (hasLeftIt) return void(run.baseBranch = earlier.baseBranch);
  }
}

// Git allows a branch in one worktree only. A run at the branch of an earlier one goes on in that one's worktree.
Result<> takeWorktreeOfBranch(const Config& config, const Context& context, const RunRegistry& runs, RunRecord& run) {
  const auto worktree = isThreadTurn(run) || run.isAsk() ? fs::path() : folderOfBranch(config, context, run);
  if (worktree.empty()) return {};
  const auto last = runs.last([&](const RunRecord& earlier) {
    return earlier.worktreeDir == worktree && earlier.account == run.account && !isThreadTurn(earlier);
  });
  if (!last) return {};
  const auto earlier = last->record();
  TRY(checkContainer(earlier));
  run.worktreeDir = earlier.worktreeDir;
  if (run.baseBranch.empty()) run.baseBranch = earlier.baseBranch;
  return {};
}

// For runs in containers, which get no personal sign-in.
Result<> checkContainers(const Config& config, const RunRegistry& runs, const ModelAccess& access) {
  if (!text::isBlank(access.subscriptionSealedCredential)) {
    return fail("personal credentials are unavailable in the local sandbox");
  }
  TRY(checkModel(access));
  auto most = mostRunsInContainers(config);
  if (activeSandboxRuns(runs) < most) return {};
  return fail(tooManyRuns,
              "the sandbox is already running {} task(s); wait for one to finish or raise the limit in settings", most);
}

}  // namespace

long activeSandboxRuns(const RunRegistry& runs) {
  return runs.count([](const RunRecord& run) { return run.running() && run.isInContainer(); });
}

long mostRunsInContainers(const Config& config) {
  return config.sandboxMaxConcurrent > 0 ? config.sandboxMaxConcurrent : 2;
}

Result<> checkModel(const ModelAccess& access) {
  bool choosesItself =
      !factsOf(access.cli).isEngine || normalizeEngineProvider(access.engineProvider) == "subscription";
  if (choosesItself || !text::isBlank(access.openRouterModel)) return {};
  return fail("select a model for the opencode engine");
}

Result<> checkProgram(Launcher& launcher, const Context& context, const ModelAccess& access) {
  launcher.awaitLoginShell(context);  // it may know where that is
  if (launcher.hasProgram(context, access.cli)) return checkModel(access);
  if (!factsOf(access.cli).isEngine) return fail("{}", cliNotFoundMessage(access.cli));
  return fail("{} is not installed (update the desktop app to get the bundled engine)", access.cli);
}

// After a restart only the record is left. OpenCode without a stored key works with a local model, or with its own
// sign-in, for which both names of the model are the same.
ModelAccess accessOf(const AgentRun& agentRun) {
  if (auto inputs = agentRun.inputs(); !inputs->access.cli.empty()) return inputs->access;
  const auto run = agentRun.record();
  ModelAccess access{.cli = run.cli, .model = run.cliModel, .openRouterModel = run.model};
  if (factsOf(run.cli).isEngine && !run.backendCredentialNeeded) {
    access.engineProvider = run.model == run.cliModel ? "subscription" : "local";
  }
  return access;
}

bool RunRequest::isAsk() const { return text::lower(text::trim(mode)) == "ask"; }

Result<std::shared_ptr<AgentRun>> newRun(Launcher& launcher, const Context& context, RunRegistry& runs,
                                         RunRequest request) {
  auto& bridge = launcher.bridge();
  auto account = accountOf(*bridge.config());  // somebody else may sign in while programs are looked for
  auto& access = request.access;
  TRY(applyExecution(access));
  access.cli = normalizeCLI(access.cli);
  for (auto* name : {&request.task, &request.workspace, &request.location, &request.branch, &request.baseBranch,
                     &request.runtimeSessionID, &request.runtimeSegmentID}) {
    trim(*name);
  }
  TRY(check(request));
  const auto transport = *transportOf(request);
  TRY(transport == Transport::none ? checkProgram(launcher, context, access)
                                   : checkContainers(*bridge.config(), runs, access));
  auto number = runs.nextNumber();
  RunRecord record{.id = fmt::format("run-{}", number),
                   .workspace = std::move(request.workspace),
                   .task = std::move(request.task),
                   .cli = access.cli,
                   .baseBranch = std::move(request.baseBranch),
                   .branch = std::move(request.branch),
                   .startedAt = Time::now(),
                   .mode = request.isAsk() ? RunMode::ask : RunMode::unset,
                   .location = *withName<ThreadPlace>(request.location),
                   .transport = transport,
                   .conversationID = request.conversationID,
                   .runtimeSessionID = std::move(request.runtimeSessionID),
                   .runtimeSegmentID = std::move(request.runtimeSegmentID),
                   .posture = normalizePosture(request.posture),
                   .cliModel = text::trimmed(access.model),
                   .subscriptionNeeded = !text::isBlank(access.subscriptionSealedCredential),
                   .account = std::move(account)};
  TRY(chooseBranch(runs, record, number));

  auto engine = TRY(chosenModel(bridge, access));
  RunCredentials credentials{.subscription = TRY(prepareSubscriptionEnvironment(bridge, access)),
                             .service = std::move(engine.service)};
  if (record.isAsk() && (!factsOf(access.cli).canOnlyRead || record.isInContainer())) {
    return fail(
        "this backend cannot run read-only; choose a different padlock setting, or use Claude or Codex on the host");
  }
  record.model = std::move(engine.model);
  record.backendCredentialNeeded = !credentials.service.apiKey.empty();
  takeBaseOfThread(runs, record);
  TRY(takeWorktreeOfBranch(*bridge.config(), context, runs, record));
  takeBaseOfLeftBranch(context, runs, record);
  access.engineProvider = engine.provider;
  access.reasoningEffort = normalizeReasoningEffort(access.reasoningEffort);
  access.serviceTier = normalizeServiceTier(access.cli, access.serviceTier);
  auto run = std::make_shared<AgentRun>(std::move(record),
                                        RunInputs{.access = std::move(access), .images = std::move(request.images)});
  run->installCredentialState(std::move(credentials));
  return run;
}

}  // namespace pelora::agents
