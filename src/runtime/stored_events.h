#pragma once

#include <optional>
#include <string>
#include <vector>

#include "runtime/store.h"

// How events get into the tables, for the parts of the store that write some.
namespace pelora::runtime {

// The rows behind an admission, in the hands of one transaction.
struct Place {
  std::int64_t session = 0, segment = 0;
  std::uint64_t lastSequence = 0;
  std::string runningTurn;  // its request's id
  bool active = false;      // whether the segment is
};

Result<Place> findPlace(Database::Transaction& transaction, const Admission& at);
Result<Place> findPlaceOfAnybody(Database::Transaction& transaction, const std::string& sessionID,
                                 const std::string& segmentID);

// An event that may be written.
struct NewEvent {
  EventEnvelope event;
  std::string data;                 // as JSON
  bool timed = false;               // whether it came with its time
  std::vector<NewEvent> next = {};  // with the rest of a message that is too long for one event
};
Result<NewEvent> checkEvent(const std::string& sessionID, const std::string& segmentID, EventEnvelope event);

// Returns what is stored: the event with its sequence, or the earlier one that it repeats.
Result<EventEnvelope> insertEvent(Database::Transaction& transaction, Place& place, NewEvent event);

// The columns of an event, for a query that calls the tables `event` and `segment`.
inline constexpr std::string_view eventColumns = R"(
    event.sequence, CASE event.renamed WHEN 0 THEN event.event_id ELSE event.event_id || '@' || event.sequence END,
    segment.id, event.occurred_at, event.kind, event.data)";
EventEnvelope eventOf(const Row& row, const std::string& sessionID);

// The kind of a row that holds many pieces of an answer. Its sequence is the last one's, and its event id the stem of
// theirs where all have the same one.
inline constexpr std::string_view packedPieces = "packed";

// To be called after each turn. Readers notice nothing.
Result<> packPieces(Database& database, const std::string& sessionID);
std::vector<EventEnvelope> unpackPieces(std::string_view packed);
std::string_view stemOf(std::string_view eventID);  // without the number at its end

// How far the events go of the table called `session`. What the service has counts, too: a damaged file may have lost
// the last ones, and a number that the service knows would never be sent again.
inline constexpr std::string_view lastSequenceColumn = R"(
    max(session.synced_sequence,
        coalesce((SELECT max(sequence) FROM ai_runtime_events WHERE session = session.row_id), 0)))";

}  // namespace pelora::runtime
