#include <sys/stat.h>

#include "agents/repositories/git_command.h"
#include "agents/runs/run_changes.h"
#include "agents/runs/run_manifests.h"
#include "agents/runs/runs.h"
#include "agents/turns/run_events.h"
#include "agents/worktrees/lost_references.h"
#include "agents/worktrees/staging.h"
#include "agents/worktrees/thread_workspaces.h"
#include "base/paths.h"
#include "base/stray_processes.h"

namespace pelora::agents {

namespace {

constexpr auto lastMoments = 2s;  // in which an agent may outlive the bridge

bool canBeCollected(const RunRecord& run) { return run.isLeft && !run.running() && !run.containerLeft; }

bool hasBegunBefore(const AgentRun& run, const AgentRun& next) { return run.place != 0 && run.place < next.place; }

// Unset when nobody got to note it, as in a power cut.
Time timeOfKill(const Config& config) {
  struct stat note {};
  if (::stat(killNoteOf(config).c_str(), &note) != 0) return {};
  return Time::at(note.st_mtim.tv_sec, note.st_mtim.tv_nsec);
}

}  // namespace

fs::path killNoteOf(const Config& config) { return config.dataFolder() / "killed"; }

void Runs::awaitEarlierRuns(const Context& context, AgentRun& run, Generation& generation) {
  const auto asked = run.record();
  auto others = registry_.sharingFolder(asked);
  std::erase_if(others, [&](auto& other) { return other->is(&RunRecord::running) && !hasBegunBefore(*other, run); });
  std::sort(others.begin(), others.end(), [](auto& a, auto& b) { return a->place < b->place; });
  std::vector<RunRecord> before;
  for (const auto& other : others) before.push_back(other->record());
  bool isAtWork = std::any_of(others.begin(), others.end(),
                              [](auto& other) { return other->is(&RunRecord::running) && !other->isStopping(); });
  if (isAtWork) recordProgress(generation, "Waiting until the agent has finished its earlier task");
  if (isAtWork && !isThreadTurn(asked)) {  // a conversation's manifest is that of the turn at work
    auto waiting = asked;
    waiting.finishedAt = Time::now();  // if the bridge is killed now, there is nothing of its own to collect
    orLog(run.id, persistRunManifest(*bridge_.config(), waiting));
  }

  for (std::size_t i = 0; i < others.size(); ++i) {
    auto& other = *others[i];
    if (!other.awaitEnd(context) || !other.lifecycle.take(context)) return;
    collectLeftWork(context, other, &run);
    // The agent may have begun another branch in its last moments, after this turn of the thread was asked for.
    const auto after = other.record();
    bool hasMoved = after.branch != before[i].branch && asked.branch == before[i].branch && isSameThread(after, asked);
    if (hasMoved) run.update([&](RunRecord& run) { run.branch = after.branch; });
  }
}

void Runs::collectAllLeftWork(const Context& context) {
  endLeftProcesses();
  for (const auto& run : registry_.all()) collectLeftWork(context, *run);
  if (context.ended()) return;
  orLog("time of the kill", files::remove(killNoteOf(*bridge_.config())));  // the next one has its own
}

void Runs::collectFromContainers(const Context& context) {
  // Engines may be far away, as on a server, and leave processes behind: whoever uses none here has none asked.
  const auto runs = registry_.all();
  if (std::ranges::none_of(runs, [](auto& run) { return run->is(&RunRecord::isInContainer); })) return;
  for (auto* driver : drivers_) {
    for (auto pause = 1s;; pause = std::min(2 * pause, 60s)) {
      auto left = driver->endLeftTurns(context);
      auto isFree = [&](const RunRecord& run) {
        return left && run.containerLeft && !run.running() && driver->takes(run) && !text::isOneOf(run.id, *left);
      };
      for (const auto& run : registry_.all()) {
        if (!run->is(isFree)) continue;
        run->update([](RunRecord& record) { record.containerLeft = false; });
        collectLeftWork(context, *run);
      }
      if (left && left->empty()) break;
      auto why = left ? text::join(*left, ", ") + " can't be removed yet" : left.error().text();
      if (pause == 1s && !context.ended()) bridge_.logf("[code-agent] containers of an earlier process: {}", why);
      if (!context.sleep(pause)) return;
    }
  }
}

// No run is missed between the two: one that begins is registered as running before it looks for left work, and this
// holds the left run before it looks for running ones.
void Runs::collectLeftWork(const Context& context, AgentRun& run, const AgentRun* next) {
  if (!run.is(canBeCollected)) return;
  endLeftProcesses();  // they may still be writing
  auto held = run.lifecycle.take(context);
  auto record = run.record();
  auto others = registry_.sharingFolder(record);
  bool isInUse = std::any_of(others.begin(), others.end(), [&](const auto& other) {
    return other->is(&RunRecord::running) && (!next || hasBegunBefore(*other, *next));
  });
  if (!held || !canBeCollected(record) || isInUse) return;
  Generation told(record.cli, nullptr);  // to the AI session, where the run would seem to go on
  bindCodeAgentRuntime(bridge_, store_, told, record, {});
  auto emit = [&](std::string_view text) { told.recordText({std::string(text)}); };
  auto limited = context.within(collectingTime);
  auto collected = worksInCheckout(record) ? collectInCheckout(limited, run, emit)
                                           : collectChanges(bridge_, limited, run, emit, record.startCommit);
  run.update([&](RunRecord& run) {
    if (!collected) run.state = RunState::stopped;
    run.error = collected ? "" : collected.error().text();
  });
  recordEvent(told, "status.changed", {.status = run.record().state == RunState::done ? "completed" : "stopped"});
  told.finish();
  if (!collected) bridge_.logf("[code-agent] {}: {}", run.id, collected.error().text());
  // Tried again after the next start, except in the user's checkout: by then, the changes there may be their own.
  if (!collected && !worksInCheckout(record) && dirExists(record.folder())) return;
  run.update([](RunRecord& run) { run.isLeft = false; });
  orLog(run.id, persistRunManifest(*bridge_.config(), run.record()));
}

// The user works there, too, and may have gone on since the kill.
Result<> Runs::collectInCheckout(const Context& context, AgentRun& run, const Emit& emit) {
  auto record = run.record();
  auto killed = timeOfKill(*bridge_.config());
  if (killed) killed = killed + lastMoments;
  auto checkout = checkoutOf(context, record.workspace);
  if (!hasChangedSince(context, checkout, killed)) {
    return collectChanges(bridge_, context, run, emit, record.startCommit);
  }
  orLog(context, run.id, finalizeDiff(bridge_, context, run, emit, record.startCommit));
  auto why = fmt::format(
      "Pelora ended before the agent's work was committed. Some of what isn't committed in {} may be your own, so it "
      "was left as it is.",
      checkout.string());
  emit(fmt::format("\n{}\n", why));
  return fail("{}", why);
}

}  // namespace pelora::agents
