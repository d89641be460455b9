#include "agents/turns/adapter_driver.h"

#include "agents/access/agent_facts.h"
#include "agents/access/ruleset.h"
#include "agents/adapters/codex/codex_turn_parameters.h"
#include "agents/adapters/coding_agent.h"
#include "agents/turns/run_events.h"
#include "agents/worktrees/thread_workspaces.h"
#include "base/secrets.h"
#include "base/text.h"
#include "runtime/turn_outcome.h"

namespace pelora::agents {

namespace {

using runtime::EventEnvelope;

runtime::ExecutionRequest requestFor(const TurnTask& task, const runtime::ProviderInstance& instance) {
  const auto& run = task.run;
  const auto& access = task.inputs->access;
  runtime::ExecutionRequest request{
      .requestID = fmt::format("{}-{}", run.id, newUUID()),
      .tenantID = run.account.tenantID,
      .userID = run.account.userID,
      .logicalConversationID = fmt::format("code:{}", run.conversationID),
      .segmentID = run.runtimeSegmentID,
      .providerInstanceID = instance.id,
      .runnerID = instance.runnerID,
      .workingDirectory = task.folder,
      .profile = "automation",
      .modelID = normalizeSubscriptionCLIModel(run.cli, run.cliModel),
      .reasoningEffort = effortToName(access.reasoningEffort),
      .serviceTier = access.serviceTier,
      .permissionPosture = std::string(nameOf(run.posture)),
      .resourceType = "ai-project",
      .resourceRef = std::to_string(run.conversationID),
      .input = promptWithImages(task.prompt, task.images),  // adapters take only pictures that the service has
      .toolProfileID = "chat:code",
      .service = run.account.service,
      .worktree = run.folder(),
      .runID = run.id};
  if (run.isAsk()) request.workspaceAccess = "read-only";
  if (task.shape) task.shape(request);
  return request;
}

runtime::Admission sessionOf(const RunRecord& run) { return {run.account, run.runtimeSessionID, run.runtimeSegmentID}; }

// One turn between its adapter and those who follow the run.
class Exchange {
 public:
  Exchange(Broker& broker, const TurnTask& task, runtime::OpenTurn& turn)
      : broker_(broker), task_(task), turn_(turn), session_(turn.session()) {}

  bool isRefused() const { return outcomeFinder_.isRefused(); }

  Result<> follow(const Context& context) {
    auto working = context.child();
    if (TRY(read(working, working))) {
      working.cancel();  // what it has asked needs no answer any more
      return outcome();
    }
    TRY(turn_.stop([&](const Context& patience) { return read(patience, working); }));
    if (!isDone()) return fail(working.cause());
    return {};
  }

 private:
  bool isDone() const { return outcomeFinder_.status() == "completed"; }

  // What the agent asks waits for its answer as long as `working` lasts.
  Result<bool> read(const Context& context, const Context& working) {
    while (auto event = session_.events->pop(context)) pass(working, std::move(*event));
    return !context.ended();
  }

  void pass(const Context& working, EventEnvelope event) {
    if (working.ended() && event.kind.ends_with(".requested")) return;
    if (task_.onEvent) task_.onEvent(event);
    outcomeFinder_.add(event);
    if (event.kind == "status.changed") return;
    any_ = true;
    task_.generation->record(runtime::canonicalRuntimeFrame(event));
    const auto& [kind, data] = std::tie(event.kind, event.data);
    if (kind == "message.delta" && task_.inputs->onOutput) task_.inputs->onOutput(data.text);
    if (kind == "approval.requested") ask(working, event, &Exchange::approve);
    if (kind == "question.requested") ask(working, event, &Exchange::answer);
  }

  // Beside the reading: an agent does nothing else while its queue is full, and users take their time.
  void ask(const Context& working, const EventEnvelope& event,
           Result<> (Exchange::*resolve)(const Context& context, const runtime::EventData& data)) {
    auto asked = asking_.start("ask user", [=, this, data = event.data](const Context&) {
      auto resolved = (this->*resolve)(working, data);
      if (resolved || working.ended()) return;
      working.cancel(resolved.error().in(fmt::format("resolve {} interaction", task_.runtime)));
    });
    if (!asked) working.cancel(asked.error());
  }

  Result<> approve(const Context& context, const runtime::EventData& data) {
    if (!data.approval || text::isBlank(data.approval->requestID)) {
      return fail("runtime adapter requested approval without an ID");
    }
    const auto& call = data.approval->call;
    PermissionDecision decision;
    if (!task_.run.isAsk() || isReadOnlyTool(call.tool)) {
      decision = broker_.ask(context, asker(), call.tool, call.input);
    }
    if (context.ended()) return {};                   // a stop is no refusal, and the agent would remember one
    bool isChanged = !decision.updatedInput.empty();  // which the agent can't be told
    // Never for the session: what holds for that the broker remembers.
    return session_.turn->resolveApproval(context, {.requestID = data.approval->requestID,
                                                    .decision = decision.allowed() && !isChanged ? "allow" : "deny",
                                                    .scope = "once"});
  }

  Result<> answer(const Context& context, const runtime::EventData& data) {
    if (!data.question || text::isBlank(data.question->requestID)) {
      return fail("runtime adapter requested an answer without an ID");
    }
    const auto& question = *data.question;
    std::vector<std::string> options;
    for (const auto& option : question.options) {
      if (!text::isBlank(option.label)) options.emplace_back(text::trim(option.label));
    }
    auto answer = broker_.askUser(context, asker(), question.prompt, options).answer;
    if (context.ended()) return {};
    auto chosen = std::find_if(question.options.begin(), question.options.end(),
                               [&](const auto& option) { return text::trim(option.label) == answer; });
    if (chosen != question.options.end() && !chosen->id.empty()) answer = chosen->id;
    return session_.turn->resolveQuestion(context, {.requestID = question.requestID, .answer = answer});
  }

  Asker asker() const { return askerOf(task_.run, *task_.inputs, task_.folder); }

  Result<> outcome() const {
    if (!any_) return fail("runtime adapter returned an empty event stream");
    if (outcomeFinder_.outcome().status == "completed") return {};
    const auto& error = outcomeFinder_.error();
    if (!error) return fail("the {} stopped before finishing this turn", task_.runtime);
    return text::isBlank(*error) ? fail("{} failed", task_.runtime) : fail("{}", *error);
  }

  Broker& broker_;
  const TurnTask& task_;
  runtime::OpenTurn& turn_;
  const runtime::SessionHandle session_;

  runtime::OutcomeFinder outcomeFinder_;
  bool any_ = false;  // beside its status
  Tasks asking_;      // last: they use the others
};

}  // namespace

bool AdapterDriver::takes(const RunRecord& run) const {
  bool hasSession = !text::isBlank(run.runtimeSessionID) && !text::isBlank(run.runtimeSegmentID);
  bool hasOwnAccess = run.subscriptionNeeded || run.backendCredentialNeeded;
  // Codex can't make its sandbox there, and only ProgramDriver lets it work without one.
  if (bridge_.profile() == RuntimeProfile::hosted) return false;
  return hasSession && !hasOwnAccess && !run.isInContainer();
}

Result<> AdapterDriver::check(const RunRecord& run) const {
  if (run.cli != "codex" || run.isAsk()) return {};
  return checkCodexPosture({.permissionPosture = std::string(nameOf(run.posture))});
}

Result<> AdapterDriver::run(const Context& context, const TurnTask& task) {
  const auto& run = task.run;
  const auto& label = factsOf(run.cli).product;
  auto place = task.folder == fs::path(run.workspace) ? "thread checkout" : "thread worktree";
  recordProgress(*task.generation,
                 fmt::format("Launching {} in the {}", label, task.place.empty() ? place : task.place));

  runtime::OpenTurn turn(bridge_, Context(), times_.stop);
  auto worked = begin(context, task, turn);
  bool isStopped = context.ended();  // then it may have done something, even if it hasn't begun for us
  if (!worked && !isStopped) return fail(notBegun, "{}", worked.error().text());
  if (worked) {
    recordProgress(*task.generation, fmt::format("{} started. Waiting for its first activity", label));
    Exchange exchange(broker_, task, turn);
    worked = exchange.follow(context);
    if (!worked && exchange.isRefused()) remember({}, task);  // the agent keeps there what was refused
  }
  if (turn.letGo(times_.leave)) return worked;
  return fail(stillWorks, "{} could not be stopped yet, and may still work in {}", label, task.folder.string());
}

Result<> AdapterDriver::begin(const Context& context, const TurnTask& task, runtime::OpenTurn& turn) {
  const auto& run = task.run;
  auto provider = TRY_IN(fmt::format("resolve {} runtime adapter", run.cli),
                         providers_.resolve(context, providerInstanceOf(run.cli)));
  auto request = requestFor(task, provider.instance);
  TRY(runtime::validateRequest(request, provider.instance.capabilities));
  const bool remembers = isThreadTurn(run);
  if (remembers) request.resumeCursor = store_.nativeSessionRef(context, sessionOf(run)).value_or("");
  auto tellEarlier = [&](runtime::ExecutionRequest& fresh) {
    fresh.earlierConversation = task.inputs->earlier.size();
    fresh.input.insert(0, task.inputs->earlier);
  };
  if (request.resumeCursor.empty()) tellEarlier(request);
  auto beginAnew = [&](runtime::ExecutionRequest& fresh, const Error& why) -> Result<> {
    bridge_.diagf("code_thread_resume_failed conversation={} error={}", run.conversationID, text::quote(why.text()));
    recordExpiredSession(*task.generation, task.thread);
    tellEarlier(fresh);
    return {};
  };
  TRY(turn.open(context, *provider.adapter, std::move(request), beginAnew));
  if (remembers && !turn.newSessionRef().empty()) remember(turn.newSessionRef(), task);
  return {};
}

void AdapterDriver::remember(const std::string& sessionRef, const TurnTask& task) {
  auto stored = store_.setNativeSessionRef(sessionOf(task.run), sessionRef);
  if (stored) return;
  bridge_.diagf("code_thread_native_session_persist conversation={} error={}", task.run.conversationID,
                text::quote(stored.error().text()));
  recordProgress(*task.generation, fmt::format("This {} could not save its agent session, so the next turn will start "
                                               "fresh. The agent may not remember this turn.",
                                               task.thread));
}

}  // namespace pelora::agents
