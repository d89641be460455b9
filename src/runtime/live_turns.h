#pragma once

#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "runtime/store.h"

namespace pelora::runtime {

// Why a turn ends that the user has stopped.
inline constexpr ErrorKind stoppedByUser{"stopped by the user"};

// A turn on which this bridge works, from before it is stored until its end is. Copies can be used to end it, but don't
// see a provider that is set later.
struct LiveTurn {
  Admission at;
  std::string requestID;
  Context wanted;     // ends when the user stops the turn, when it has taken too long, and with the bridge
  Event interrupted;  // the user has told the agent to end it
  Event stopped;      // its agent has obeyed a request to stop
  Event ended;
  // Of a turn that an earlier bridge has left: it is certain that this one continues it.
  std::optional<Event> continued;
  Provider provider;  // none until it has been found

  // What its adapter has begun, to be read once `begun` is set. Empty when that came to nothing.
  std::shared_ptr<SessionHandle> session = std::make_shared<SessionHandle>();
  Event begun;

  // Whether it ends soon. The session's next turn waits for that.
  bool isStopping() const { return wanted.ended() || interrupted.isSet(); }
};

// The live turns of all sessions. Any thread may call.
class LiveTurns {
  using Place = std::list<LiveTurn>::iterator;

 public:
  // Keeps a turn in the list as long as this lives; its end sets `begun` and `ended`.
  class Registration {
   public:
    Registration(LiveTurns& turns, LiveTurn turn);
    ~Registration();
    Registration(const Registration&) = delete;
    Registration& operator=(const Registration&) = delete;

    LiveTurn turn() const;
    void setProvider(Provider provider);

   private:
    LiveTurns& turns_;
    Place place_;
  };

  // The turns of a session: one that runs, and others that wait to begin.
  std::vector<LiveTurn> of(const Account& account, const std::string& sessionID) const;

 private:
  mutable std::mutex mutex_;
  std::list<LiveTurn> turns_;
};

}  // namespace pelora::runtime
