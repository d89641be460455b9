#include "runtime/turn_runner.h"

#include "bridge/diagnostic_text.h"
#include "runtime/open_turn.h"
#include "runtime/turn_request.h"

namespace pelora::runtime {

namespace {

// A change that an agent has made with a builder tool, as a tool call of its own.
EventEnvelope runtimeBuilderToolEvent(const chat::BuilderEvent& event) {
  ToolEvent tool{.callID = newUUID(),
                 .name = "pelora." + event.name,
                 .summary = "Pelora resource updated",
                 .result = chat::resultOf(event)};
  return {.eventID = newUUID(), .kind = "tool.completed", .data = {.tool = std::move(tool)}};
}

constexpr ErrorKind cannotContinue{"cannot continue"};  // with what an earlier bridge has begun

// The outcome of a turn that the user has stopped, or that took too long. None for others, also when the bridge ends.
std::optional<Outcome> outcomeOfUnwanted(const LiveTurn& turn) {
  if (!turn.wanted.ended()) return {};
  auto cause = turn.wanted.cause();
  if (cause.is(stoppedByUser)) return Outcome{"cancelled"};
  if (!cause.is(errors::timedOut)) return {};
  return Outcome{"failed", "time_limit", "This request took longer than 8 hours and was stopped."};
}

// One turn between its adapter and the store.
class Run {
 public:
  Run(Bridge& bridge, Store& store, const LiveTurn& turn)
      : bridge_(bridge), store_(store), turn_(turn), session_(*turn.session) {}

  // Returns once nothing of the turn is left with its agent. None when the bridge ends first.
  std::optional<Outcome> carryOut(ExecutionRequest request, Beginning beginning, chat::BuilderTools& builder,
                                  Duration timeToStop);

  OutcomeFinder told;
  std::vector<EventEnvelope> notStored;  // events that have come

 private:
  Result<> work(OpenTurn& agent, ExecutionRequest request, Beginning beginning);
  Result<> open(OpenTurn& agent, ExecutionRequest request, Beginning beginning);
  Result<bool> follow(const Context& context);
  bool takeBuilderEvents(std::string_view stage);
  Result<> stop(OpenTurn& agent);
  std::optional<Outcome> outcomeOf(const Result<>& worked) const;

  Bridge& bridge_;
  Store& store_;
  const LiveTurn& turn_;
  SessionHandle& session_;
  chat::BuilderTools::Listener builderEvents_;
};

// The changes that the agent makes with builder tools. An empty queue when it has none.
chat::BuilderTools::Listener listenToBuilder(Bridge& bridge, const LiveTurn& turn, const ExecutionRequest& request,
                                             chat::BuilderTools& builder) {
  auto nothing = std::make_shared<Queue<chat::BuilderEvent>>(1);
  if (request.resourceType != "site" && request.resourceType != "design-system") return nothing;
  auto conversation = managedBuilderConversationID(request);
  auto names = fmt::format("session={} request={}", text::quote(turn.at.sessionID), text::quote(turn.requestID));
  if (conversation.empty()) {
    bridge.diagf(R"(runtime_builder_sink {} result="skipped")", names);
    return nothing;
  }
  auto listener = builder.listen(conversation);
  bridge.diagf(R"(runtime_builder_sink conversation={} {} result="registered")", text::quote(conversation), names);
  return listener;
}

std::optional<Outcome> Run::carryOut(ExecutionRequest request, Beginning beginning, chat::BuilderTools& builder,
                                     Duration timeToStop) {
  builderEvents_ = listenToBuilder(bridge_, turn_, request, builder);
  auto life = bridge_.tasks().context().until(*turn_.wanted.deadline() + 2 * timeToStop);
  OpenTurn agent(bridge_, life, timeToStop);
  return outcomeOf(work(agent, std::move(request), beginning));
}

// Until the adapter has closed the queue of its events. Fails when it can't do so by itself.
Result<> Run::work(OpenTurn& agent, ExecutionRequest request, Beginning beginning) {
  TRY(validateRequest(request, turn_.provider.instance.capabilities));
  TRY(open(agent, std::move(request), beginning));
  session_ = agent.session();
  turn_.begun.set();
  if (const auto& reference = agent.newSessionRef(); !reference.empty()) {
    auto store = [&] { return store_.setNativeSessionRef(turn_.at, reference); };
    TRY_IN("store the agent's session", keepTrying(turn_.wanted, "store an agent's session", store));
  }
  if (TRY(follow(turn_.wanted))) return {};
  if (outcomeOfUnwanted(turn_)) TRY(stop(agent));
  return fail(turn_.wanted.cause());
}

Result<> Run::open(OpenTurn& agent, ExecutionRequest request, Beginning beginning) {
  if (turn_.wanted.ended()) return fail(turn_.wanted.cause());
  TRY(store_.markTurnEffectStarted(turn_.at, turn_.requestID));
  bool mustResume = beginning == Beginning::resumed && !request.resumeCursor.empty();
  auto prepare = [&, said = request.input](ExecutionRequest& fresh) -> Result<> {
    fresh.input = said;
    fresh = TRY(withEarlierConversation(turn_.wanted, store_, turn_.at, turn_.provider.instance, std::move(fresh)));
    return {};
  };
  auto beginAnew = [&](ExecutionRequest& fresh, const Error& why) -> Result<> {
    if (mustResume) return fail(why);
    TRY(store_.setNativeSessionRef(turn_.at, {}));
    TRY(store_.appendEvent(turn_.at, progressEvent("This conversation's agent session expired, so it is continuing in "
                                                   "a fresh one. The agent is told again what was said before.")));
    return prepare(fresh);
  };
  if (!mustResume) TRY(prepare(request));
  auto opened = agent.open(turn_.wanted, *turn_.provider.adapter, std::move(request), beginAnew);
  if (!opened && mustResume) return fail(Error(opened.error().text(), cannotContinue));
  return opened;
}

// Stores what comes. True once the queue is closed, false when the context ends first.
Result<bool> Run::follow(const Context& context) {
  while (!context.ended() && waitAny(context, *session_.events, *builderEvents_)) {
    takeBuilderEvents("provider_stream");
    auto store = [&] { return store_.appendEvents(turn_.at, notStored, *session_.events); };
    auto stored = keepTrying(context, "store an answer", store);
    if (!stored && context.ended()) return false;
    const auto events = TRY(std::move(stored));
    for (const auto& event : events) {
      if (event) {
        told.add(*event);
      } else {
        bridge_.logf("AI turn {}: an event is left out: {}", turn_.requestID,
                     sanitizeManagedDiagnostic(event.error().text()));
      }
    }
    if (events.empty() && !takeBuilderEvents("stream_drain")) return true;
  }
  return false;
}

bool Run::takeBuilderEvents(std::string_view stage) {
  auto events = builderEvents_->pollAll();
  for (const auto& event : events) {
    bridge_.diagf("runtime_builder_event session={} request={} event={} stage={}", text::quote(turn_.at.sessionID),
                  text::quote(turn_.requestID), text::quote(event.name), text::quote(stage));
    notStored.push_back(runtimeBuilderToolEvent(event));
  }
  return !events.empty();
}

// Has the adapter end the turn, and stores its last events.
Result<> Run::stop(OpenTurn& agent) {
  auto answered = [this](const Result<>& answer) {
    if (answer) return turn_.stopped.set();
    bridge_.logf("AI turn {}: stop: {}", turn_.requestID, sanitizeManagedDiagnostic(answer.error().text()));
  };
  return agent.stop([this](const Context& context) { return follow(context); }, answered);
}

std::optional<Outcome> Run::outcomeOf(const Result<>& worked) const {
  bool completed = told.status() == "completed";
  if (worked && completed) return told.outcome();
  if (auto unwanted = outcomeOfUnwanted(turn_)) return unwanted;
  // Adapters may have seen the end of the bridge first, and call it a failure.
  if (turn_.wanted.ended() || isEnding(bridge_)) return completed ? told.certainOutcome() : std::nullopt;
  if (worked) return told.outcome();
  if (worked.error().is(cannotContinue)) return interrupted;
  return Outcome{"failed", "execution_failed", sanitizeManagedDiagnostic(worked.error().text())};
}

// The session has one turn at a time, and one that is being stopped ends soon.
Result<> awaitStoppedTurns(const LiveTurns& live, Store& store, const LiveTurn& next) {
  for (const auto& other : live.of(next.at.account, next.at.sessionID)) {
    bool isStopping = other.requestID != next.requestID && other.isStopping();
    if (!isStopping || !awaitStop(next.wanted, store, other) || other.ended.isSet()) continue;
    return fail(stillWorking, "The earlier answer can't be stored on this computer: {}",
                sanitizeManagedDiagnostic(store.trouble(next.at.sessionID)));
  }
  if (next.wanted.ended()) return fail(next.wanted.cause());
  return {};
}

}  // namespace

bool awaitStop(const Context& patience, Store& store, const LiveTurn& turn, bool isNoted) {
  Waiter waiter(patience.endingWith(turn.ended));
  auto watch = store.watch(turn.at.sessionID, waiter);
  auto stopped = Context(turn.stopped).onCancel([&] { waiter.wake(); });
  while (!turn.ended.isSet()) {
    bool isStoring = isNoted && store.trouble(turn.at.sessionID).empty();
    if (turn.stopped.isSet() && !isStoring) return true;
    if (!waiter.wait()) return turn.ended.isSet();
  }
  return true;
}

TurnRunner::Announced TurnRunner::announce(Admission at, std::string requestID, std::optional<Time> begunAt) {
  auto taken = begunAt ? std::max<Duration>(Time::now() - *begunAt, 0s) : 0s;
  LiveTurn turn{std::move(at), std::move(requestID), bridge_.tasks().context().within(limits_.turn - taken)};
  if (begunAt) turn.continued.emplace();
  return std::make_shared<LiveTurns::Registration>(live_, std::move(turn));
}

Result<> TurnRunner::begin(const Context& context, Announced announced, ExecutionRequest request) {
  auto begun = std::make_shared<Queue<Result<>>>(1);
  auto work = [this, begun, announced = std::move(announced), request = std::move(request)](const Context&) mutable {
    auto registration = std::move(announced);
    auto turn = registration->turn();
    auto stored = awaitStoppedTurns(live_, store_, turn);
    auto said = userMessage(request.input, request.attachments);
    if (stored) stored = store_.beginTurn(turn.at, turn.requestID, std::move(said), &request);
    begun->offer(stored);
    if (stored) carryOut(turn, std::move(request), Beginning::fresh);
  };
  TRY(bridge_.tasks().start("AI turn", std::move(work)));
  auto outcome = begun->pop(context);
  if (!outcome) return fail(context.cause());
  return *outcome;
}

void TurnRunner::carryOut(const LiveTurn& turn, ExecutionRequest request, Beginning beginning) {
  Run run(bridge_, store_, turn);
  std::optional<Outcome> outcome;
  try {
    outcome = run.carryOut(std::move(request), beginning, builder_, limits_.stop);
  } catch (...) {
    reportException("AI turn");
    outcome = Outcome{"failed", "execution_failed", "The AI runtime could not complete this request."};
  }
  if (outcome) return end(turn, *outcome, run.told, std::move(run.notStored));
  // The next bridge continues the turn, also if the agent called it ended when both were shut down.
  if (run.told.certainOutcome())
    orLog(Context(), "keep an AI turn running", store_.appendEvent(turn.at, statusEvent("running")));
}

void TurnRunner::end(const LiveTurn& turn, const Outcome& outcome, OutcomeFinder told,
                     std::vector<EventEnvelope> events) {
  for (const auto& event : events) told.add(event);
  for (auto& answer : told.unfinishedAnswer()) events.push_back(std::move(answer));
  bool isRefused = outcome.status == "failed" && told.isRefused();
  if (isRefused) events.push_back(progressEvent("The conversation can go on without the message that was refused."));
  if (!outcome.message.empty()) events.push_back(errorEvent(outcome));
  if (outcome.status != told.status()) events.push_back(statusEvent(outcome.status));
  auto store = [&]() -> Result<> {
    if (isRefused) TRY(store_.setNativeSessionRef(turn.at, {}));  // the agent keeps there what was refused
    return store_.completeTurn(turn.at, turn.requestID, isRefused ? refusedStatus : outcome.status, events);
  };
  (void)keepTrying(bridge_.tasks().context(), "store the end of a turn", store);  // else the next bridge does
}

}  // namespace pelora::runtime
