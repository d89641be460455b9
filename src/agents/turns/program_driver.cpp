#include "agents/turns/program_driver.h"

#include "agents/access/agent_facts.h"
#include "agents/turns/run_events.h"
#include "agents/worktrees/thread_workspaces.h"
#include "base/secrets.h"

namespace pelora::agents {

namespace {

// Of a program that hasn't begun, since it doesn't know the session that should go on.
constexpr ErrorKind forgottenSession{"forgotten session"};

// Finds the agent's session again at the next turn of the run's conversation. Where that has segments, one ends as soon
// as another agent answers, of whom the session would know nothing. Agents look for sessions by the folder, too. One
// under a sign-in that was lent for the run can't go on later.
std::optional<AgentSessions::Key> sessionKey(const TurnTask& task) {
  const auto& run = task.run;
  bool isRemote = run.remoteSessionID != 0;
  if (!factsOf(run.cli).capabilities.resume || (!isRemote && !isThreadTurn(run))) return {};
  if (!task.credentials->subscription.variables.empty()) return {};
  auto conversation = isRemote                       ? fmt::format("remote-{}", run.remoteSessionID)
                      : run.runtimeSegmentID.empty() ? std::to_string(run.conversationID)
                                                     : run.runtimeSegmentID;
  return AgentSessions::Key(run.account,
                            fmt::format("code-thread:{}:{}:{}", conversation, run.cli, task.folder.string()));
}

}  // namespace

Result<> ProgramDriver::run(const Context& context, const TurnTask& task) {
  auto& bridge = launcher_.bridge();
  const auto& run = task.run;
  const auto& agent = factsOf(run.cli);
  bool wantsQuestions = run.posture < PermissionPosture::automatic;
  if (agent.guard == Guard::none && wantsQuestions && !run.isAsk()) {
    return fail(notBegun, "{} can't ask for permissions here; choose Auto or Full access, or another agent",
                agent.label);
  }
  const auto& access = task.inputs->access;
  auto key = sessionKey(task);
  auto resumed = key ? sessions_.find(*key) : std::nullopt;
  auto session = resumed.value_or(AgentSessions::Session{.id = key && agent.takesSessionID ? newUUID() : ""});
  auto tools = newMCPProcessContext(run.account, run.id, "", {});  // the run's stream takes what they show
  tools.runID = run.id;
  // A hosted machine is there for nothing else, and mostly lacks what an agent needs for its sandbox.
  bool needsNoSandbox = agent.guard == Guard::sandbox && bridge.profile() == RuntimeProfile::hosted;

  CLITurn turn{.agent = run.cli,
               .access = run.isAsk()      ? CLIAccess::read
                         : needsNoSandbox ? CLIAccess::everything
                                          : CLIAccess::edit,
               .prompt = resumed ? task.prompt : task.inputs->earlier + task.prompt,
               .model = run.cliModel,
               .reasoningEffort = access.reasoningEffort,
               .serviceTier = access.serviceTier,
               .service = task.credentials->service,
               .session = session.id,
               .resume = resumed.has_value(),
               .skills = session.skills,
               .images = task.images,
               .worktree = run.folder()};
  ProgramCall call{.turn = std::move(turn),
                   .folder = task.folder,
                   .variables = buildAgentEnv(run, *task.credentials),
                   .tools = std::move(tools)};
  auto done = attempt(context, task, call, key);
  if (done || !done.error().is(forgottenSession)) return done;
  recordExpiredSession(*task.generation, task.thread);
  call.turn.prompt = task.inputs->earlier + task.prompt;
  call.turn.resume = false;
  call.turn.session = agent.takesSessionID ? newUUID() : "";
  call.turn.skills.clear();
  return attempt(context, task, call, key);
}

Result<> ProgramDriver::attempt(const Context& context, const TurnTask& task, ProgramCall& call,
                                const std::optional<AgentSessions::Key>& key) {
  auto record = [&](const AgentListener& listener, bool remembers) {
    auto session = call.turn.session.empty() ? listener.session() : call.turn.session;
    if (key) sessions_.record(*key, {session, call.turn.skills}, remembers);
  };
  const AgentListener* spoken = nullptr;  // as soon as the agent speaks: the bridge may be killed
  std::string complaints;                 // about the session, perhaps
  AgentListener::Handlers handlers{
      .text =
          [&](std::string_view text) {
            if (spoken && !spoken->session().empty()) record(*std::exchange(spoken, nullptr), true);
            task.output(text);
          },
      .progress = [&](std::string_view what) { recordProgress(*task.generation, std::string(what)); },
      .errorText = [&](std::string_view text) { call.turn.resume ? void(complaints += text) : task.output(text); }};
  AgentListener listener(context, task.run.cli, std::move(handlers));
  spoken = &listener;
  auto done = callAgentProgram(launcher_, gateway_, call, listener);
  if (!done && done.error().is(notBegun)) return done;

  // A turn that was stopped or has failed halfway can be resumed, too. Only a program that has forgotten the session
  // doesn't name it in its output. What the model has refused would stay in the session, and be refused for ever.
  bool isNamed = !listener.session().empty();
  bool remembers = done || (isNamed && (call.turn.resume || listener.hasText()));
  if (remembers || !context.ended()) record(listener, remembers && !listener.isRefused());
  bool isForgotten = call.turn.resume && !remembers && !context.ended();
  if (isForgotten) return fail(forgottenSession, "the program doesn't know the session any more");
  if (!complaints.empty()) task.output(complaints);
  return listener.outcome(done);
}

}  // namespace pelora::agents
