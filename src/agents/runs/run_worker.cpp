#include "agents/runs/run_worker.h"

#include "agents/runs/run_changes.h"
#include "agents/runs/run_manifests.h"
#include "agents/runs/run_preparation.h"
#include "agents/turns/run_events.h"
#include "agents/turns/turn_folder.h"
#include "agents/worktrees/thread_workspaces.h"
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

// What another run needs that goes on with the same model. The keys have served.
RunInputs choicesOf(const RunInputs& order) {
  auto access = order.access;
  access.openRouterSealedKey.clear();
  access.subscriptionSealedCredential.clear();
  access.execution.reset();  // it has them, too
  return {.access = std::move(access)};
}

}  // namespace

void RunWorker::carryOut() {
  auto record = run_->record();
  auto conversation = record.conversationID == 0 ? "" : std::to_string(record.conversationID);
  chat::AnswerUnderway answer(answers_, {accountOf(*bridge_.config()), conversation, "cli:" + record.cli},
                              *generation_);
  auto ending = work();

  auto held = run_->lifecycle.take(Context());  // whoever looks at the run sees it running, or wholly ended
  close(ending);
  answer.end(Context(), ending.error, !ending.hasAnswer);
  run_->releaseCredentialState(credentials_);
  run_->setOrder(choicesOf(*order_));
  if (order_->onFinished) order_->onFinished(run_->record());
}

RunWorker::Ending RunWorker::work() {
  auto worked = prepare();
  if (worked) worked = takeTurn();
  Result<> collected;
  // Also of an agent that was stopped or has failed: its work belongs on the branch.
  if (turnBegun_ && !isAsk()) {
    collected =
        collectChanges(bridge_, Context().within(collectingTime), *run_, [this](std::string_view text) { emit(text); });
  }
  return endingOf(worked, collected);
}

Result<> RunWorker::prepare() {
  auto tellStep = [this](const std::string& step) { tell(step); };
  if (!isAsk()) {
    run_->update([](RunRecord& run) { run.mode = "simple"; });
    return prepareRun(bridge_, context_, *run_, tellStep);
  }
  TRY(findBaseBranch(context_, *run_));
  auto run = run_->record();
  tell(fmt::format("Asking {} in read-only mode", run.cli));
  if (!isThreadTurn(run)) return {};
  auto folder = TRY(setupThreadWorkspace(bridge_, context_, run));
  run_->update([&](RunRecord& run) { run.worktreeDir = folder; });
  return {};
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
  if (!isAsk() && !run.isInContainer()) tell(fmt::format("Running {} on the task", run.cli));
  turnBegun_ = true;
  auto done = (*way)->run(context_, task);
  turnBegun_ = done || !done.error().is(notBegun);
  if (done || run.isInContainer()) return done;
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
  if (!run.isInContainer()) return;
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
  run_->record().isInContainer() ? emit(progress + "\n") : recordProgress(*generation_, progress);
}

}  // namespace pelora::agents
