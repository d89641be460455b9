#pragma once

#include "base/keyed_turns.h"
#include "runtime/store.h"

namespace pelora::runtime {

// Gives the service copies of sessions. Any thread may call.
class SessionSync {
 public:
  SessionSync(Bridge& bridge, Store& store) : bridge_(bridge), store_(store) {}

  // Sends what the service doesn't have yet of a session, after whoever is at that already. Returns the sequence up to
  // which it has everything. When it fails on the way, the next one goes on from there.
  Result<std::uint64_t> send(const Context& context, const Account& account, const std::string& sessionID);

 private:
  Bridge& bridge_;
  Store& store_;
  KeyedTurns<std::string> sending_;  // by session
};

}  // namespace pelora::runtime
