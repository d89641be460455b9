#pragma once

#include "base/keyed_locks.h"
#include "remote/host/host.h"

namespace pelora::remote {

// How a session with an assistant has ended, as it is stored.
struct OutboxEntry {
  CommandReference command;    // without its digest: the event is signed
  CommandEvent event;          // its state is "completed" or "failed"
  std::string deliveryStatus;  // "pending", "delivered" or "quarantined"
  std::int64_t attemptCount = 0;
};

// The ends of sessions with assistants, on the disk until the service has them: signed once, and posted as they are
// however often that takes. What the service refuses is kept aside for 30 days. A session has one end. Any thread may
// call.
class Outbox {
 public:
  explicit Outbox(Host& host) : host_(host), database_(host.bridge().database()) {}

  // Signs the event and stores it. Gives the session's earlier entry when there is one.
  Result<OutboxEntry> persistRemoteAssistantTerminalEvent(const CommandReference& command, CommandEvent event);

  // Posts it, unless somebody else has meanwhile. One that fails waits for its next time.
  Result<> deliverRemoteAssistantOutboxEntry(const Context& context, const OutboxEntry& entry);

  // What a session has come to. An end that still waits is posted now.
  struct Session {
    bool found = false;
    std::string terminalState = {};
    Result<> delivered = {};
  };
  Session flushRemoteAssistantOutboxSession(const Context& context, const Account& account, std::uint64_t sessionID);

  // Posts what is due of this account, and clears what has been kept long enough.
  Result<> flushDueRemoteAssistantOutbox(const Context& context, const Account& account);

 private:
  // Of a row as it was found.
  struct Due {
    std::string eventID;
    Result<OutboxEntry> entry;
  };
  Result<std::vector<Due>> due(const Context& context, const Account& account);

  // Fails with errors::notFound when the session has no end.
  Result<OutboxEntry> loadRemoteAssistantOutboxSession(const Context& context, const Account& account,
                                                       std::uint64_t sessionID) const;
  Result<> acknowledgeRemoteAssistantOutbox(const OutboxEntry& entry);
  Result<> noteFailure(const OutboxEntry& entry, const Error& failure);
  Result<> quarantineMalformed(const std::string& eventID);

  Host& host_;
  Database& database_;

  // By the ids of events: the request's own task, the heartbeat, a stop and a repeated command may all want to post
  // one. Nobody else changes its row.
  KeyedLocks<std::string> delivering_;
};

}  // namespace pelora::remote
