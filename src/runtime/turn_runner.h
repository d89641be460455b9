#pragma once

#include <optional>

#include "chat/builder_tools.h"
#include "runtime/live_turns.h"

namespace pelora::runtime {

// How a turn has ended.
struct Outcome {
  std::string status;          // "completed", "failed", "cancelled", "interrupted"
  std::string code = {};       // of the message
  std::string message = {};    // why it failed, for the user; may be empty
  bool toldByAdapter = false;  // the adapter's last status says the same
};

// Whether an agent may get the request in a new session. One that may have had it before can only go on.
enum class Beginning { fresh, resumed };

// Carries turns out, each in a task of its own. It only writes to the store: whoever wants to see a turn reads there,
// and nobody who does, or ceases to, has an effect on it. When the bridge ends, a turn stays "running" for the next
// one. Any thread may call.
class TurnRunner {
 public:
  using Turn = std::shared_ptr<LiveTurns::Stay>;

  struct Limits {
    Duration turn = 8h;  // from its very beginning on
    Duration stop = 5s;  // for an adapter to end a turn that it has been told to, and for the queue to close then
  };

  TurnRunner(Bridge& bridge, Store& store, chat::BuilderTools& builder, Limits limits)
      : bridge_(bridge), store_(store), builder_(builder), limits_(limits) {}

  // A turn that shall begin, or go on. From now on the user can stop it.
  Turn announce(Admission at, std::string requestID, Time startedAt = Time::now());

  // Begins a turn whose provider is set, and returns once the store has it. Fails as Store::beginTurn() does; when the
  // context ends first, the turn may have begun.
  Result<> begin(const Context& context, Turn turn, ExecutionRequest request);

  // Does the work of a turn that the store has, to its end.
  void carryOut(const LiveTurn& turn, ExecutionRequest request, Beginning beginning);

  // Stores how a turn has ended, and goes on trying as long as the disk is full.
  void end(const LiveTurn& turn, const Outcome& outcome);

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

// How a turn ends that is no longer wanted. None when it is only the bridge that ends.
std::optional<Outcome> outcomeOfUnwanted(const LiveTurn& turn);

}  // namespace pelora::runtime
