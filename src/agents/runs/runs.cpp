#include "agents/runs/runs.h"

#include "agents/runs/discard.h"
#include "agents/runs/promote.h"
#include "agents/runs/retained_workspace.h"
#include "agents/runs/run_changes.h"
#include "agents/runs/run_manifests.h"
#include "agents/runs/run_patch.h"
#include "agents/runs/run_request.h"
#include "agents/turns/run_events.h"
#include "agents/worktrees/thread_workspaces.h"
#include "agents/worktrees/worktrees.h"
#include "base/json_object.h"
#include "base/text.h"
#include "chat/chat_streams.h"
#include "http/replies.h"

namespace pelora::agents {

namespace {

constexpr std::size_t longestRequest = 70 << 20;  // pictures are in it

struct InspectedRun {
  RunRecord run;
  RetainedWorkspace workspace;

  void members(auto&& json) {
    run.members(json);
    json("workspaceFingerprint", workspace.fingerprint, json::OmitEmpty);
    json("workspaceProgressJSON", workspace.progress, json::OmitEmpty);
  }
};

}  // namespace

Runs::Runs(Bridge& bridge, Launcher& launcher, Broker& broker, chat::Answers& answers, runtime::Store& store,
           AgentDrivers drivers)
    : bridge_(bridge),
      launcher_(launcher),
      broker_(broker),
      answers_(answers),
      store_(store),
      drivers_(std::move(drivers)) {
  moveToPlainPath(*bridge.config());
  orLog("git settings for worktrees", writeGitSettings(*bridge.config()));
  restoreCodeAgentRuns(*bridge.config(), registry_);
}

Room Runs::room() {
  Room room;
  room.answer("POST", "/code-agent/run", http::with(&Runs::handleRun, *this));
  room.answer("GET", "/code-agent/runs", http::with(&Runs::handleRuns, *this));
  room.answer("GET", "/code-agent/patch", http::with(&Runs::handlePatch, *this));
  room.answer("POST", "/code-agent/stop", http::with(&Runs::handleStop, *this));
  auto attach = http::with(&Runs::handleAttach, *this);
  room.answer("GET", "/code-agent/attach", http::until(bridge_.shutdownRequested(), attach));
  addDiscardRoute(room, bridge_, registry_);
  if (bridge_.profile() != RuntimeProfile::hosted) addPromoteRoute(room, bridge_, registry_);
  room.run("left worktrees", [this](const Context& context) {
    files::removeLeftovers(worktreesFolder(*bridge_.config()), Draft::prefix);
    collectAllLeftWork(context);
    removeOldWorktrees(bridge_, context, registry_);
  });
  room.run("left containers", [this](const Context& context) {
    launcher_.awaitLoginShell(context);  // it knows where their engines are
    collectFromContainers(context);
  });
  room.run("old worktrees", [this](const Context& context) {
    while (context.sleep(24h)) removeOldWorktrees(bridge_, context, registry_);
  });
  return room;
}

Result<> Runs::start(const Context& life, std::shared_ptr<AgentRun> run) {
  if (auto record = run->record(); isThreadTurn(record)) {
    auto inputs = *run->inputs();
    inputs.earlier = conversationBefore(store_, record);
    run->setInputs(std::move(inputs));
  }
  std::vector<runtime::EventEnvelope> asked;
  asked.push_back(runEvent("message.completed", {.text = run->record().task, .role = "user"}));
  return start(life, run, std::move(asked),
               [this, run](const Context& context, const std::shared_ptr<Generation>& generation) {
                 return workOnRun(bridge_, drivers_, context, run, generation);
               });
}

Result<> Runs::start(const Context& life, std::shared_ptr<AgentRun> run, std::vector<runtime::EventEnvelope> first,
                     Work work) {
  auto before = run->record();
  auto context = run->begin(life);
  auto takeBack = [&] {
    before.running() ? registry_.remove(run->id) : run->update([&](RunRecord& record) { record = before; });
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
      launcher_.awaitLoginShell(working);  // it has the tools that the project's commands need
      awaitEarlierRuns(working, *run, *generation);
      // For packages, too. The user may still look at what recent runs have made, or have started it there.
      for (auto [room, age] : {std::pair(4ull << 30, Duration(24h)), std::pair(1ull << 30, Duration(10min))}) {
        if (hasLittleRoom(*bridge_.config(), room)) removeOldWorktrees(bridge_, working.within(1min), registry_, age);
      }
      return work(working, generation);
    });
    removeUnused(bridge_, own, registry_, run->record().worktreeDir);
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
  auto run = registry_.get(text::trimmed(runID));  // whoever is signed in
  if (!run) return {};
  auto record = run->record();
  if (!record.running()) return {};
  return askerOf(record, *run->inputs(), projectFolderOf(bridge_.context(), record));
}

std::shared_ptr<AgentRun> Runs::find(std::string_view id) const {
  return registry_.get(accountOf(*bridge_.config()), text::trimmed(id));
}

void Runs::handleRun(http::Request& request, http::ResponseWriter& reply) {
  auto body = http::readJSON<RunRequest>(request, longestRequest);
  if (!body) return http::writeError(reply, 400, "bad JSON: " + body.error().text());
  auto mode = body->isAsk() ? "ask" : "edit";
  auto run = newRun(launcher_, request.context, registry_, std::move(*body));
  if (!run) return http::writeError(reply, run.error().is(tooManyRuns) ? 429 : 400, run.error().text());
  auto record = (*run)->record();
  auto started = start(bridge_.context(), *run);
  if (!started) return http::writeError(reply, started.error().is(errors::exists) ? 409 : 503, started.error().text());
  http::writeJSON(
      reply, 200,
      json::object("id", record.id, "branch", record.branch, "baseBranch", record.baseBranch, "cli", record.cli,
                   "state", record.state, "conversationId", record.conversationID, "mode", mode));
}

void Runs::handleRuns(http::Request& request, http::ResponseWriter& reply) {
  auto id = request.parameter("inspectRunId");
  if (id.empty()) {
    const auto account = accountOf(*bridge_.config());
    // One after the other: getting the memory for copies of a thousand takes longer than writing their text.
    reply.headers().set("Content-Type", "application/json");
    (void)reply.write(R"({"runs":[)");
    std::string_view between;
    for (const auto& run : registry_.newestFirst()) {
      auto record = run->record();
      if (record.account != account) continue;
      (void)reply.write(fmt::format("{}{}", std::exchange(between, ","), json::encode(record)));
    }
    return void(reply.write("]}\n"));
  }
  auto run = find(id);
  if (!run) return http::writeError(reply, 404, "run not found");
  collectLeftWork(request.context, *run);
  auto held = run->lifecycle.take(request.context);  // nobody goes on in its workspace meanwhile
  if (!held) return;                                 // the client has left
  InspectedRun inspected{run->record(), {}};
  if (!inspected.run.running() && inspected.run.state != RunState::error) {
    auto workspace = inspectAutomationWorkspace(*bridge_.config(), request.context, inspected.run);
    if (!workspace) return http::writeError(reply, 409, "The stopped workspace could not be inspected");
    inspected.workspace = std::move(*workspace);
  }
  http::writeJSON(reply, 200, json::object("runs", std::array{std::move(inspected)}));
}

void Runs::handlePatch(http::Request& request, http::ResponseWriter& reply) {
  auto found = find(request.parameter("runId"));
  if (!found) return http::writeError(reply, 404, "run not found");
  auto run = found->record();
  bool hasBegun = !run.worktreeDir.empty() && !text::isBlank(run.baseBranch);
  if (!hasBegun) return http::writeJSON(reply, 200, json::object("patch", ""));
  auto patch = patchOf(*bridge_.config(), request.context, run);
  if (patch) return http::writeJSON(reply, 200, json::object("patch", *patch));
  http::writeJSON(reply, 200, json::object("patch", "", "error", patch.error().text()));
}

// The id may also be that of a chat with an agent.
void Runs::handleStop(http::Request& request, http::ResponseWriter& reply) {
  auto named = http::readJSON<NamedRun>(request);
  if (!named) return http::writeError(reply, 400, "bad JSON: " + named.error().text());
  std::string id(text::trim(named->runID));
  auto run = find(id);
  if (run) return http::writeJSON(reply, 200, json::object("stopped", stopCodeAgentRun(request.context, *run)));
  auto account = accountOf(*bridge_.config());
  if (!bridge_.generations().get(account, id)) return http::writeError(reply, 404, "run not found");
  http::writeJSON(reply, 200, json::object("stopped", bridge_.generations().cancel(account, id)));
}

void Runs::handleAttach(http::Request& request, http::ResponseWriter& reply) {
  std::string id(text::trim(request.parameter("runId")));
  auto generation = bridge_.generations().get(accountOf(*bridge_.config()), id);
  chat::attach(request.context, generation, reply, [&] { return broker_.pendingFor(id); });
}

}  // namespace pelora::agents
