#pragma once

#include "base/keyed_locks.h"
#include "runtime/store.h"

namespace pelora::runtime {

// Gives the service copies of sessions. Any thread may call.
class SessionSync {
 public:
  SessionSync(Bridge& bridge, Store& store) : bridge_(bridge), store_(store) {}

  // Sends the events of a session that the service doesn't have yet, one call after the other. Returns the sequence of
  // the last one that it has. When this fails halfway, the next call goes on from there.
  Result<std::uint64_t> send(const Context& context, const Account& account, const std::string& sessionID);

 private:
  Bridge& bridge_;
  Store& store_;
  KeyedLocks<std::string> sending_;  // by session
};

}  // namespace pelora::runtime
