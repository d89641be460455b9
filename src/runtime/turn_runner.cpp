#include "runtime/turn_runner.h"

#include "base/text.h"
#include "bridge/diagnostic_text.h"
#include "runtime/protocol/builder_conversation.h"
#include "runtime/turn_request.h"

namespace pelora::runtime {

namespace {

// Something that an agent has changed with a builder tool, as a tool call of its own.
EventEnvelope runtimeBuilderToolEvent(const chat::BuilderEvent& event) {
  ToolEvent tool{.callID = newUUID(),
                 .name = "pelora." + event.name,
                 .summary = "Pelora resource updated",
                 .result = chat::resultOf(event)};
  return {.eventID = newUUID(), .kind = "tool.completed", .data = {.tool = std::move(tool)}};
}

// One turn between its adapter and the store.
class Run {
 public:
  Run(Bridge& bridge, Store& store, const LiveTurn& turn, Duration timeToStop)
      : bridge_(bridge),
        store_(store),
        turn_(turn),
        timeToStop_(timeToStop),
        life_(bridge.tasks().context().until(*turn.wanted.deadline() + 2 * timeToStop)) {}
  ~Run() { letGo(); }

  // None when the bridge ends first.
  std::optional<Outcome> carryOut(ExecutionRequest request, Beginning beginning, chat::BuilderTools& builder);

 private:
  Result<> work(ExecutionRequest request, Beginning beginning);
  Result<SessionHandle> open(ExecutionRequest request, Beginning beginning);
  Result<bool> follow(const Context& context);
  Result<> storeBuilderEvents(std::string_view stage);
  bool isStored(const Result<EventEnvelope>& event);
  void look(const Result<EventEnvelope>& event);
  Result<> stop();
  void letGo();
  std::optional<Outcome> outcomeOf(const Result<>& worked) const;
  Outcome outcomeOfEvents() const;

  Bridge& bridge_;
  Store& store_;
  const LiveTurn& turn_;
  const Duration timeToStop_;
  const Context life_;  // of the turn, for its adapter
  std::shared_ptr<EventQueue> events_;
  chat::BuilderTools::Listener builderEvents_;

  // What the adapter has told.
  bool any_ = false, answer_ = false, error_ = false;
  std::string status_;
};

// The events of what the agent changes with builder tools. An empty queue when it has none.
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

std::optional<Outcome> Run::carryOut(ExecutionRequest request, Beginning beginning, chat::BuilderTools& builder) {
  builderEvents_ = listenToBuilder(bridge_, turn_, request, builder);
  auto outcome = outcomeOf(work(std::move(request), beginning));
  if (outcome) outcome->toldByAdapter = outcome->status == status_;
  return outcome;
}

// Until the adapter has closed the queue of its events. Fails when it can't do so by itself.
Result<> Run::work(ExecutionRequest request, Beginning beginning) {
  TRY(validateRequest(request, turn_.provider.instance.capabilities));
  auto known = request.resumeCursor;
  auto session = TRY(open(std::move(request), beginning));
  events_ = session.events;
  const auto& reference = session.nativeSessionRef;
  if (!reference.empty() && reference != known) {
    TRY_IN("store the agent's session", store_.setNativeSessionRef(turn_.at, reference));
  }
  if (!events_ || TRY(follow(turn_.wanted))) return {};
  if (outcomeOfUnwanted(turn_)) TRY(stop());
  return fail(turn_.wanted.cause());
}

Result<SessionHandle> Run::open(ExecutionRequest request, Beginning beginning) {
  auto giveUp = turn_.wanted.onCancel([this] { life_.cancel(); });  // nobody can stop a session that isn't there yet
  if (turn_.wanted.ended()) return fail(turn_.wanted.cause());
  TRY(store_.markTurnEffectStarted(turn_.at, turn_.requestID));
  auto& adapter = *turn_.provider.adapter;
  if (!request.resumeCursor.empty()) {
    auto resumed = adapter.resume(life_, request);
    if (resumed || beginning == Beginning::resumed || life_.ended()) return resumed;
    EventEnvelope forgotten{.eventID = newUUID(), .kind = "progress.updated"};
    forgotten.data.summary =
        "This conversation's agent session expired, so it is continuing in a fresh one. Earlier turns are no longer "
        "in the agent's context.";
    TRY(store_.appendEvent(turn_.at, std::move(forgotten)));
    request.resumeCursor.clear();
  }
  request.input = TRY(withEarlierConversation(life_, store_, turn_.at, request));
  return adapter.start(life_, request);
}

// Stores what comes. True once the queue is closed, false when the context ends first.
Result<bool> Run::follow(const Context& context) {
  while (!context.ended() && waitAny(context, *events_, *builderEvents_)) {
    TRY(storeBuilderEvents("provider_stream"));
    if (!events_->ready()) continue;
    auto stored = TRY_IN("store the answer", store_.appendEvents(turn_.at, *events_));
    for (const auto& event : stored) look(event);
    if (!stored.empty()) continue;
    TRY(storeBuilderEvents("stream_drain"));
    return true;
  }
  return false;
}

Result<> Run::storeBuilderEvents(std::string_view stage) {
  auto told = builderEvents_->pollAll();
  if (told.empty()) return {};
  EventQueue events(told.size());
  for (const auto& event : told) {
    bridge_.diagf("runtime_builder_event session={} request={} event={} stage={}", text::quote(turn_.at.sessionID),
                  text::quote(turn_.requestID), text::quote(event.name), text::quote(stage));
    events.offer(runtimeBuilderToolEvent(event));
  }
  for (const auto& event : TRY_IN("store what has changed", store_.appendEvents(turn_.at, events))) isStored(event);
  return {};
}

bool Run::isStored(const Result<EventEnvelope>& event) {
  if (event) return true;
  bridge_.logf("AI turn {}: an event is left out: {}", turn_.requestID,
               sanitizeManagedDiagnostic(event.error().text()));
  return false;
}

void Run::look(const Result<EventEnvelope>& event) {
  if (!isStored(event)) return;
  any_ = true;
  if (event->kind == "status.changed") status_ = text::lower(text::trim(event->data.status));
  if (event->kind == "error") error_ = true;
  if (event->kind == "message.completed" && event->data.role != "user") answer_ = true;
}

// Has the adapter end the turn, and stores its last words.
Result<> Run::stop() {
  Tasks asking(bridge_.tasks().context());  // beside the reading, as the adapter may wait for room in its queue
  auto ask = [&](const Context& context) {
    auto stopped = turn_.provider.adapter->stop(context.within(timeToStop_), turn_.at.segmentID);
    if (stopped) return;
    bridge_.logf("AI turn {}: stop: {}", turn_.requestID, sanitizeManagedDiagnostic(stopped.error().text()));
  };
  TRY(asking.start("stop AI turn", ask));
  TRY(follow(life_.within(2 * timeToStop_)));
  return {};
}

// An agent does nothing else while its queue is full.
void Run::letGo() {
  life_.cancel();
  if (!events_) return;
  auto patience = bridge_.tasks().context().within(timeToStop_);
  while (!patience.ended() && waitAny(patience, *events_) && !events_->pollAll().empty()) {
  }
}

std::optional<Outcome> Run::outcomeOf(const Result<>& worked) const {
  bool completed = worked && status_ == "completed";
  if (!completed && turn_.wanted.ended()) return outcomeOfUnwanted(turn_);
  if (!completed && isEnding(bridge_)) return {};
  if (worked) return outcomeOfEvents();
  return Outcome{"failed", "execution_failed", sanitizeManagedDiagnostic(worked.error().text())};
}

// The last status counts, as an agent may have called itself idle in between.
Outcome Run::outcomeOfEvents() const {
  if (!any_) return {"failed", "execution_failed", "runtime adapter returned an empty event stream"};
  for (std::string_view status : {"completed", "failed", "interrupted", "cancelled"}) {
    if (status_ == status) return {status_};
  }
  if (status_ == "canceled" || status_ == "stopped") return {"cancelled"};
  if (answer_ && !error_) return {"completed"};
  return {"failed", "execution_failed", "the runtime stopped before finishing this turn"};
}

EventEnvelope errorEvent(const Outcome& outcome) {
  return {.eventID = newUUID(), .kind = "error", .data = {.message = outcome.message, .code = outcome.code}};
}

}  // namespace

std::optional<Outcome> outcomeOfUnwanted(const LiveTurn& turn) {
  auto cause = turn.wanted.cause();
  if (cause.is(stoppedByUser)) return Outcome{"cancelled"};
  if (!cause.is(errors::timedOut)) return {};
  return Outcome{"failed", "time_limit", "This request took longer than 8 hours and was stopped."};
}

TurnRunner::Turn TurnRunner::announce(Admission at, std::string requestID, Time startedAt) {
  auto taken = std::max<Duration>(Time::now() - startedAt, 0s);
  LiveTurn turn{std::move(at), std::move(requestID), bridge_.tasks().context().within(limits_.turn - taken)};
  return std::make_shared<LiveTurns::Stay>(live_, std::move(turn));
}

Result<> TurnRunner::begin(const Context& context, Turn turn, ExecutionRequest request) {
  auto begun = std::make_shared<Queue<Result<>>>(1);
  auto work = [this, begun, turn = std::move(turn), request = std::move(request)](const Context&) mutable {
    auto stay = std::move(turn);
    auto live = stay->turn();
    auto stored = store_.beginTurn(live.at, live.requestID, userMessage(saidBy(request)), &request);
    begun->offer(stored);
    if (stored) carryOut(live, std::move(request), Beginning::fresh);
  };
  TRY(bridge_.tasks().start("AI turn", std::move(work)));
  auto outcome = begun->pop(context);
  if (!outcome) return fail(context.cause());
  return *outcome;
}

void TurnRunner::carryOut(const LiveTurn& turn, ExecutionRequest request, Beginning beginning) {
  std::optional<Outcome> outcome;
  try {
    outcome = Run(bridge_, store_, turn, limits_.stop).carryOut(std::move(request), beginning, builder_);
  } catch (...) {
    reportException("AI turn");
    outcome = Outcome{"failed", "execution_failed", "The AI runtime could not complete this request."};
  }
  if (outcome) end(turn, *outcome);
}

void TurnRunner::end(const LiveTurn& turn, const Outcome& outcome) {
  std::vector<EventEnvelope> events;
  if (!outcome.message.empty()) events.push_back(errorEvent(outcome));
  if (!outcome.toldByAdapter) {
    events.push_back({.eventID = newUUID(), .kind = "status.changed", .data = {.status = outcome.status}});
  }
  for (Duration pause = 100ms;; pause = std::min<Duration>(2 * pause, 1min)) {
    auto stored = store_.completeTurn(turn.at, turn.requestID, outcome.status, events);
    if (stored || stored.error().is(errors::notFound)) return;
    bridge_.logf("AI turn {}: store its end: {}", turn.requestID, stored.error().text());
    if (!bridge_.tasks().context().sleep(pause)) return;
  }
}

}  // namespace pelora::runtime
