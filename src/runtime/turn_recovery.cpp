#include "runtime/execution_authorization.h"
#include "runtime/turns.h"

// What happens to turns that an earlier bridge left running: they go on once, or are told to be interrupted.
namespace pelora::runtime {

namespace {

constexpr std::string_view continuation =
    "The previous run was interrupted. Check what is already done and finish the request without repeating it.";

const Outcome interrupted = {"interrupted", "bridge_restarted",
                             "Pelora was restarted before this request was finished."};

// Whether anybody can know how to go on. What has crashed one bridge shall not crash the next ones.
bool canGoOn(const AbandonedTurn& abandoned, const LiveTurn& turn) {
  return abandoned.request && !abandoned.audit && abandoned.turn.recoveries == 0 && !turn.wanted.ended();
}

}  // namespace

void Turns::recover(const Context& context) {
  auto abandoned = store_.abandonedTurns(context);
  for (Duration pause = 1s; !abandoned && context.sleep(pause); pause = std::min<Duration>(2 * pause, 1min)) {
    bridge_.logf("find interrupted AI turns: {}", abandoned.error().text());
    abandoned = store_.abandonedTurns(context);
  }
  if (!abandoned) return;
  std::vector<std::pair<AbandonedTurn, TurnRunner::Turn>> turns;
  for (auto& turn : *abandoned) {
    auto announced = runner_.announce(turn.at, turn.turn.requestID, turn.turn.startedAt);
    turns.emplace_back(std::move(turn), std::move(announced));
  }
  Tasks tasks(context);
  for (auto& [turn, announced] : turns) {
    auto work = [this, &turn, &announced](const Context&) {
      goOn(turn, *announced);
      announced.reset();
    };
    if (!tasks.start("AI turn", work)) work(context);
  }
  tasks.finish(Context());
}

void Turns::goOn(const AbandonedTurn& abandoned, LiveTurns::Stay& stay) {
  auto request = requestToGoOn(abandoned, stay);
  auto turn = stay.turn();
  if (request) {
    auto beginning = abandoned.turn.effectStarted ? Beginning::resumed : Beginning::fresh;
    return runner_.carryOut(turn, std::move(*request), beginning);
  }
  bridge_.logf("AI turn {} doesn't go on: {}", turn.requestID, request.error().text());
  bool stopped = turn.wanted.ended() && turn.wanted.cause().is(stoppedByUser);
  if (stopped || !isEnding(bridge_)) runner_.end(turn, stopped ? Outcome{"cancelled"} : interrupted);
}

// An agent that may have got the request never gets it again: it is asked to finish what it remembers.
Result<ExecutionRequest> Turns::requestToGoOn(const AbandonedTurn& abandoned, LiveTurns::Stay& stay) {
  if (!canGoOn(abandoned, stay.turn())) return fail("nobody knows how far it has come");
  const auto& at = abandoned.at;
  auto wanted = stay.turn().wanted;
  auto request = *abandoned.request;
  auto provider = TRY(adapters_.resolve(wanted, request.providerInstanceID));
  if (!provider.instance.ready()) return fail("its provider is not ready");
  if (accountOf(*bridge_.config()) != at.account) return fail("its user has signed out");
  TRY(authorizeExecution(wanted, bridge_, at.account, request.permissionPosture));
  if (provider.instance.capabilities.resume) request.resumeCursor = TRY(store_.nativeSessionRef(wanted, at));
  if (abandoned.turn.effectStarted) {
    if (request.resumeCursor.empty()) return fail("its agent can't be asked how far it has come");
    request.input = continuation;
    request.attachments.clear();
  }
  TRY(store_.countRecovery(at, abandoned.turn.requestID));
  stay.setProvider(std::move(provider));
  return request;
}

}  // namespace pelora::runtime
