#include "remote/host/outbox.h"

#include "base/json_value.h"
#include "remote/host/outgoing_text.h"
#include "runtime/protocol/provider_instance.h"

namespace pelora::remote {

namespace {

constexpr std::size_t longestText = 16'000;
constexpr std::size_t mostOfCommand = 1024, mostOfEvent = 6 * longestText + 1024;  // a character may be written as six
constexpr Duration keptDelivered = 30min, keptQuarantined = 24h * 30;

// What stands of a command in the row of its event.
struct RemoteAssistantOutboxCommand {
  std::uint64_t commandID = 0;
  std::string envelopeID;
  std::uint64_t sessionID = 0;

  void members(auto&& json) {
    json("CommandID", commandID);
    json("EnvelopeID", envelopeID);
    json("SessionID", sessionID);
  }
};

// Only what this program would write itself: anything else was signed as another event, or is damaged. Earlier versions
// wrote the same instant in the zone of the machine.
template <class Record>
Result<Record> decodeStrictJSON(std::string_view text) {
  auto record = TRY(json::decode<Record>(text));
  auto given = json::Value::parse(text, nullptr, false);
  if (given.is_discarded()) return fail("unexpected trailing JSON");
  auto written = json::Value::parse(json::encode(record));
  if (given.contains("OccurredAt")) given["OccurredAt"] = written["OccurredAt"];
  if (given != written) return fail("unexpected members");
  return record;
}

Result<> validateRemoteAssistantOutboxEntry(const OutboxEntry& entry) {
  const auto& [command, event, status, attempts] = entry;
  if (!runtime::isPlainName(event.eventID, 128) || command.sessionID == 0 || command.hostID == 0 ||
      command.commandID == 0) {
    return fail("remote assistant terminal outbox identity is not valid");
  }
  if (!runtime::isPlainName(command.envelopeID, 128)) {
    return fail("remote assistant terminal command reference is not valid");
  }
  if (event.signature.empty() || event.signature.size() > 256 || event.result || !event.occurredAt) {
    return fail("remote assistant terminal event metadata is not valid");
  }
  bool isAnswer = event.state == "completed" && event.kind == "assistant-content";
  bool isFailure = event.state == "failed" && event.kind == "error";
  bool isText = !event.content.empty() && event.content == sanitiseRemoteAssistantOutput(event.content);
  if ((!isAnswer && !isFailure) || !isText) {
    return fail("remote assistant terminal event content is not valid");
  }
  return {};
}

constexpr std::string_view columns =
    "event_id, session_id, host_id, command_json, event_json, delivery_status, attempt_count";

Result<OutboxEntry> scanRemoteAssistantOutboxEntry(const Row& row, const Account& account) {
  if (row.view(3).size() > mostOfCommand || row.view(4).size() > mostOfEvent) {
    return fail("remote assistant terminal outbox payload exceeds its bound");
  }
  auto command = TRY_IN("decode remote assistant terminal command reference",
                        decodeStrictJSON<RemoteAssistantOutboxCommand>(row.view(3)));
  auto event = TRY_IN("decode remote assistant terminal event", decodeStrictJSON<CommandEvent>(row.view(4)));
  if (event.eventID != row.view(0) || command.sessionID != std::uint64_t(row.number(1))) {
    return fail("remote assistant terminal outbox identity is not valid");
  }
  OutboxEntry entry{.command = {.account = account,
                                .hostID = std::uint64_t(row.number(2)),
                                .commandID = command.commandID,
                                .sessionID = command.sessionID,
                                .envelopeID = command.envelopeID},
                    .event = std::move(event),
                    .deliveryStatus = row.text(5),
                    .attemptCount = row.number(6)};
  TRY(validateRemoteAssistantOutboxEntry(entry));
  if (!text::isOneOf(entry.deliveryStatus, {"pending", "delivered", "quarantined"})) {
    return fail("remote assistant terminal outbox delivery status is not valid");
  }
  return entry;
}

Duration remoteAssistantTransientBackoff(std::int64_t attempt) {
  constexpr Duration first = 45s, longest = 15min;
  return attempt > 5 ? longest : first * (1 << (attempt - 1));
}

// Rows of earlier files don't tell whose they are. They belong to whoever signs in first.
Query takingOver(const Account& account) {
  return {
      "UPDATE OR IGNORE remote_assistant_terminal_outbox SET service = ?, tenant_id = ?, user_id = ? "
      "WHERE service = ''",
      {account.service, account.tenantID, account.userID}};
}

}  // namespace

Result<OutboxEntry> Outbox::persistRemoteAssistantTerminalEvent(const CommandReference& command, CommandEvent event) {
  auto signedEvent = TRY(host_.signEvent(command, std::move(event)));
  OutboxEntry entry{.command = command, .event = std::move(signedEvent), .deliveryStatus = "pending"};
  TRY(validateRemoteAssistantOutboxEntry(entry));
  const auto& [service, tenantID, userID] = command.account;
  const auto now = Time::now();
  auto stored = database_.run(
      {R"(INSERT INTO remote_assistant_terminal_outbox (event_id, session_id, host_id, command_json, event_json,
            terminal_state, created_at, next_attempt_at, service, tenant_id, user_id)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?))",
       {entry.event.eventID, command.sessionID, command.hostID,
        json::encode(RemoteAssistantOutboxCommand{command.commandID, command.envelopeID, command.sessionID}),
        json::encode(entry.event), entry.event.state, now, now, service, tenantID, userID}});
  if (stored) return entry;
  auto earlier = loadRemoteAssistantOutboxSession(Context(), command.account, command.sessionID);
  if (earlier) return earlier;
  return fail(stored.error().in("persist remote assistant terminal event"));
}

Result<> Outbox::deliverRemoteAssistantOutboxEntry(const Context& context, const OutboxEntry& entry) {
  auto held = TRY(delivering_.take(context, entry.event.eventID));
  auto current = TRY(loadRemoteAssistantOutboxSession(context, entry.command.account, entry.command.sessionID));
  if (current.event.eventID != entry.event.eventID) {
    return fail("remote assistant terminal outbox identity changed");
  }
  if (current.deliveryStatus == "delivered") return {};
  if (current.deliveryStatus != "pending") return fail("remote assistant terminal event is not pending");
  TRY_IN("record remote assistant terminal delivery attempt",
         database_.run(context, {"UPDATE remote_assistant_terminal_outbox SET attempt_count = attempt_count + 1, "
                                 "last_attempt_at = ? WHERE event_id = ?",
                                 {Time::now(), current.event.eventID}}));
  auto posted = host_.postSignedEvent(context, current.command, current.event);
  if (!posted) return noteFailure(current, posted.error());
  TRY_IN("acknowledge remote assistant terminal outbox", acknowledgeRemoteAssistantOutbox(current));
  return {};
}

Outbox::Session Outbox::flushRemoteAssistantOutboxSession(const Context& context, const Account& account,
                                                          std::uint64_t sessionID) {
  auto taken = database_.run(context, takingOver(account));
  auto entry = taken ? loadRemoteAssistantOutboxSession(context, account, sessionID) : fail(taken.error());
  if (!entry && entry.error().is(errors::notFound)) return {};
  if (!entry) return {.found = true, .delivered = fail(entry.error())};
  Session session{.found = true, .terminalState = entry->event.state};
  if (entry->deliveryStatus == "pending") session.delivered = deliverRemoteAssistantOutboxEntry(context, *entry);
  if (entry->deliveryStatus == "quarantined") {
    session.delivered = fail("remote assistant terminal event is quarantined");
  }
  return session;
}

// Each may use up the time that is left: cut into shares, it would never do for a slow network. What times out lets
// others go first the next time.
Result<> Outbox::flushDueRemoteAssistantOutbox(const Context& context, const Account& account) {
  std::vector<std::string> failures;
  auto note = [&](const Result<>& done) {
    if (!done) failures.push_back(done.error().text());
  };
  for (const auto& [eventID, entry] : TRY(due(context, account))) {
    if (context.ended()) break;
    note(entry ? deliverRemoteAssistantOutboxEntry(context, *entry) : fail(entry.error()));
    if (!entry) note(quarantineMalformed(eventID));
  }
  if (failures.empty()) return {};
  return fail("{}", text::join(failures, "; "));
}

Result<std::vector<Outbox::Due>> Outbox::due(const Context& context, const Account& account) {
  const auto now = Time::now();
  std::vector<Due> found;
  TRY(database_.transact(context, [&](Database::Transaction& transaction) -> Result<> {
    // What isn't pending has its end there, too, so that the index finds it.
    TRY(transaction.run({R"(DELETE FROM remote_assistant_terminal_outbox WHERE event_id IN (
                              SELECT event_id FROM remote_assistant_terminal_outbox
                              WHERE next_attempt_at <= ?1 AND retain_until <= ?1 AND delivery_status <> 'pending'
                              ORDER BY next_attempt_at LIMIT 256))",
                         {now}}));
    TRY(transaction.run(takingOver(account)));
    found.clear();
    return transaction.read({fmt::format(R"(SELECT {} FROM remote_assistant_terminal_outbox
                        WHERE next_attempt_at <= ? AND delivery_status = 'pending'
                          AND service = ? AND tenant_id = ? AND user_id = ?
                        ORDER BY next_attempt_at, created_at LIMIT 8)",
                                         columns),
                             {now, account.service, account.tenantID, account.userID}},
                            into(found, [&](const Row& row) -> Due {
                              return {row.text(0), scanRemoteAssistantOutboxEntry(row, account)};
                            }));
  }));
  return found;
}

Result<OutboxEntry> Outbox::loadRemoteAssistantOutboxSession(const Context& context, const Account& account,
                                                             std::uint64_t sessionID) const {
  Result<OutboxEntry> entry = fail(errors::notFound, "the session has no end");
  TRY(database_.read(context,
                     {fmt::format(R"(SELECT {} FROM remote_assistant_terminal_outbox
                                     WHERE service = ? AND session_id = ? AND tenant_id = ? AND user_id = ?)",
                                  columns),
                      {account.service, sessionID, account.tenantID, account.userID}},
                     [&](const Row& row) {
                       entry = scanRemoteAssistantOutboxEntry(row, account);
                       return false;
                     }));
  return entry;
}

// Also when the caller's time is over. If it fails, the service gets the same event again, and takes it once.
Result<> Outbox::acknowledgeRemoteAssistantOutbox(const OutboxEntry& entry) {
  const auto now = Time::now(), end = now + keptDelivered;
  TRY(
      database_.run({"UPDATE remote_assistant_terminal_outbox SET delivery_status = 'delivered', delivered_at = ?, "
                     "retain_until = ?, next_attempt_at = ?, last_error = '' WHERE event_id = ?",
                     {now, end, end, entry.event.eventID}}));
  return {};
}

Result<> Outbox::noteFailure(const OutboxEntry& entry, const Error& failure) {
  bool isTemporary = remoteAssistantTerminalEventRetryable(failure);
  const auto now = Time::now();
  auto next = now + (isTemporary ? remoteAssistantTransientBackoff(entry.attemptCount + 1) : keptQuarantined);
  TRY_IN(
      "record remote assistant terminal delivery failure",
      database_.run({"UPDATE remote_assistant_terminal_outbox SET delivery_status = ?, next_attempt_at = ?, "
                     "retain_until = ?, last_error = ? WHERE event_id = ?",
                     {isTemporary ? "pending" : "quarantined", next, isTemporary ? std::nullopt : std::optional(next),
                      sanitiseRemoteFailure(failure.text()), entry.event.eventID}}));
  return fail(failure);
}

Result<> Outbox::quarantineMalformed(const std::string& eventID) {
  const auto end = Time::now() + keptQuarantined;
  TRY(
      database_.run({"UPDATE remote_assistant_terminal_outbox SET delivery_status = 'quarantined', "
                     "last_error = 'malformed terminal outbox payload', next_attempt_at = ?, retain_until = ? "
                     "WHERE event_id = ?",
                     {end, end, eventID}}));
  return {};
}

}  // namespace pelora::remote
