#include "agents/runs/run_worker.h"

#include "agents/access/turn_folder.h"
#include "agents/cli/cli_errors.h"
#include "agents/repositories/revisions.h"
#include "agents/runs/run_changes.h"
#include "agents/runs/run_manifests.h"
#include "agents/runs/run_preparation.h"
#include "agents/turns/run_events.h"
#include "agents/worktrees/lost_references.h"
#include "agents/worktrees/thread_workspaces.h"

namespace pelora::agents {

namespace {

// Agents start web servers and send the user there.
constexpr auto endsWithTurn =
    "\n\n# What you leave running ends with your turn. If there is something to see, tell how and where to start it.";
// Users have what LaTeX leaves, too, and then can't merge it. In their checkout, it may be theirs.
constexpr auto commitsFiles =
    " New files that git doesn't ignore are committed: delete what building or testing has left and nobody asked for.";

struct RunWorker {
  Bridge& bridge_;
  const AgentDrivers& drivers_;
  const Context& context_;
  const std::shared_ptr<AgentRun>& run_;
  const std::shared_ptr<Generation>& generation_;
  const std::shared_ptr<const RunInputs> inputs_ = run_->inputs();
  const Emit emit_ = emitterOf(generation_, inputs_);
  bool turnBegun_ = false;
  std::string lastWords_ = {};
  Missing lacks_ = {};

  RunEnding work() {
    auto worked = prepare();
    const fs::path folder = run_->record().folder();
    auto before = worked && !isAsk() ? commitOf(context_, folder, "HEAD").value_or("") : "";
    if (worked) worked = takeTurn();
    // Whoever has asked from elsewhere saw no question, and the agent may not say what it has left out.
    const auto unanswered = worked && inputs_->unattended ? inputs_->questions->text() : "";
    if (!unanswered.empty())
      emit_(fmt::format("{}Nobody was there to answer: {}\n", gapAfterAgent(run_->record()), unanswered));
    Result<> collected;
    // Work of an agent that was stopped or has failed is committed, too. An agent that is still at work in a container
    // could mislead git by links: its work is collected by the next process.
    const auto after = run_->record();
    if (turnBegun_ && !isAsk() && !after.containerLeft) {
      auto done = after;
      done.state = RunState::done;  // the bridge may be killed before all is committed
      if (worked) orLog(run_->id, persistRunManifest(*bridge_.config(), done));
      collected = collectChanges(bridge_, Context().within(collectingTime), *run_, emit_, worked ? "" : before);
    } else if (!isAsk()) {
      keepLostReferences(Context().within(collectingTime), referenceNoteOf(*bridge_.config(), run_->record().id));
    }
    auto ending = endingOf(worked, collected);
    // Followers of a run in a container see text only, no events.
    if (after.isInContainer() && !ending.error)
      ending.lastWords = ending.state == RunState::done ? lastWords_ : "\nrun stopped\n";
    return ending;
  }

  Result<> prepare() {
    TRY(TRY(findDriver(run_->record(), drivers_))->check(run_->record()));
    auto reportStep = [this](const std::string& step) { report(step); };
    const auto run = run_->record();
    if (isAsk()) report(fmt::format("Asking {} in read-only mode", run.cli));
    if (isAsk() && !isThreadTurn(run)) return findBaseBranch(bridge_, context_, *run_, reportStep);
    if (!isAsk()) run_->update([](RunRecord& run) { run.mode = RunMode::simple; });
    lacks_ = TRY(prepareRun(bridge_, context_, *run_, reportStep));
    return {};
  }

  Result<> takeTurn() {
    auto run = run_->record();
    auto* driver = TRY(findDriver(run, drivers_));
    std::optional<TemporaryFolder> folder;
    TurnTask task{.run = run,
                  .inputs = inputs_,
                  .credentials = run_->credentials(),
                  .folder = projectFolderOf(context_, run),
                  .prompt = run.task + aboutWorktree(context_, run) + lacks_.files + lacks_.packages +
                            (isAsk() ? "" : endsWithTurn),
                  .generation = generation_,
                  .output = emit_,
                  .lastWords = [this](std::string text) { lastWords_ = std::move(text); },
                  .onContainerLeft = noteContainerOf(run_)};
    if (!isAsk() && isOwnWorktree(*bridge_.config(), run.folder())) task.prompt += commitsFiles;
    if (!inputs_->images.empty()) {
      folder.emplace(TRY_IN("prepare attached images", makeToolFolder(*bridge_.config())));
      task.images = TRY_IN("prepare attached images", writeImages(folder->path(), inputs_->images));
    }
    if (!isAsk() && !run.isInContainer()) report(fmt::format("Running {} on the task", run.cli));
    turnBegun_ = true;
    Result<> done;
    try {
      done = driver->run(context_, task);
    } catch (...) {
      done = fail(errorOf(std::current_exception()));  // what the agent has done is committed all the same
    }
    turnBegun_ = done || !done.error().is(notBegun);
    if (done || run.isInContainer()) return done;
    auto why = classifyCLIError({}, done.error());
    auto hint = why.code == "cli_auth" ? fmt::format("\n{}", why.hint) : "";
    return fail(done.error().kind(), "{} exited: {}{}", run.cli, done.error().text(), hint);
  }

  RunEnding endingOf(const Result<>& worked, const Result<>& collected) const {
    const auto uncollected = collected ? std::nullopt : std::optional(collected.error());
    if (worked && !uncollected) return {.state = RunState::done};
    if (worked || !context_.ended() || worked.error().is(stillWorks)) {
      auto error = worked ? collected.error() : worked.error();
      if (!worked && uncollected) error = Error(fmt::format("{}\n{}", error.text(), uncollected->text()), error.kind());
      return failedRun(std::move(error));
    }
    if (!isAsk() && context_.cause().is(errors::timedOut)) {
      auto unanswered = inputs_->questions->text();
      auto why = unanswered.empty() ? "" : ", and nobody has answered: " + unanswered;
      return {
          .state = RunState::error,
          .error = uncollected.value_or(Error("remote run time limit reached" + why, errors::timedOut)),
          .event = runEvent("error", {.message = "Remote run time limit reached" + why, .code = "code_agent_timeout"})};
    }
    return {.state = uncollected ? RunState::error : RunState::stopped,
            .error = uncollected,
            .event = runEvent("status.changed", {.status = "stopped"})};
  }

  void report(const std::string& progress) {
    run_->record().isInContainer() ? emit_(progress + "\n") : recordProgress(*generation_, progress);
  }

  bool isAsk() const { return run_->record().isAsk(); }
};

}  // namespace

Result<AgentDriver*> findDriver(const RunRecord& run, const AgentDrivers& drivers) {
  auto driver = std::find_if(drivers.begin(), drivers.end(), [&](const auto* each) { return each->takes(run); });
  if (driver == drivers.end()) return fail("nothing here can run {}", run.cli);
  return *driver;
}

std::function<void(bool isLeft)> noteContainerOf(std::shared_ptr<AgentRun> run) {
  return [=](bool isLeft) { run->update([&](RunRecord& record) { record.containerLeft = isLeft; }); };
}

RunEnding workOnRun(Bridge& bridge, const AgentDrivers& drivers, const Context& context,
                    const std::shared_ptr<AgentRun>& run, const std::shared_ptr<Generation>& generation) {
  return RunWorker{bridge, drivers, context, run, generation}.work();
}

}  // namespace pelora::agents
