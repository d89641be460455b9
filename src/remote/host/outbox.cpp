#include "remote/host/outbox.h"

namespace pelora::remote {

Result<OutboxEntry> Outbox::persistRemoteAssistantTerminalEvent(const CommandReference&, CommandEvent,
                                                                const std::string&) {
  return fail("not built yet");
}

Result<> Outbox::deliverRemoteAssistantOutboxEntry(const Context&, const OutboxEntry&) { return fail("not built yet"); }

Outbox::Session Outbox::flushRemoteAssistantOutboxSession(const Context&, const Account&, std::uint64_t) { return {}; }

Result<> Outbox::flushDueRemoteAssistantOutbox(const Context&, const Account&) { return {}; }

}  // namespace pelora::remote
