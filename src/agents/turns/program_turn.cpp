#include "agents/turns/program_turn.h"

#include "agents/managed/output_tail.h"
#include "agents/managed/run_tool_context.h"
#include "agents/runs/agent_output.h"
#include "agents/runs/run_events.h"
#include "agents/runs/turn_folder.h"
#include "base/secrets.h"

namespace pelora::agents {

namespace {

// By which the agent's session is found at the next turn of the run's conversation. An agent knows its sessions by the
// folder, too. One under another sign-in goes with that.
std::optional<AgentSessions::Key> sessionKey(const Config& config, const TurnTask& task) {
  const auto& run = task.run;
  bool canResume = run.cli == "claude" || run.cli == "codex";
  if (!canResume || run.location.empty() || run.conversationID == 0) return {};
  if (!task.credentials->subscription.variables.empty()) return {};
  return AgentSessions::Key(accountOf(config),
                            fmt::format("code-thread:{}:{}:{}", run.conversationID, run.cli, task.folder.string()));
}

}  // namespace

// Passes on what the program says. The error output of codex is about itself, and only of interest when it fails.
class ProgramTurn::Listener {
 public:
  explicit Listener(const TurnTask& task) : task_(task), output_(task.run.cli) {}

  void hear(std::string_view line) {
    auto said = output_.read(line);
    text_ += said.text;
    if (!said.session.empty()) session_ = said.session;
    if (said.progress.empty()) return;
    passOn();
    recordProgress(*task_.generation, said.progress);
  }

  void passOn() {
    if (text_.empty()) return;
    spoke_ = true;
    task_.output(std::exchange(text_, {}));
  }

  void hearError(std::string_view line) {
    auto text = std::string(line) + "\n";
    task_.run.cli == "codex" ? tail_.add(text) : task_.output(text);
  }

  void hearFailure() {
    if (auto tail = tail_.text(); !tail.empty()) task_.output(tail);
  }

  const std::string& session() const { return session_; }
  bool spoke() const { return spoke_; }

 private:
  const TurnTask& task_;
  AgentOutput output_;
  OutputTail tail_;
  std::string session_, text_;
  bool spoke_ = false;
};

Result<> ProgramTurn::run(const Context& context, const TurnTask& task) {
  auto& bridge = launcher_.bridge();
  const auto& run = task.run;
  const auto& access = task.order->access;
  auto key = sessionKey(*bridge.config(), task);
  auto resumed = key ? sessions_.find(*key, {}) : std::nullopt;
  auto folder = TRY(makeTurnFolder());
  auto mode = launcher_.resolveCLILaunch(context, run.cli);
  auto told = newMCPProcessContext(run.id, "", {});  // the run's stream takes what the tools show
  told.runID = run.id;
  auto tools = TRY(toolServer(bridge, mode, folder.path(), told));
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
               .images = task.images,
               .tools = tools.command};
  Listener listener(task);
  auto done = runAgentProgram(launcher_, context,
                              {.agent = run.cli,
                               .folder = task.folder,
                               .invocation = cliInvocation(turn),
                               .variables = buildAgentEnv(run, *task.credentials),
                               .output = [&](std::string_view line) { listener.hear(line); },
                               .errorOutput = [&](std::string_view line) { listener.hearError(line); },
                               .caughtUp = [&] { listener.passOn(); }});
  if (!done && !context.ended()) listener.hearFailure();
  if (!key) return done;
  auto session = turn.session.empty() ? listener.session() : turn.session;
  if (done && !session.empty()) {
    sessions_.keep(*key, {session, ""});
  } else if (!done && !context.ended() && !listener.spoke()) {
    sessions_.drop(*key, session);  // the program may have forgotten it
  }
  return done;
}

}  // namespace pelora::agents
