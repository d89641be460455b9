#include "agents/turns/program_turn.h"

#include "agents/turns/run_events.h"
#include "base/secrets.h"

namespace pelora::agents {

namespace {

// By which the agent's session is found at the next turn of the run's conversation. An agent knows its sessions by the
// folder, too. One under another sign-in goes with that.
std::optional<AgentSessions::Key> sessionKey(const TurnTask& task) {
  const auto& run = task.run;
  bool canResume = run.cli == "claude" || run.cli == "codex";
  if (!canResume || run.location.empty() || run.conversationID == 0) return {};
  if (!task.credentials->subscription.variables.empty()) return {};
  return AgentSessions::Key(run.account,
                            fmt::format("code-thread:{}:{}:{}", run.conversationID, run.cli, task.folder.string()));
}

}  // namespace

Result<> ProgramTurn::run(const Context& context, const TurnTask& task) {
  auto& bridge = launcher_.bridge();
  const auto& run = task.run;
  const auto& access = task.order->access;
  auto key = sessionKey(task);
  auto resumed = key ? sessions_.find(*key, {}) : std::nullopt;
  auto tools = newMCPProcessContext(run.account, run.id, "", {});  // the run's stream takes what they show
  tools.runID = run.id;
  // Such a machine is there for nothing else, and mostly lacks what codex makes its sandbox of. Claude asks there, too.
  bool needsNoSandbox = run.cli == "codex" && bridge.profile() == RuntimeProfile::hosted;

  CLITurn turn{.agent = run.cli,
               .access = task.isReadOnly() ? CLIAccess::read
                         : needsNoSandbox  ? CLIAccess::everything
                                           : CLIAccess::edit,
               .prompt = task.prompt,
               .model = run.cliModel,
               .reasoningEffort = access.reasoningEffort,
               .serviceTier = access.serviceTier,
               .openRouter = task.credentials->openRouter,
               .session = resumed.value_or(key && run.cli == "claude" ? newUUID() : ""),
               .resume = resumed.has_value(),
               .images = task.images};
  auto tell = [&](std::string_view what) { recordProgress(*task.generation, std::string(what)); };
  AgentListener listener(context, run.cli, {.text = task.output, .progress = tell});
  auto done = callAgentProgram(launcher_, gateway_,
                               {.turn = turn,
                                .folder = task.folder,
                                .variables = buildAgentEnv(run, *task.credentials),
                                .tools = std::move(tools)},
                               listener);
  if (!done && done.error().is(notBegun)) return done;
  // A turn that was stopped or has failed halfway is remembered, too. A session that the program has forgotten, it
  // complains about but doesn't name.
  bool remembers = done || (listener.hasSpoken() && !listener.session().empty());
  if (key && (remembers || !context.ended())) {
    auto session = turn.session.empty() ? listener.session() : turn.session;
    sessions_.settle(*key, {session, ""}, remembers, false);
  }
  return listener.outcome(done);
}

}  // namespace pelora::agents
