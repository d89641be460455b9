/*
 * Brings events into the tables and reads them back. checkEvent fills in, validates and encodes an
 * event and splits a message that is too long, before insertEvent gives it a number, recognizes
 * repeats and keeps the table of requests to the user in step. Both numbering and requests depend
 * on the Place from findPlace, whose last sequence insertEvent moves on, so several events in a
 * transaction have to share one Place.
 */
#include "runtime/stored_events.h"

#include "base/text.h"

namespace pelora::runtime {

namespace {

// In bytes of the encoded JSON, so the text itself has to be shorter.
constexpr std::size_t mostData = 262'144;

// Leaves as much of the text as fits into one event, and returns the rest.
std::string cutToFit(NewEvent& event) {
  auto& text = event.event.data.text;
  const auto whole = text;
  // May take several rounds. A text of 300,000 plain bytes with 100 bytes of JSON around it is
  // first cut to 262,055, which makes 262,155 and is still too much, then to 262,043, which fits.
  // It also ends with an empty text, when the other fields alone are too large; checkEvent then
  // refuses the event.
  while (event.data.size() > mostData && !text.empty()) {
    // In proportion, as some characters take six times their length in JSON.
    text = text::cutBytes(text, text.size() * mostData / (event.data.size() + 1));
    // Prefers to cut after a line, if that keeps more than half: of 100,000 bytes with the last
    // line ending at 80,000 those 80,000 stay, but with 30,000 the cut isn't moved. Without a
    // newline the sum wraps to 0 and nothing changes.
    if (auto lines = text.rfind('\n') + 1; lines > text.size() / 2) text.resize(lines);
    event.data = json::encode(event.event.data);
  }
  return whole.substr(text.size());
}

// The ids must begin with the session and the segment, followed by the values for the condition.
Result<Place> findPlace(Database::Transaction& transaction, std::string_view condition, std::vector<SQLValue> ids) {
  std::optional<Place> place;
  // The left join keeps the row of a segment on which no turn is running; its runningTurn is then
  // empty.
  auto query = fmt::format(R"(SELECT session.row_id, segment.row_id, {}, turn.request_id,
                                     segment.closed_at IS NULL
                              FROM ai_runtime_sessions session
                              JOIN ai_runtime_segments segment ON segment.session = session.row_id
                              LEFT JOIN ai_runtime_turns turn
                                ON turn.segment = segment.row_id AND turn.status = 'running'
                              WHERE session.id = ? AND segment.id = ? {})",
                           lastSequenceColumn, condition);
  TRY(transaction.read(
      {std::move(query), std::move(ids)}, into(place, [](const Row& row) {
        return Place{row.number(0), row.number(1), std::uint64_t(row.number(2)), row.text(3), row.number(4) != 0};
      })));
  if (!place) return resourceNotFound();
  return std::move(*place);
}

// `like` only lends its conversation id to the result, as the events table is not asked for one.
// The condition may use the names `event` and `segment`.
Result<std::optional<EventEnvelope>> findEvent(Database::Transaction& transaction, const Place& place,
                                               const EventEnvelope& like, std::string_view condition,
                                               std::vector<SQLValue> values) {
  std::optional<EventEnvelope> found;
  auto query = fmt::format(R"(SELECT {} FROM ai_runtime_events event
                              JOIN ai_runtime_segments segment ON segment.row_id = event.segment
                              WHERE event.session = ? AND {})",
                           eventColumns, condition);
  values.insert(values.begin(), place.session);
  TRY(transaction.read({std::move(query), std::move(values)},
                       into(found, [&](const Row& row) { return eventOf(row, like.logicalConversationID); })));
  return found;
}

// A request to the user, or the answer to one.
struct Interaction {
  bool resolved = false;
  // These point into the event that interactionOf was given, so that event has to outlive them
  // unchanged.
  std::string_view kind, requestID, subject;
  bool supportsSession = false;
};
std::optional<Interaction> interactionOf(const EventEnvelope& event) {
  bool resolved = event.kind.ends_with(".resolved");
  if (!resolved && !event.kind.ends_with(".requested")) return {};
  if (event.kind.starts_with("question")) {
    return Interaction{resolved, "question", event.data.question->requestID, event.data.question->prompt};
  }
  // Whatever isn't a question is taken for an approval. The matching part of the data is read
  // without a check, so the event must carry it.
  const auto& approval = *event.data.approval;
  return Interaction{resolved, "approval", approval.requestID, approval.action, approval.supportsSession};
}

// The event of an earlier answer to the same request.
Result<std::optional<EventEnvelope>> findAnswer(Database::Transaction& transaction, const Place& place,
                                                const EventEnvelope& event, const Interaction& interaction) {
  // While a request is open its resolved_sequence is NULL, which equals no sequence, so nothing is
  // found.
  return findEvent(transaction, place, event,
                   R"(event.sequence = (SELECT resolved_sequence FROM ai_runtime_requests
                      WHERE session = event.session AND segment = ? AND request_id = ?))",
                   {place.segment, interaction.requestID});
}

// Runs after insertEvent has moved lastSequence on, so that this is the number of the event
// itself.
Result<> storeInteraction(Database::Transaction& transaction, const Place& place, const Interaction& interaction) {
  const auto& [resolved, kind, requestID, subject, supportsSession] = interaction;
  if (resolved) {
    TRY(transaction.run({R"(UPDATE ai_runtime_requests SET state = 'resolved', resolved_sequence = ?
                            WHERE session = ? AND segment = ? AND request_id = ?)",
                         {place.lastSequence, place.session, place.segment, requestID}}));
    return {};
  }
  // A request that replaces an earlier row starts over as pending, with no answer.
  TRY(transaction.run({R"(INSERT OR REPLACE INTO ai_runtime_requests
            (session, segment, request_id, turn, kind, subject, supports_session, state,
             requested_sequence)
          VALUES (?, ?, ?, ?, ?, ?, ?, 'pending', ?))",
                       {place.session, place.segment, requestID, place.runningTurn, kind, subject, supportsSession,
                        place.lastSequence}}));
  return {};
}

}  // namespace

Result<Place> findPlace(Database::Transaction& transaction, const Admission& at) {
  const auto& [service, tenantID, userID] = at.account;
  return findPlace(transaction, "AND session.service = ? AND session.tenant_id = ? AND session.user_id = ?",
                   {at.sessionID, at.segmentID, service, tenantID, userID});
}

// Matches the two ids alone, without an account.
Result<Place> findPlaceOfAnybody(Database::Transaction& transaction, const std::string& sessionID,
                                 const std::string& segmentID) {
  return findPlace(transaction, "", {sessionID, segmentID});
}

Result<NewEvent> checkEvent(const std::string& sessionID, const std::string& segmentID, EventEnvelope event) {
  NewEvent checked{.event = std::move(event)};
  // These are references, so assigning to them changes checked.event. Their order has to match the
  // fields of EventEnvelope.
  auto& [schema, id, conversation, segment, sequence, occurredAt, kind, data] = checked.event;
  schema = schemaVersion;
  conversation = sessionID;
  segment = segmentID;
  sequence = 1;  // it gets its own when it is written
  // Has to be noted before the current time is filled in, as insertEvent treats repeats
  // differently without a time of their own.
  checked.timed = bool(occurredAt);
  if (!checked.timed) occurredAt = Time::now();
  if (kind == "progress.updated" && text::isBlank(data.summary)) data.summary = data.message;
  TRY(validateEvent(checked.event));
  checked.data = json::encode(data);
  // Only a completed message may be split. Other events over the limit fail on the next line.
  auto rest = kind == "message.completed" ? cutToFit(checked) : "";
  if (checked.data.size() > mostData) return fail("AI runtime event payload is invalid");
  // A rest of nothing but white space is dropped. Otherwise it is checked like an event of its own
  // and may be split again, so "m1" is followed by "m1+" and "m1++".
  if (!text::isBlank(rest)) {
    auto next = checked.event;
    next.eventID += '+';
    // Only the text and the role go on to the next part; the other data stays with the first.
    next.data = {.text = std::move(rest), .role = data.role};
    checked.next.push_back(TRY(checkEvent(sessionID, segmentID, std::move(next))));
  }
  return checked;
}

Result<EventEnvelope> insertEvent(Database::Transaction& transaction, Place& place, NewEvent newEvent) {
  auto& [event, data, timed, next] = newEvent;
  // Requests and answers are tracked only while a turn is running on the segment. Otherwise they
  // are stored as plain events.
  auto interaction = place.runningTurn.empty() ? std::nullopt : interactionOf(event);
  std::optional<EventEnvelope> earlier;
  // A second answer to the same request isn't written; the caller gets the first one back.
  if (interaction && interaction->resolved) earlier = TRY(findAnswer(transaction, place, event, *interaction));
  if (earlier) return std::move(*earlier);

  // The first one of the same id, also if it is packed by now. Asked for by itself: for a whole event SQLite would look
  // through the session.
  std::optional<std::int64_t> another;
  bool isPacked = false;
  // The id of a packed row may be just the stem. In descending order a full id such as "a-12"
  // comes before its stem "a-", so an exact match wins, and among equal ids the earliest time.
  TRY(transaction.read({R"(SELECT sequence, kind = ? FROM ai_runtime_events
                           WHERE session = ? AND event_id IN (?, ?) ORDER BY event_id DESC, occurred_at)",
                        {packedPieces, place.session, event.eventID, stemOf(event.eventID)}},
                       [&](const Row& row) {
                         another = row.number(0);
                         isPacked = row.number(1) != 0;
                         return false;
                       }));
  // Without a time of its own an event with a known id can only be a repeat. With one it may be a
  // different event, so it goes on to the insert, marked as renamed.
  if (another && !isPacked && !timed)
    return *TRY(findEvent(transaction, place, event, "event.sequence = ?", {*another}));
  auto time = event.occurredAt.nanoseconds();
  auto inserted = TRY(transaction.run(
      {R"(INSERT INTO ai_runtime_events (session, sequence, segment, event_id, renamed, occurred_at, kind, data)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING)",
       {place.session, place.lastSequence + 1, place.segment, event.eventID, bool(another), time, event.kind, data}}));
  // The row was there already, with the same id and time. The Place hasn't moved, so the repeat
  // uses up no number.
  if (inserted == 0) {
    auto same = "event.event_id = ? AND event.occurred_at = ?";
    return *TRY(findEvent(transaction, place, event, same, {event.eventID, time}));
  }
  event.sequence = ++place.lastSequence;
  // Has to give the same id that eventColumns builds when reading: a second "m1" stored as number
  // 7 goes out as "m1@7", while its row keeps "m1".
  if (another) event.eventID += fmt::format("@{}", event.sequence);
  if (interaction) TRY(storeInteraction(transaction, place, *interaction));
  // The parts get the numbers that follow, and only the first part is returned.
  for (auto& part : next) TRY(insertEvent(transaction, place, std::move(part)));
  return std::move(event);
}

// Reads the columns in the order of eventColumns. Data that can't be decoded gives an event with
// empty data, so one bad row doesn't fail the whole read.
EventEnvelope eventOf(const Row& row, const std::string& sessionID) {
  return {.eventID = row.text(1),
          .logicalConversationID = sessionID,
          .segmentID = row.text(2),
          .sequence = std::uint64_t(row.number(0)),
          .occurredAt = Time::at(0, row.number(3)),
          .kind = row.text(4),
          .data = json::decode<EventData>(row.view(5)).value_or(EventData())};
}

}  // namespace pelora::runtime
