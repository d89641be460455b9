#pragma once

#include <optional>

#include "chat/builder_tools.h"
#include "runtime/live_turns.h"
#include "runtime/turn_outcome.h"

namespace pelora::runtime {

// Whether an agent may get the request in a new session. One that may have had it before can only go on.
enum class Beginning { fresh, resumed };

// Carries turns out, each in a task of its own. It only writes to the store: whoever wants to see a turn reads there,
// and nobody who does, or ceases to, has an effect on it. When the bridge ends, a turn stays "running" for the next
// one. Any thread may call.
class TurnRunner {
 public:
  using Registration = std::shared_ptr<LiveTurns::Registration>;

  struct Limits {
    Duration turn = 8h;         // from its very beginning on
    Duration stop = 5s;         // for an adapter to end a turn that it is told to, and for the queue to close then
    Duration stopAnswer = 20s;  // for whoever stops a turn to hear that it has ended
  };

  TurnRunner(Bridge& bridge, Store& store, chat::BuilderTools& builder, Limits limits)
      : bridge_(bridge), store_(store), builder_(builder), limits_(limits) {}

  // A turn that shall begin, or may go on if an earlier bridge has begun it at `begunAt`. From now on the user can stop
  // it.
  Registration announce(Admission at, std::string requestID, std::optional<Time> begunAt = {});

  // Begins a turn whose provider is set, and returns once the store has it. Fails as Store::beginTurn() does; when the
  // context ends first, the turn may have begun.
  Result<> begin(const Context& context, Registration registration, ExecutionRequest request);

  // Does the work of a turn that the store has, to its end.
  void carryOut(const LiveTurn& turn, ExecutionRequest request, Beginning beginning);

  // Stores how a turn has ended, after what its adapter has told, and `events` that have come since.
  void end(const LiveTurn& turn, const Outcome& outcome, const OutcomeFinder& told,
           std::vector<EventEnvelope> events = {});

  const LiveTurns& live() const { return live_; }
  const Limits& limits() const { return limits_; }

 private:
  Bridge& bridge_;
  Store& store_;
  chat::BuilderTools& builder_;
  const Limits limits_;
  LiveTurns live_;
};

// Whether the bridge is about to end. Adapters may see it first, and what they tell then is not how a turn has ended.
inline bool isEnding(const Bridge& bridge) { return bridge.context().ended() || bridge.shutdownRequested().ended(); }

// How a turn ends that is no longer wanted. None as long as it is, and when only the bridge ends.
std::optional<Outcome> outcomeOfUnwanted(const LiveTurn& turn);

// Waits until a turn that was told to stop has ended; only until its agent has stopped while the disk takes nothing, as
// then no turn ends. `isNoted`: the disk has taken the user's wish.
bool awaitStop(const Context& patience, Store& store, const LiveTurn& turn, bool isNoted = true);

// Does `work` again and again while it fails, as the store does on a full disk. Fails when the context ends, and with
// errors::notFound when the session is gone.
template <class Work>
std::invoke_result_t<Work> keepTrying(const Context& context, std::string_view what, Work work) {
  for (Duration pause = 100ms;; pause = std::min<Duration>(2 * pause, 10s)) {
    auto done = work();
    if (done || done.error().is(errors::notFound)) return done;
    logLine(fmt::format("AI turns: {}: {}", what, done.error().text()));
    TRY(context.sleep(pause));
  }
}

}  // namespace pelora::runtime
