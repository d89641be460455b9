#pragma once

#include <functional>

#include "bridge/bridge.h"
#include "runtime/protocol/adapter.h"

namespace pelora::runtime {

// A turn that an adapter carries out, from before it begins until nothing of it is left; in a session of the store or
// without one:
//
//   OpenTurn turn(bridge, Context(), 5s);
//   TRY(turn.open(wanted, adapter, std::move(request), beginAnew));
//   bool isOver = TRY(read(wanted));           // takes what comes from turn.session().events
//   if (!isOver) TRY(turn.stop(read));         // the user has stopped it, or its time is up
//   if (!turn.letGo(1min)) return stillWorks;  // before others use the files that it works on
//
// One thread calls; others may talk to session().turn meanwhile.
class OpenTurn {
 public:
  // Called when the agent has forgotten the session that the request names. It begins a new one then, with the request
  // as this leaves it.
  using BeginAnew = std::function<Result<>(ExecutionRequest& request, const Error& why)>;
  // Reads the events until their queue is closed: true. False when the context ends first.
  using Read = std::function<Result<bool>(const Context& context)>;

  // `life` is the context of the turn for its adapter. It has to outlast `wanted`, so that the agent can still be told
  // to stop, and its last events be read.
  OpenTurn(Bridge& bridge, const Context& life, Duration timeToStop)
      : bridge_(bridge), life_(life.child()), timeToStop_(timeToStop) {}
  ~OpenTurn();
  OpenTurn(const OpenTurn&) = delete;
  OpenTurn& operator=(const OpenTurn&) = delete;

  // Resumes the session that the request names, or starts a new one. Given up when `wanted` is cancelled.
  Result<> open(const Context& wanted, Adapter& adapter, ExecutionRequest request, const BeginAnew& beginAnew);

  const SessionHandle& session() const { return session_; }
  // The agent's name for its session, to be kept for the next turn. Empty where the request had it already.
  const std::string& newSessionRef() const { return newSessionRef_; }

  // Tells the agent to stop, and calls `read` for its last events meanwhile. `answered` is called on another thread
  // with the agent's answer. Neither takes more than twice the time to stop.
  Result<> stop(const Read& read, const std::function<void(const Result<>& answer)>& answered = {});

  // Ends what is left of the turn, and drops its further events. False when the agent may still be at work after
  // `patience`, or at the end of the bridge.
  bool letGo(Duration patience);

 private:
  Result<SessionHandle> begin(Adapter& adapter, ExecutionRequest& request, const BeginAnew& beginAnew) const;

  Bridge& bridge_;
  const Context life_;
  const Duration timeToStop_;
  SessionHandle session_;
  std::string newSessionRef_;
  bool isLetGo_ = false;
};

}  // namespace pelora::runtime
