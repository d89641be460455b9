#include "agents/runs/runs.h"

#include "agents/repositories/git_command.h"
#include "agents/runs/discard.h"
#include "agents/runs/promote.h"
#include "agents/runs/retained_workspace.h"
#include "agents/runs/run_changes.h"
#include "agents/runs/run_manifests.h"
#include "agents/runs/run_patch.h"
#include "agents/runs/run_request.h"
#include "agents/turns/run_events.h"
#include "agents/worktrees/thread_workspaces.h"
#include "base/paths.h"
#include "base/stray_processes.h"
#include "base/text.h"
#include "chat/chat_streams.h"
#include "http/replies.h"

namespace pelora::agents {

namespace {

constexpr std::size_t longestRequest = 70 << 20;  // pictures are in it

struct StartReply {
  const RunRecord& run;
  std::string mode;

  void members(auto&& json) {
    json("id", run.id);
    json("branch", run.branch);
    json("baseBranch", run.baseBranch);
    json("cli", run.cli);
    json("state", run.state);
    json("conversationId", run.conversationID);
    json("mode", mode);
  }
};

struct RunsReply {
  std::vector<RunRecord> runs;
  void members(auto&& json) { json("runs", runs); }
};

struct InspectedRun {
  RunRecord run;
  RetainedWorkspace workspace;

  void members(auto&& json) {
    run.members(json);
    json("workspaceFingerprint", workspace.fingerprint, json::OmitEmpty);
    json("workspaceProgressJSON", workspace.progress, json::OmitEmpty);
  }
};

struct InspectionReply {
  std::vector<InspectedRun> runs;
  void members(auto&& json) { json("runs", runs); }
};

struct PatchReply {
  std::string patch, error;

  void members(auto&& json) {
    json("patch", patch);
    json("error", error, json::OmitEmpty);
  }
};

struct StopRequest {
  std::string runID;
  void members(auto&& json) { json("RunID", runID); }
};

struct StopReply {
  bool stopped = false;
  void members(auto&& json) { json("stopped", stopped); }
};

// Whether both work in one folder, once they have it.
bool shareWorkspace(const RunRecord& a, const RunRecord& b) {
  if (!a.worktreeDir.empty() && a.worktreeDir == b.worktreeDir) return true;
  return a.checkout == b.checkout && (!a.checkout.empty() || isSameThread(a, b));
}

// The agent may have begun another branch in its last moments. A thread's next turn was asked for without knowing that.
void goOnAfter(const RunRecord& before, const RunRecord& after, AgentRun& next) {
  next.update([&](RunRecord& run) {
    if (isSameThread(after, run) && run.branch == before.branch) run.branch = after.branch;
  });
}

// Whether the bridge was killed under the run. One that has ended properly has the time of its end.
bool isLeft(const RunRecord& run) {
  return run.state == "stopped" && !run.finishedAt && (run.mode == "simple" || run.isBuild());
}

}  // namespace

Runs::Runs(Bridge& bridge, Launcher& launcher, Broker& broker, chat::Answers& answers, runtime::Store& store,
           AgentTurns turns)
    : bridge_(bridge),
      launcher_(launcher),
      broker_(broker),
      answers_(answers),
      store_(store),
      turns_(std::move(turns)) {
  restoreCodeAgentRuns(*bridge.config(), registry_);
}

Room Runs::room() {
  Room room;
  room.answer("/code-agent/run", http::only("POST", http::with(&Runs::handleRun, *this)));
  room.answer("/code-agent/runs", http::only("GET", http::with(&Runs::handleRuns, *this)));
  room.answer("/code-agent/patch", http::only("GET", http::with(&Runs::handlePatch, *this)));
  room.answer("/code-agent/stop", http::only("POST", http::with(&Runs::handleStop, *this)));
  auto attach = http::only("GET", http::with(&Runs::handleAttach, *this));
  room.answer("/code-agent/attach", http::until(bridge_.shutdownRequested(), attach));
  addDiscardRoute(room, bridge_, registry_);
  if (bridge_.profile() != RuntimeProfile::hosted) addPromoteRoute(room, bridge_, registry_);
  room.run("left worktrees", [this](const Context& context) {
    files::removeLeftovers(worktreesFolder(*bridge_.config()), Draft::prefix);
    launcher_.awaitLoginShell(context);  // it knows where the engines of containers are
    collectLeftWork(context);
    removeOldWorktrees(bridge_, context, registry_);
  });
  room.run("old worktrees", [this](const Context& context) {
    while (context.sleep(24h)) removeOldWorktrees(bridge_, context, registry_);
  });
  return room;
}

Result<> Runs::start(const Context& life, std::shared_ptr<AgentRun> run) {
  std::vector<runtime::EventEnvelope> asked;
  asked.push_back(runEvent("message.completed", {.text = run->record().task, .role = "user"}));
  return start(life, run, std::move(asked),
               [this, run](const Context& context, const std::shared_ptr<Generation>& generation) {
                 return RunWorker(bridge_, turns_, context, run, generation).work();
               });
}

Result<> Runs::start(const Context& life, std::shared_ptr<AgentRun> run, std::vector<runtime::EventEnvelope> first,
                     Work work) {
  auto before = run->record();
  bool isNobodys = before.account == Account();  // as the manifests of earlier versions have it
  if (isNobodys) run->update([&](RunRecord& record) { record.account = accountOf(*bridge_.config()); });
  auto context = run->begin(life);
  auto takeBack = [&] {
    bool hasEnded = !before.state.empty() && !before.running();
    hasEnded ? run->update([&](RunRecord& record) { record = before; }) : registry_.remove(run->id);
  };
  if (!registry_.putUnlessCheckoutBusy(run)) {
    takeBack();
    return fail(
        errors::exists,
        "another agent is already using this local checkout; wait for it to finish or use an isolated worktree");
  }
  auto record = run->record();
  auto generation = bridge_.generations().add(record.account, run->id, record.cli, [context] { context.cancel(); });
  bindCodeAgentRuntime(bridge_, store_, *generation, record, std::move(first));
  auto started = bridge_.tasks().start(run->id, [=, this, work = std::move(work)](const Context& own) {
    carryOut(bridge_, answers_, *run, generation, [&] {
      auto working = context.endingWith(own);
      settleEarlierWork(working, *run);
      return work(working, generation);
    });
  });
  if (started) return {};
  takeBack();
  generation->finish(started.error());
  return started;
}

bool Runs::stopCodeAgentRun(const Context& context, AgentRun& run) {
  auto held = run.lifecycle.take(context);  // not between a run's end and the word of it
  if (!held || !run.stop()) return false;
  broker_.cancelGen(run.id);
  return true;
}

std::optional<Asker> Runs::whoAsks(std::string_view runID) const {
  auto run = find(runID);
  if (!run) return {};
  auto record = run->record();
  if (!record.running()) return {};
  return askerOf(record, *run->inputs());
}

std::shared_ptr<AgentRun> Runs::find(std::string_view id) const { return registry_.get(text::trimmed(id)); }

void Runs::handleRun(http::Request& request, http::ResponseWriter& reply) {
  auto body = http::readJSON<RunRequest>(request, longestRequest);
  if (!body) return http::writeError(reply, 400, "bad JSON: " + body.error().text());
  auto mode = body->isAsk() ? "ask" : "edit";
  auto run = newRun(launcher_, request.context, registry_, std::move(*body));
  if (!run) return http::writeError(reply, run.error().is(tooManyRuns) ? 429 : 400, run.error().text());
  auto record = (*run)->record();
  auto started = start(bridge_.context(), *run);
  if (!started) return http::writeError(reply, started.error().is(errors::exists) ? 409 : 503, started.error().text());
  http::writeJSON(reply, 200, StartReply{record, mode});
}

void Runs::handleRuns(http::Request& request, http::ResponseWriter& reply) {
  auto id = request.parameter("inspectRunId");
  if (id.empty()) return http::writeJSON(reply, 200, RunsReply{registry_.list()});
  auto run = registry_.get(id);
  if (!run) return http::writeError(reply, 404, "run not found");
  auto held = run->lifecycle.take(request.context);  // nobody goes on in its workspace meanwhile
  if (!held) return;                                 // the client has left
  InspectedRun inspected{run->record(), {}};
  if (text::isOneOf(inspected.run.state, std::array{"stopped", "done"})) {
    auto workspace = inspectAutomationWorkspace(*bridge_.config(), request.context, inspected.run);
    if (!workspace) return http::writeError(reply, 409, "The stopped workspace could not be inspected");
    inspected.workspace = std::move(*workspace);
  }
  http::writeJSON(reply, 200, InspectionReply{{std::move(inspected)}});
}

void Runs::handlePatch(http::Request& request, http::ResponseWriter& reply) {
  auto found = find(request.parameter("runId"));
  if (!found) return http::writeError(reply, 404, "run not found");
  auto run = found->record();
  if (text::isBlank(run.baseBranch)) return http::writeJSON(reply, 200, PatchReply());
  auto patch = patchOf(*bridge_.config(), request.context, run, PatchFor::applying);
  http::writeJSON(reply, 200, patch ? PatchReply{std::move(*patch), ""} : PatchReply{"", patch.error().text()});
}

// Also a chat with an agent, which goes by the id of its conversation.
void Runs::handleStop(http::Request& request, http::ResponseWriter& reply) {
  auto named = http::readJSON<StopRequest>(request);
  if (!named) return http::writeError(reply, 400, "bad JSON: " + named.error().text());
  std::string id(text::trim(named->runID));
  auto run = registry_.get(id);
  if (run) return http::writeJSON(reply, 200, StopReply{stopCodeAgentRun(request.context, *run)});
  auto account = accountOf(*bridge_.config());
  if (!bridge_.generations().get(account, id)) return http::writeError(reply, 404, "run not found");
  http::writeJSON(reply, 200, StopReply{bridge_.generations().cancel(account, id)});
}

void Runs::handleAttach(http::Request& request, http::ResponseWriter& reply) {
  std::string id(text::trim(request.parameter("runId")));
  auto generation = bridge_.generations().get(accountOf(*bridge_.config()), id);
  chat::attach(request.context, generation, reply, [&] { return broker_.pendingFor(id); });
}

// Two can't work in one folder at once: the next waits for one that is stopping, and first commits what the agent of a
// killed bridge has left. The new run is known as running before it looks here, and collectLeftWork() holds the other
// before it looks for running ones.
void Runs::settleEarlierWork(const Context& context, AgentRun& run) {
  auto isUnsettled = [](const RunRecord& record) { return record.running() || isLeft(record); };
  for (const auto& earlier : registry_.all()) {
    if (earlier->id == run.id || !earlier->fits(isUnsettled)) continue;
    auto before = earlier->record();
    if (!shareWorkspace(before, run.record())) continue;
    if (isLeft(before)) {
      endLeftProcesses();  // they may still be writing
      collectLeftWork(context, *earlier, run.id);
    } else if (earlier->awaitStop(context) && !earlier->fits(&RunRecord::running)) {
      goOnAfter(before, earlier->record(), run);
    }
  }
}

// What agents had not committed when the bridge was killed. Where another one is already at work again, it goes with
// that one's changes.
void Runs::collectLeftWork(const Context& context) {
  endLeftProcesses();
  for (auto* turn : turns_) turn->endLeftTurns(context);
  for (const auto& run : registry_.all()) {
    if (run->fits(isLeft)) collectLeftWork(context, *run, "");
  }
}

void Runs::collectLeftWork(const Context& context, AgentRun& run, std::string_view next) {
  auto held = run.lifecycle.take(context);
  auto record = run.record();
  auto runs = registry_.all();
  bool isInUse = std::any_of(runs.begin(), runs.end(), [&](const auto& other) {
    return other->id != next && other->fits(&RunRecord::running) && shareWorkspace(other->record(), record);
  });
  if (!held || !isLeft(record) || isInUse) return;
  Generation told(record.cli, nullptr);  // to the AI session, where the run would seem to go on
  bindCodeAgentRuntime(bridge_, store_, told, record, {});
  auto tell = [&](std::string_view text) { told.recordText({std::string(text)}); };
  auto collected = collectChanges(bridge_, context.within(collectingTime), run, tell, record.startCommit);
  recordEvent(told, "status.changed", {.status = "stopped"});
  told.finish();
  if (!collected) bridge_.logf("[code-agent] {}: {}", run.id, collected.error().text());
  // Tried again after the next start, but for the user's checkout: by then, what is there may be their own.
  if (!collected && !worksInCheckout(record) && dirExists(record.folder())) return;
  run.update([](RunRecord& run) { run.finishedAt = Time::now(); });
  (void)persistRunManifest(*bridge_.config(), run.record());
}

}  // namespace pelora::agents
