#pragma once

#include <optional>

#include "chat/builder_tools.h"
#include "runtime/live_turns.h"
#include "runtime/turn_outcome.h"

namespace pelora::runtime {

// Whether the agent may get the request in a new session. One that may have had it before can only continue.
enum class Beginning { fresh, resumed };

// Carries turns out, each in a task of its own. It only writes to the store: clients read there, and have no effect on
// a turn when they come or leave. When the bridge ends, a turn stays "running" for the next one. Any thread may call.
class TurnRunner {
 public:
  using Announced = std::shared_ptr<LiveTurns::Registration>;

  struct Limits {
    Duration turn = 8h;         // from its very beginning on
    Duration stop = 5s;         // for an adapter to end a turn that it is told to, and for the queue to close then
    Duration stopAnswer = 20s;  // for the answer to a request to stop, which waits for the end
  };

  TurnRunner(Bridge& bridge, Store& store, chat::BuilderTools& builder, Limits limits)
      : bridge_(bridge), store_(store), builder_(builder), limits_(limits) {}

  // Registers a turn that is about to begin, or one that an earlier bridge has begun at `begunAt`. From now on the user
  // can stop it.
  Announced announce(Admission at, std::string requestID, std::optional<Time> begunAt = {});

  // Begins a turn whose provider is set, and returns once the store has it. Fails as Store::beginTurn() does; when the
  // context ends first, the turn may have begun.
  Result<> begin(const Context& context, Announced announced, ExecutionRequest request);

  // Does the work of a turn that the store has, to its end.
  void carryOut(const LiveTurn& turn, ExecutionRequest request, Beginning beginning);

  // Stores the outcome of a turn, and what there is of an answer that has broken off, as a message. `told`: the events
  // that are stored; `events`: those that aren't yet.
  void end(const LiveTurn& turn, const Outcome& outcome, OutcomeFinder told, std::vector<EventEnvelope> events = {});

  const LiveTurns& live() const { return live_; }
  const Limits& limits() const { return limits_; }

 private:
  Bridge& bridge_;
  Store& store_;
  chat::BuilderTools& builder_;
  const Limits limits_;
  LiveTurns live_;
};

// Whether the bridge is about to end. Adapters may notice that first, and what they say then is not how a turn has
// ended.
inline bool isEnding(const Bridge& bridge) { return bridge.context().ended() || bridge.shutdownRequested().isSet(); }

// Waits until a turn that was told to stop has ended. While the disk is full its end can't be stored: then it is enough
// that the agent has stopped. `isNoted`: the store has taken that the user stopped it.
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
