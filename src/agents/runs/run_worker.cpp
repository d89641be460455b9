#include "agents/runs/run_worker.h"

#include "agents/managed/git_command.h"
#include "agents/runs/branch_names.h"
#include "agents/runs/dependencies.h"
#include "agents/runs/run_changes.h"
#include "agents/runs/run_events.h"
#include "agents/runs/run_manifests.h"
#include "agents/runs/thread_workspaces.h"
#include "agents/runs/turn_folder.h"
#include "base/text.h"
#include "chat/answer_underway.h"

namespace pelora::agents {

// How a run ends, and what follows from that.
struct RunWorker::Ending {
  std::string_view state;
  std::string_view event = {};    // that tells of it; a completed run needs none
  std::string_view code = {};     // of the event "error"
  std::string_view message = {};  // of the same, where it isn't the run's error
  bool hasAnswer = true;          // what the agent has said is kept in the conversation
  std::optional<Error> error = {};
};

namespace {

constexpr auto stopped = "stopped";

}  // namespace

void RunWorker::carryOut() {
  auto record = run_->record();
  auto conversation = record.conversationID == 0 ? "" : std::to_string(record.conversationID);
  chat::AnswerUnderway answer(answers_, {accountOf(*bridge_.config()), conversation, "cli:" + record.cli},
                              *generation_);
  auto ending = work();

  auto turn = run_->lifecycle.take(Context());  // whoever looks at the run sees it running, or wholly ended
  close(ending);
  answer.end(Context(), ending.error, !ending.hasAnswer);
  run_->releaseCredentials(credentials_);
  run_->setOrder({});  // with its pictures
  if (order_->onFinished) order_->onFinished(run_->record());
}

RunWorker::Ending RunWorker::work() {
  auto worked = prepare();
  if (worked) worked = takeTurn();
  Result<> collected;
  // Also of an agent that was stopped or has failed: its work belongs on the branch.
  if (turnBegun_ && !isAsk()) {
    collected = collectChanges(bridge_, Context(), *run_, [this](std::string_view text) { emit(text); });
  }
  return endingOf(worked, collected);
}

Result<> RunWorker::prepare() {
  auto run = run_->record();
  if (text::isBlank(run.baseBranch)) {
    auto base = TRY_IN("not a git repository (or detached HEAD)", gitCurrentBranch(context_, run.workspace));
    run_->update([&](RunRecord& run) { run.baseBranch = base; });
  }
  if (isAsk()) {
    tell(fmt::format("Asking {} in read-only mode", run.cli));
    if (!isThreadTurn(run)) return {};
    auto folder = TRY(setupThreadWorkspace(bridge_, context_, run_->record()));
    run_->update([&](RunRecord& run) { run.worktreeDir = folder; });
    return {};
  }
  if (isProtectedBranch(run.branch)) {
    return fail("refusing to operate on protected branch {}", text::quote(run.branch));
  }
  run_->update([](RunRecord& run) { run.mode = "simple"; });
  TRY(prepareWorktree());
  (void)persistRunManifest(*bridge_.config(), run_->record());  // the run can do without until it ends
  return {};
}

Result<> RunWorker::prepareWorktree() {
  auto run = run_->record();
  if (!run.worktreeDir.empty()) {
    tell(fmt::format("Continuing isolated worktree on branch {}", run.branch));
    return {};
  }
  bool isThread = isThreadTurn(run) && run.transport.empty();
  tell(isThread ? fmt::format("Preparing the thread workspace on branch {}", run.branch)
                : fmt::format("Creating isolated worktree on branch {} off {}", run.branch, run.baseBranch));
  // Both take their time in a large repository.
  bool needsOwn = false, borrows = run.transport.empty() && !(isThread && run.location == "checkout");
  Tasks beside(context_);
  auto compare = [&](const Context& context) {
    needsOwn = dependencyManifestsDifferFromBase(context, run.workspace, run.baseBranch);
  };
  if (borrows) TRY(beside.start("dependencies", compare));
  auto folder = TRY(isThread ? setupThreadWorkspace(bridge_, context_, run) : setupWorktree(bridge_, context_, run));
  run_->update([&](RunRecord& run) { run.worktreeDir = folder; });
  if (!beside.finish(context_)) return fail(context_.cause());
  return needsOwn ? prepareDependencies() : Result<>();
}

Result<> RunWorker::prepareDependencies() {
  auto run = run_->record();
  auto installed = prepareWorktreeDependencies(context_, run.workspace, run.worktreeDir);
  if (installed.command.empty()) return {};
  tell("Preparing branch-matched dependencies with " + installed.command);
  if (installed.ok) return {};
  return fail("prepare branch-matched dependencies: {}", text::trim(installed.output));
}

Result<> RunWorker::takeTurn() {
  auto run = run_->record();
  auto way = std::find_if(turns_.begin(), turns_.end(), [&](const AgentTurn* turn) { return turn->takes(run); });
  if (way == turns_.end()) return fail("nothing here can run {}", run.cli);
  std::optional<TemporaryFolder> folder;
  TurnTask task{.run = run,
                .order = order_,
                .credentials = credentials_,
                .folder = workFolderOf(run),
                .prompt = run.task,
                .generation = generation_,
                .output = [this](std::string_view text) { emit(text); },
                .lastWords = [this](std::string text) { lastWords_ = std::move(text); }};
  if (!order_->images.empty()) {
    folder.emplace(TRY_IN("prepare attached images", makeTurnFolder()));
    task.images = TRY_IN("prepare attached images", writeImages(folder->path(), order_->images));
  }
  if (!isAsk() && run.transport.empty()) tell(fmt::format("Running {} on the task", run.cli));
  turnBegun_ = true;
  auto done = (*way)->run(context_, task);
  turnBegun_ = done || !done.error().is(notBegun);
  if (done || !run.transport.empty()) return done;
  return fail(done.error().in(run.cli + " exited"));
}

RunWorker::Ending RunWorker::endingOf(const Result<>& worked, const Result<>& collected) const {
  const auto uncollected = collected ? std::nullopt : std::optional(collected.error());
  if (worked && !uncollected) return {.state = "done"};
  if (worked || !context_.ended()) {
    auto error = worked ? collected.error() : worked.error();
    if (!worked && uncollected) error = Error(fmt::format("{}\n{}", error.text(), uncollected->text()), error.kind());
    return {.state = "error", .event = "error", .code = "coding_harness_failed", .error = std::move(error)};
  }
  if (isAsk()) return {.state = stopped, .event = "status.changed"};
  if (context_.cause().is(errors::timedOut)) {
    return {.state = "error",
            .event = "error",
            .code = "code_agent_timeout",
            .message = "Remote run time limit reached",
            .hasAnswer = false,
            .error = uncollected.value_or(Error("remote run time limit reached", errors::timedOut))};
  }
  return {
      .state = uncollected ? "error" : stopped, .event = "status.changed", .hasAnswer = false, .error = uncollected};
}

void RunWorker::close(const Ending& ending) {
  auto reason = ending.error ? ending.error->text() : "";
  run_->update([&](RunRecord& run) {
    run.state = ending.state;
    run.error = reason;
    run.finishedAt = Time::now();
  });
  auto run = run_->record();
  if (!isAsk()) (void)persistRunManifest(*bridge_.config(), run);  // there is none for a run without a worktree
  if (ending.event == "status.changed") recordEvent(*generation_, "status.changed", {.status = stopped});
  if (ending.event == "error") {
    auto message = ending.message.empty() ? reason : std::string(ending.message);
    recordEvent(*generation_, "error", {.message = message, .code = std::string(ending.code)});
  }
  if (run.transport.empty()) return;
  if (run.state == "done") emit(lastWords_);
  if (ending.error) emit(fmt::format("\nerror: {}\n", reason));
  if (run.state == stopped) emit("\nrun stopped\n");
}

void RunWorker::emit(std::string_view text) {
  generation_->recordText({std::string(text)});
  if (order_->onOutput) order_->onOutput(text);
}

// Those who follow a container see text only.
void RunWorker::tell(const std::string& progress) {
  run_->record().transport.empty() ? recordProgress(*generation_, progress) : emit(progress + "\n");
}

}  // namespace pelora::agents
