#include "runtime/execution_authorization.h"
#include "runtime/turns.h"

// What becomes of turns that an earlier bridge left running: they end as their events say, are continued once, or end
// as interrupted.
namespace pelora::runtime {

namespace {

// Agents may remember a call that waited for permission as aborted, which their models would take for the user's no.
constexpr std::string_view continuation =
    "The previous run was interrupted. Check what is already done and finish the request without repeating it. A tool "
    "call that was aborted or interrupted has not been refused: make it again if it is still needed.";

// Agents remember only whole messages.
constexpr std::string_view alreadySaid =
    "\n\nThe user has already got the beginning of your answer, which follows here. Write only the rest, from the "
    "sentence on that broke off:\n\n";

// Whether the turn can be continued. An agent that has sent no event may never have got the request, and would continue
// an earlier one. A turn that has crashed one bridge shall not crash the next ones.
bool canContinue(const AbandonedTurn& abandoned, const OutcomeFinder& told, const LiveTurn& turn) {
  bool known = !abandoned.turn.effectStarted || !told.isEmpty();
  return abandoned.request && !abandoned.audit && known && abandoned.turn.recoveries == 0 && !turn.wanted.ended();
}

}  // namespace

void Turns::recover(const Context& context) {
  auto abandoned = keepTrying(context, "find interrupted turns", [&] { return store_.abandonedTurns(context); });
  if (!abandoned) return;
  std::vector<std::pair<AbandonedTurn, TurnRunner::Announced>> turns;
  for (auto& turn : *abandoned) {
    auto announced = runner_.announce(turn.at, turn.turn.requestID, turn.turn.startedAt);
    turns.emplace_back(std::move(turn), std::move(announced));
  }
  leftTurnsAreLive_.set();
  Tasks tasks(context);
  for (auto& [turn, announced] : turns) {
    auto work = [this, &turn, &announced](const Context&) {
      continueTurn(turn, *announced);
      announced.reset();
    };
    if (!tasks.start("AI turn", work)) work(context);
  }
  tasks.finish(Context());
}

void Turns::continueTurn(const AbandonedTurn& abandoned, LiveTurns::Registration& registration) {
  const auto& context = bridge_.tasks().context();
  auto read = keepTrying(context, "read an interrupted turn", [&] { return readOutcome(context, abandoned); });
  if (!read) return;
  auto& told = *read;
  const auto begun = told.unfinishedAnswer();
  for (const auto& answer : begun) {
    if (store_.appendEvent(abandoned.at, answer)) told.add(answer);
  }
  if (abandoned.turn.stopped) return runner_.end(registration.turn(), {"cancelled"}, told);
  if (auto ended = told.certainOutcome()) return runner_.end(registration.turn(), *ended, told);

  auto request = requestToContinue(abandoned, told, registration);
  auto turn = registration.turn();
  if (request) {
    for (const auto& answer : begun) request->input.append(alreadySaid).append(answer.data.text);
    auto beginning = abandoned.turn.effectStarted ? Beginning::resumed : Beginning::fresh;
    return runner_.carryOut(turn, std::move(*request), beginning);
  }
  bridge_.logf("AI turn {} doesn't go on: {}", turn.requestID, request.error().text());
  bool stopped = turn.wanted.ended() && turn.wanted.cause().is(stoppedByUser);
  if (!stopped && isEnding(bridge_)) return;
  runner_.end(turn, stopped ? Outcome{"cancelled"} : interrupted, told);
}

Result<OutcomeFinder> Turns::readOutcome(const Context& context, const AbandonedTurn& abandoned) {
  const auto& at = abandoned.at;
  OutcomeFinder told;
  for (auto after = abandoned.turn.firstSequence - 1;;) {
    auto events = TRY(store_.readEvents(context, at.account, at.sessionID, after, 500, 1 << 20));
    if (events.empty()) return told;
    for (const auto& event : events) told.add(event);
    after = events.back().sequence;
  }
}

// An agent that may have got the request never gets it again: it is asked to finish what it remembers.
Result<ExecutionRequest> Turns::requestToContinue(const AbandonedTurn& abandoned, const OutcomeFinder& told,
                                                  LiveTurns::Registration& registration) {
  if (!canContinue(abandoned, told, registration.turn())) return fail("nobody knows how far it has come");
  const auto& at = abandoned.at;
  const auto& requestID = abandoned.turn.requestID;
  auto wanted = registration.turn().wanted;
  auto request = *abandoned.request;
  request.service = at.account.service;
  if (accountOf(*bridge_.config()) != at.account) return fail("its user has signed out");
  auto reference = TRY(store_.nativeSessionRef(wanted, at));
  if (abandoned.turn.effectStarted) {
    if (reference.empty()) return fail("its agent can't be asked how far it has come");
    request.input = continuation;
    request.attachments.clear();
  }
  auto goingOn = progressEvent("Pelora was restarted and is going on with this request.");
  auto takeOver = [&] { return store_.takeOverTurn(at, requestID, goingOn); };
  TRY(keepTrying(wanted, "take over an interrupted turn", takeOver));
  registration.turn().continued->set();
  auto provider = TRY(adapters_.resolve(wanted, request.providerInstanceID));
  if (!provider.instance.ready()) return fail("its provider is not ready");
  TRY(authorizeExecution(wanted, bridge_, at.account, request.permissionPosture));
  if (provider.instance.capabilities.resume) request.resumeCursor = std::move(reference);
  auto count = [&] { return store_.countRecovery(at, requestID); };
  TRY(keepTrying(wanted, "count a turn's recovery", count));
  registration.setProvider(std::move(provider));
  return request;
}

}  // namespace pelora::runtime
