#include "agents/runs/run_ending.h"

#include "agents/runs/run_manifests.h"
#include "base/tasks.h"
#include "base/text.h"
#include "chat/answer_underway.h"

namespace pelora::agents {

namespace {

RunEnding endingOf(const RunWork& work) {
  try {
    return work();
  } catch (...) {
    return failedRun(errorOf(std::current_exception()));
  }
}

// Writes the manifest, so that the next process knows the end, too. Questions have none, nor has a run without a
// folder. A run whose container is still there stays "running" in it: the next process collects its work.
Result<> save(Bridge& bridge, const RunRecord& run) {
  TRY(checkContainer(run));
  if (run.isAsk() || run.worktreeDir.empty()) return {};
  auto saved = persistRunManifest(*bridge.config(), run);
  if (!saved) {
    bridge.logf("[code-agent] terminal manifest persistence failed run={}: {}", run.id, saved.error().text());
  }
  return saved;
}

// As much as an agent needs that goes on without its session.
std::string endOf(const std::string& text) {
  constexpr std::size_t most = 4000;
  return text::repair(text.substr(text.size() - std::min(text.size(), most)));
}

// Without the keys, for a later run that goes on with the same model.
RunInputs choicesOf(const RunInputs& inputs) {
  auto access = inputs.access;
  access.openRouterSealedKey.clear();
  access.subscriptionSealedCredential.clear();
  access.execution.reset();  // it has them, too
  return {.access = std::move(access)};
}

}  // namespace

RunEnding failedRun(Error error) {
  auto event = runEvent("error", {.message = error.text(), .code = "coding_harness_failed"});
  return {.state = RunState::error, .error = std::move(error), .event = std::move(event)};
}

Emit emitterOf(std::shared_ptr<Generation> generation, std::shared_ptr<const RunInputs> inputs) {
  return [=](std::string_view text) {
    generation->recordText({std::string(text)});
    if (inputs->onOutput) inputs->onOutput(text);
  };
}

void carryOut(Bridge& bridge, chat::Answers& answers, AgentRun& run, const std::shared_ptr<Generation>& generation,
              const RunWork& work) {
  const auto begun = run.record();
  const auto inputs = run.inputs();
  const auto credentials = run.credentials();
  auto conversation = begun.conversationID == 0 ? "" : std::to_string(begun.conversationID);
  chat::AnswerUnderway answer(answers, {begun.account, conversation, "cli:" + begun.cli}, *generation);
  auto ending = endingOf(work);

  auto held = run.lifecycle.take(Context());
  run.update([&](RunRecord& run) {
    if (run.remoteSessionID != 0) run.answer = endOf(generation->contentString());
    run.state = ending.state;
    run.error = ending.error ? ending.error->text() : "";
    run.finishedAt = Time::now();
  });
  Result<> saved = fail("the end couldn't be told");
  try {
    saved = save(bridge, run.record());
    auto emit = emitterOf(generation, inputs);
    if (!ending.lastWords.empty()) emit(ending.lastWords);
    if (ending.error) emit(fmt::format("{}error: {}\n", gapAfterAgent(begun), ending.error->text()));
    if (ending.event) generation->record(runtime::canonicalRuntimeFrame(*ending.event));
    answer.end(Context(), ending.state == RunState::stopped ? Error("stopped", errors::cancelled) : ending.error);
  } catch (...) {
    reportException("the end of " + run.id);  // somebody may wait for it
  }
  run.releaseCredentialState(credentials);
  if (!run.record().isBuild()) run.setInputs(choicesOf(*inputs));
  if (inputs->onFinished) inputs->onFinished(run.record(), saved);
}

}  // namespace pelora::agents
