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

namespace {

// What another run needs that goes on with the same model. The keys have served.
RunInputs choicesOf(const RunInputs& order) {
  auto access = order.access;
  access.openRouterSealedKey.clear();
  access.subscriptionSealedCredential.clear();
  access.execution.reset();  // it has them, too
  return {.access = std::move(access)};
}

}  // namespace

Result<AgentTurn*> wayOf(const RunRecord& run, const AgentTurns& turns) {
  auto way = std::find_if(turns.begin(), turns.end(), [&](const AgentTurn* turn) { return turn->takes(run); });
  if (way == turns.end()) return fail("nothing here can run {}", run.cli);
  return *way;
}

Emit emitterOf(std::shared_ptr<Generation> generation, std::shared_ptr<const RunInputs> order) {
  return [=](std::string_view text) {
    generation->recordText({std::string(text)});
    if (order->onOutput) order->onOutput(text);
  };
}

void RunWorker::carryOut() {
  auto record = run_->record();
  auto conversation = record.conversationID == 0 ? "" : std::to_string(record.conversationID);
  chat::AnswerUnderway answer(answers_, {record.account, conversation, "cli:" + record.cli}, *generation_);
  auto ending = work();
  ending.lastWords = lastWordsFor(ending);

  auto held = run_->lifecycle.take(Context());  // whoever looks at the run sees it running, or wholly ended
  (void)closeRun(bridge_, *run_, *generation_, ending, emit_);  // one without a worktree has no manifest
  answer.end(Context(), ending.error, !ending.hasAnswer);
  run_->releaseCredentialState(credentials_);
  run_->setOrder(choicesOf(*order_));
  if (order_->onFinished) order_->onFinished(run_->record());
}

RunEnding RunWorker::work() {
  auto worked = prepare();
  if (worked) worked = takeTurn();
  Result<> collected;
  // Also of an agent that was stopped or has failed: its work belongs on the branch.
  if (turnBegun_ && !isAsk()) {
    collected = collectChanges(bridge_, Context().within(collectingTime), *run_, emit_);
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
  auto* way = TRY(wayOf(run, turns_));
  std::optional<TemporaryFolder> folder;
  TurnTask task{.run = run,
                .order = order_,
                .credentials = credentials_,
                .folder = run.folder(),
                .prompt = run.task,
                .generation = generation_,
                .output = emit_,
                .lastWords = [this](std::string text) { lastWords_ = std::move(text); }};
  if (!order_->images.empty()) {
    folder.emplace(TRY_IN("prepare attached images", makeTurnFolder()));
    task.images = TRY_IN("prepare attached images", writeImages(folder->path(), order_->images));
  }
  if (!isAsk() && !run.isInContainer()) tell(fmt::format("Running {} on the task", run.cli));
  turnBegun_ = true;
  auto done = way->run(context_, task);
  turnBegun_ = done || !done.error().is(notBegun);
  if (done || run.isInContainer()) return done;
  return fail(done.error().in(run.cli + " exited"));
}

RunEnding RunWorker::endingOf(const Result<>& worked, const Result<>& collected) const {
  const auto uncollected = collected ? std::nullopt : std::optional(collected.error());
  if (worked && !uncollected) return {.state = "done"};
  if (worked || !context_.ended()) {
    auto error = worked ? collected.error() : worked.error();
    if (!worked && uncollected) error = Error(fmt::format("{}\n{}", error.text(), uncollected->text()), error.kind());
    auto event = runEvent("error", {.message = error.text(), .code = "coding_harness_failed"});
    return {.state = "error", .error = std::move(error), .event = std::move(event)};
  }
  auto stopped = runEvent("status.changed", {.status = "stopped"});
  if (isAsk()) return {.state = "stopped", .event = std::move(stopped)};
  if (context_.cause().is(errors::timedOut)) {
    return {.state = "error",
            .error = uncollected.value_or(Error("remote run time limit reached", errors::timedOut)),
            .event = runEvent("error", {.message = "Remote run time limit reached", .code = "code_agent_timeout"}),
            .hasAnswer = false};
  }
  return {.state = uncollected ? "error" : "stopped",
          .error = uncollected,
          .event = std::move(stopped),
          .hasAnswer = false};
}

// Those who follow a container see text only.
std::string RunWorker::lastWordsFor(const RunEnding& ending) const {
  if (!run_->record().isInContainer()) return {};
  if (ending.error) return fmt::format("\nerror: {}\n", ending.error->text());
  return ending.state == "done" ? lastWords_ : "\nrun stopped\n";
}

void RunWorker::tell(const std::string& progress) {
  run_->record().isInContainer() ? emit_(progress + "\n") : recordProgress(*generation_, progress);
}

}  // namespace pelora::agents
