#include "agents/builds/build_worker.h"

#include <fmt/chrono.h>
#include <re2/re2.h>

#include <map>
#include <set>

#include "agents/cli/cli_errors.h"
#include "agents/repositories/git_command.h"
#include "agents/repositories/repository_slug.h"
#include "agents/repositories/revisions.h"
#include "agents/runs/run_changes.h"
#include "agents/runs/run_manifests.h"
#include "agents/runs/run_patch.h"
#include "agents/runs/run_preparation.h"
#include "agents/worktrees/dependencies.h"
#include "agents/worktrees/project_commands.h"
#include "agents/worktrees/worktrees.h"
#include "base/json_object.h"
#include "base/keyed_locks.h"
#include "base/text.h"
#include "http/replies.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

std::string plannerDiversionReason(std::string_view requested, std::string_view effective) {
  if (requested == "local" && effective == "cloud") {
    return "no local model is installed, so planning fell back to the hosted model";
  }
  if (requested == "opencode" && effective == "local") {
    return "the OpenCode planner targets the on-device model, so planning runs locally";
  }
  return "the requested planner was unavailable, so planning used the resolved alternative";
}

// Programs print them when they fail, and the run's error goes to its manifest and to the service.
Error withoutSecrets(const Error& error) { return Error(runtime::withoutSecrets(error.text()), error.kind()); }

// Cut only once it has no secrets: what tells one, such as the first line of a key, may stand far above it.
std::string printed(const ShellOutcome& outcome) { return runtime::withoutSecrets(summaryOf(outcome)); }

// In the words of servers, test runners and containers. An "email address already in use" isn't meant.
bool tellsOfTakenPort(const std::string& output) {
  static const RE2 taken(
      R"((?i)(?:\bport|://\S+:\d+|(?:^|[^a-z ] ?)address)(?:\S* ){1,3}already (?:in use|used|allocated))");
  return RE2::PartialMatch(output, taken);
}

// On the user's clock, so long from now: "02:14".
std::string timeOfDay(Duration fromNow) {
  ::tzset();  // the zone may be another one by now
  return fmt::format("{:%H:%M}", fmt::localtime((Time::now() + fromNow).seconds()));
}

class BuildWorker : AutoBuildDeps {
 public:
  explicit BuildWorker(const BuildTask& task) : task_(task) {}

  RunEnding work() {
    auto ready = setUp();
    if (!ready && !context_.ended()) return failedRun(withoutSecrets(ready.error()));
    BuildReport report;
    if (ready) report = autonomousLoop(context_, run_->record(), task_.request.caps, *this);
    if (!ready) stopBuildReport(report, context_);
    return endingOf(report, conclude(report, ready.has_value()));
  }

 private:
  // Commits what is left, and reports on the branch as the user gets it.
  Result<> conclude(BuildReport& report, bool hasBegun) {
    const auto ending = Context().within(collectingTime);
    Result<> committed;
    if (hasBegun && !isAsCommitted(ending)) {
      auto done = commitAll(ending, "code-agent: " + run_->record().task);
      if (!done) committed = fail(done.error());
    }
    auto unanswered = inputs_->questions->text();
    if (!unanswered.empty()) unanswered = "Nobody has answered in time: " + unanswered;
    if (report.stopReason == StopReason::timeLimit) report.agentError = unanswered.empty() ? trouble_ : unanswered;
    auto run = run_->record();
    report.lifecycleEvidence = run.build.lifecycleEvidence;
    const auto head = commitOf(ending, run.workspace, "refs/heads/" + run.branch).value_or("");
    report.keepOnlyFor(head);
    // Where it has changed nothing, its last words mostly ask for something. They are a claim: it may say "Merged."
    const bool isAnswer = unanswered.empty() && report.agentError.empty() && head == run.startCommit;
    const auto said = isAnswer ? runtime::withoutSecrets(tailLines(text::trim(words_), 40)) : "";
    report.missing = runtime::withoutSecrets(text::trim(lacks_.files + lacks_.packages));
    report.unanswered = said.empty() ? unanswered : "The agent has said: " + said;
    run_->update([text = json::encode(report)](RunRecord& run) { run.build.report.text = text; });
    emitFrame(reportFrame(report));
    if (!hasBegun) return {};
    auto open = report.unfinished();
    if (!open.empty()) {
      if (!unanswered.empty() && !report.stopped) open += "\n- " + unanswered;
      if (report.judgedCommit.empty()) open += before_;
      emit_(fmt::format("{}This build isn't finished:{}{}", gapAfterAgent(run), open, run.isInContainer() ? "\n" : ""));
    }
    if (report.isUntested()) emit_(fmt::format("{}{} Name one when you start a build.\n", gapAfterAgent(run), noTests));
    auto told = finalizeDiff(task_.bridge, ending, *run_, emit_, open.empty() ? "" : run.startCommit);
    return committed ? told : committed;
  }

  Result<> setUp() {
    run_->update([&](RunRecord& run) { run.build.planner = task_.request.planner; });
    tellPlanner();
    lacks_ = TRY(prepareRun(task_.bridge, context_, *run_, [this](const std::string& step) { emit_(step + "\n"); }));
    auto run = run_->record();
    project_ = projectFolderOf(context_, run);
    const auto origin = gitAnswer(context_, run.workspace, {"config", "--get", "remote.origin.url"}).value_or("");
    repository_ = origin.empty() ? run.workspace : gitRemoteHostPath(origin);
    criteria_ = readBaseReviewCriteria(context_, run.folder(), baseOf(context_, run.folder(), run));
    for (const auto* ids : {&task_.request.reviewSkillIDs, &task_.request.checkSkillIDs})
      (void)skills(*ids);  // else at the gate
    return pinCommands();
  }

  void tellPlanner() {
    const auto& effective = task_.request.planner.planner;
    const auto& requested = task_.request.plannerRequested;
    if (requested.empty() || requested == effective) return;
    emitFrame(json::encode(json::object("type", "planner", "requested", requested, "effective", effective, "reason",
                                        plannerDiversionReason(requested, effective))));
  }

  // Found before the agent works, and kept for the whole build, so that it can't choose its own tests.
  Result<> pinCommands() {
    const auto detected = detectBuildTestCommands(project_);
    if (detected.isGuess) guessed_ = {detected.buildCmd, detected.testCmd};
    run_->update([&](RunRecord& run) { pinVerificationCommands(run.build, detected); });
    const auto run = run_->record();
    TRY_IN("persist verification commands", persistRunManifest(*task_.bridge.config(), run));
    if (!run.build.buildCmd.empty() || !run.build.testCmd.empty()) {
      emit_(fmt::format("Gate commands - build: {} test: {}\n", text::quote(run.build.buildCmd),
                        text::quote(run.build.testCmd)));
    }
    return {};
  }

  RunEnding endingOf(const BuildReport& report, const Result<>& collected) const {
    if (stillAtWork_) return failedRun(*stillAtWork_);
    if (!report.agentError.empty() && !report.stopped) return failedRun(Error(report.agentError));
    if (!collected) return failedRun(collected.error());
    if (report.stopped) return {.state = RunState::stopped, .event = runEvent("status.changed", {.status = "stopped"})};
    return {.state = RunState::done};
  }

  // Stored for the next process, which reports on the build if this one is killed. What the agent does now isn't
  // judged.
  void beginIteration(const BuildReport& soFar) override {
    const auto& judged = soFar.judgedCommit;
    if (!judged.empty())
      before_ = fmt::format("\n\nBefore them, at {:.8}, only this was missing:{}", judged, soFar.unfinished());
    auto run = run_->record();
    auto report = soFar;
    report.keepOnlyFor("");
    report.stopped = true;
    report.lifecycleEvidence = run.build.lifecycleEvidence;
    run.build.report.text = json::encode(report);
    (void)persistRunManifest(*task_.bridge.config(), run);
    if (task_.onIteration) task_.onIteration(soFar.iterations);
  }

  Result<> runAgent(const std::string& task) override {
    // The commands have made it. It may belong to the change, such as the pictures that tests compare with.
    auto made = leftOutOf(run_->record().folder());
    std::ranges::replace(made, '\0', '\n');
    if (!made.empty()) made = "\n\n# Not committed unless you `git add` it\n" + tailLines(made, 20);
    const auto place = aboutWorktree(context_, run_->record());
    return persist([&] { return takeTurn(task + place + lacks_.files + lacks_.packages + made); });
  }

  template <class Call>
  auto persist(const Call& call) -> decltype(call()) {
    auto isWorthAnother = patience();
    auto done = call();
    while (!done && isWorthAnother(done.error())) done = call();
    if (done) trouble_.clear();
    return done;
  }

  Result<> takeTurn(const std::string& task) {
    auto run = run_->record();
    auto* driver = TRY(findDriver(run, task_.drivers));
    saved_ = {};
    if (std::exchange(hasWorked_, true)) emit_("\n\n");  // behind its last words of the turn before
    const auto before = task_.generation->contentString().size();
    auto done = driver->run(context_, {.run = run,
                                       .inputs = inputs_,
                                       .credentials = run_->credentials(),
                                       .folder = project_,
                                       .prompt = task,
                                       .generation = task_.generation,
                                       .output = emit_,
                                       .once = true,
                                       .onContainerLeft = noteContainerOf(run_)});
    const auto said = task_.generation->contentString();
    words_ = said.substr(std::min(before, said.size()));
    // OpenCode's steps stand between its words.
    RE2::Replace(&words_, R"((?s)^(?:.*\n)?(?:  \((?:done|failed): [^\n]*|Running opencode with [^\n]*)\n)", "");
    if (done) return done;
    auto error = withoutSecrets(done.error());
    if (error.text().starts_with("exit status")) error = error.in(run.cli);
    if (error.is(stillWorks)) stillAtWork_ = error;
    return fail(std::move(error));
  }

  // Gives a function that is asked after each failure whether to try again. If the failure may pass and the build has
  // time left, it waits first, each time longer. A used-up plan passes when the service says so, or not tonight.
  std::function<bool(const Error& error)> patience() {
    trouble_.clear();
    return [this, pause = task_.pause](const Error& error) mutable {
      auto asked = pauseIn(error.text()), wait = std::max(pause, asked);
      auto deadline = context_.deadline();
      bool isHopeless = context_.ended() || stillAtWork_ || (asked == 0s && rateLimitSignal(error.text()) == "quota");
      if (isHopeless || !mayPass(withKindOfWords(error)) || (deadline && Clock::now() + wait >= *deadline))
        return false;
      pause = std::min<Duration>(2 * pause, 5min);
      auto said = text::onOneLine(error.text());
      trouble_ = fmt::format("{}: {}", timeOfDay(0s), said);
      emit_(
          fmt::format("\n\nThe service is busy or can't be reached ({}). Trying again at {}.", said, timeOfDay(wait)));
      return context_.sleep(wait).has_value();
    };
  }

  Result<Snapshot> snapshot() override {
    if (isAsCommitted(context_)) return saved_;
    if (!TRY(commitAll(context_, "autonomous build iteration"))) {
      return fail(unfinished, "a rebase of the branch is under way");
    }
    auto run = run_->record();
    auto commit = TRY(commitOf(context_, run.folder(), "HEAD"));
    auto diff = judgedPatchOf(context_, run, commit);
    if (diff) return saved_ = {commit, std::move(*diff)};
    auto error = diff.error().in("collect code-agent branch diff");
    bool isUnrelated = error.text().find("no merge base") != std::string::npos;
    return fail(isUnrelated ? Error(error.text(), unfinished) : error);
  }

  // After an iteration's first commit, only the project's commands have worked.
  Result<bool> commitAll(const Context& context, const std::string& message) {
    return commitWorktree(task_.bridge, context, *run_, message, saved_.commit.empty() ? Workers::agent : commands_,
                          emit_);
  }

  // So it mostly is after the gates. In a large repository this is much faster than staging everything to find that
  // out.
  bool isAsCommitted(const Context& context) const {
    if (saved_.commit.empty()) return false;
    auto run = run_->record();
    auto status = gitAnswer(context.within(30s), run.folder(),  // it may meet a pipe in the place of a file
                            {"status", "--porcelain=v2", "--branch", "--untracked-files=normal"});
    return status && *status == fmt::format("# branch.oid {}\n# branch.head {}", saved_.commit, run.branch);
  }

  // Again whenever the project asks for others, as an agent without a network can't install them, and until it has
  // worked. The packages of an agent in a container don't serve the commands, which run outside.
  std::optional<BuildCheckResult> prepare() override {
    auto run = run_->record();
    const fs::path folder = run.folder();
    const bool isFirst = installedFor_.empty();
    const auto start = startOf(run);
    const bool areOthers = manifestChangedOnBranch(context_, folder, isFirst ? start : installedFor_);
    if (!areOthers && lacks_.packages.empty() && !(isFirst && run.isInContainer())) return {};
    auto command = installCommandFor(context_, run.workspace, folder, areOthers);
    if (command.line.empty()) return {};
    commands_ = Workers::commands;
    auto installed = install(context_, command);
    if (!installed.ok && !(areOthers && couldBeInstalled(run))) {
      const bool isNews = lacks_.packages.empty();  // the network may be away for a minute
      if (isNews && context_.sleep(task_.pause)) installed = install(context_, command);
      if (context_.ended()) return {};
      if (!installed.ok) {
        const auto told = fmt::format("`{}` fails here, and does so without this build's changes, too.", command.line);
        warn(told);
        lacks_.packages = fmt::format("\n\n{}\n{}", told, tailLines(printed(installed), 15));
        return {};
      }
    }
    lacks_.packages.clear();
    auto work = installed.ok ? snapshot() : Snapshot();  // with the versions that it has written down
    if (work) installedFor_ = work->commit;
    return BuildCheckResult{command.line, printed(installed), installed.ok};
  }

  std::string startOf(const RunRecord& run) const {
    return run.startCommit.empty() ? baseOf(context_, run.folder(), run) : run.startCommit;
  }

  // Whether a fresh copy of the project could, as it was before the agent worked. Only a "no" may change: the network
  // may have been away.
  bool couldBeInstalled(const RunRecord& run) {
    if (couldBeInstalled_) return true;
    const auto place = TemporaryFolder::make(Draft::prefix, worktreesFolder(*task_.bridge.config()));
    if (!place) return false;
    const auto folder = place->path() / "project";
    const auto copied = gitRun(context_, run.folder(), {"clone", "--quiet", "--shared", "--no-checkout", ".", folder});
    if (!copied.succeeded() || !gitAnswer(context_, folder, {"checkout", "--quiet", startOf(run)}))
      return !context_.ended();  // nobody knows, so the agent looks into it
    const auto command = installCommandFor(context_, run.workspace, folder);
    return couldBeInstalled_ = command.line.empty() || install(context_, command).ok;
  }

  // An agent tests, too, and may have taken the port that these tests want.
  BuildCheckResult runCmd(const std::string& command) override {
    auto result = runInTurn(command);
    if (result.passed || !tellsOfTakenPort(result.output)) return result;
    emit_(fmt::format("\n\nSomething else has taken the port of `{}`, so it runs again in a minute.", command));
    return context_.sleep(task_.pause) ? runInTurn(command) : result;
  }

  // Tests run one after the other in each repository, in any of its clones: they want one port and one database, and
  // would see those of another build's branch.
  BuildCheckResult runInTurn(const std::string& command) {
    static KeyedLocks<std::string> turns;
    if (context_.ended()) return {.command = command};
    const auto run = run_->record();
    const auto& key = command == run.build.testCmd ? repository_ : run.id;
    auto turn = turns.take(context_.within(100ms), key);
    if (!turn) {
      trouble_ = "the tests of another build hadn't ended";
      emit_("\n\nWaiting for the tests of another build of this repository.");
      turn = turns.take(context_, key);
    }
    if (!turn) return {.command = command};
    trouble_ = fmt::format("`{}` hadn't ended", command);
    const Duration left = context_.deadline().value_or(Clock::now()) - Clock::now();
    auto done =
        runShellCommand(context_, project_, command, command == run.build.testCmd, longestSilenceOf(command, left));
    if (!context_.ended()) trouble_.clear();
    auto isGuessed = [&](const std::string& line) { return text::isOneOf(line, guessed_); };
    const bool isGuess = isGuessed(command),
               areAllGuesses = isGuessed(run.build.buildCmd) && isGuessed(run.build.testCmd);
    commands_ = areAllGuesses ? Workers::guesses : Workers::commands;
    if (isGuess) putBackFiles();
    return {command, printed(done), done.ok, isGuess};
  }

  // The agent's work is committed before. Some projects' CMake renames files that git knows.
  void putBackFiles() {
    const auto run = run_->record();
    const auto context = uninterrupted(context_);
    orLog(context, "put back files", checkOutFiles(context, openFolder(context, run.folder()), run.workspace));
  }

  Judgement judge(std::string_view diff, std::string_view verification) override {
    auto run = run_->record();
    auto judgement = judgeCriteria(task_.roles, context_, taskFor(run.build.planner.planner, run.build.planner.model),
                                   run.build.spec, run.build.criteria, diff, verification,
                                   runtime::withoutSecrets(task_.generation->contentString()));
    if (judgement.evidence) keep(*judgement.evidence);
    if (!judgement.failure.empty()) warn("The judge could not run: " + judgement.failure);
    return judgement;
  }

  ReviewResult review(std::string_view diff, bool isTested) override {
    // What was asked for is an answer, or that nothing needs a change.
    if (diff.empty()) return {.verdict = ReviewVerdict::pass};
    auto run = run_->record();
    auto rules = persist([&] { return skills(task_.request.reviewSkillIDs); }).map(limitSkills);
    if (!rules) return {.findings = {{Severity::major, rules.error().text()}}, .error = rules.error()};
    criteria_.isTested = isTested;
    auto result = runLifecycleReview(task_.roles, context_, taskFor(run.cli, run.cliModel), diff, criteria_, *rules);
    if (result.evidence) keep(*result.evidence);
    if (!result.error) return result;
    const auto& error = result.error->text();
    if (auto signal = rateLimitSignal(error); !signal.empty()) {
      warn(fmt::format(
          "Code review paused: the review model ({}) reported a {}. Skipping further review to protect your "
          "subscription.",
          result.reviewer, signal));
    }
    result.findings.push_back({Severity::major, "the independent review could not run on the device: " + error});
    return result;
  }

  std::vector<CheckSkillOutcome> checks(std::string_view diff, std::string_view verification) override {
    if (task_.request.checkSkillIDs.empty()) return {};
    auto run = run_->record();
    auto rules = skills(task_.request.reviewSkillIDs).map(limitSkills).value_or(std::vector<RoleSkill>());
    auto checks =
        runCheckSkills(task_.roles, context_, taskFor(run.cli, run.cliModel), task_.request.checkSkillIDs, diff,
                       verification, persist([&] { return skills(task_.request.checkSkillIDs); }), rules);
    for (const auto& evidence : checks.evidence) keep(evidence);
    return std::move(checks.outcomes);
  }

  RoleTask taskFor(const std::string& program, const std::string& model) {
    auto run = run_->record();
    const auto& [url, token, tenantCode] = inputs_->lifecycleProfile;
    return {.account = run.account,
            .conversationID = run.conversationID,
            .delegation = {url, token, tenantCode},
            .folder = run.folder(),
            .program = program,
            .model = model,
            .mayRetry = patience()};
  }

  Result<std::vector<RoleSkill>> skills(const std::vector<std::uint64_t>& ids) {
    if (auto known = skills_.find(ids); known != skills_.end()) return known->second;
    auto found =
        fetchGateSkills(context_, task_.roles.skills(), run_->record().account, ids, task_.request.gateSkillSnapshots);
    if (found) skills_.emplace(ids, *found);
    return found;
  }

  void keep(const LifecycleStageEvidence& evidence) {
    const auto& notAsWanted = evidence.selectionRejection;
    if (!evidence.selectedInstanceID.empty() && !notAsWanted.empty()) warn(evidence.role + ": " + notAsWanted);
    run_->update([text = json::encode(evidence)](RunRecord& run) {
      auto& list = run.build.lifecycleEvidence.text;
      if (list.ends_with(']')) list.pop_back();
      list += fmt::format("{}{}]", list.empty() ? "[" : ",", text);
    });
  }

  void emitFrame(const std::string& json) override { task_.generation->record(http::eventFrame("", json)); }

  // Once, as each iteration may meet the same.
  void warn(const std::string& message) {
    if (warned_.insert(message).second) emitFrame(json::encode(json::object("type", "warning", "message", message)));
  }

  const BuildTask& task_;
  const Context& context_ = task_.context;
  const std::shared_ptr<AgentRun>& run_ = task_.run;
  const std::shared_ptr<const RunInputs> inputs_ = run_->inputs();
  const Emit emit_ = emitterOf(task_.generation, inputs_);
  // By the time of the review, another workspace may be open.
  const SignedInAs asker_{task_.request.asker};
  std::map<std::vector<std::uint64_t>, std::vector<RoleSkill>> skills_;
  fs::path project_;        // in its worktree, where the commands run
  std::string repository_;  // the same for all of its clones
  ReviewCriteria criteria_;
  Snapshot saved_;  // the last one, until the agent goes on
  std::set<std::string> warned_;
  std::vector<std::string> guessed_;  // commands that nobody has named
  Workers commands_ = Workers::commands;
  std::string installedFor_;       // the commit whose packages are there; empty: those of the start
  bool couldBeInstalled_ = false;  // as it was before the agent worked
  bool hasWorked_ = false;
  std::string before_;                // what was missing at the commit that was judged last, for the user
  std::string words_;                 // of the agent's last turn
  std::optional<Error> stillAtWork_;  // an agent that nobody could end
  Missing lacks_;
  std::string trouble_;  // what the present step waits for, or has waited for
};

}  // namespace

RunEnding workOnBuild(const BuildTask& task) { return BuildWorker(task).work(); }

}  // namespace pelora::agents
