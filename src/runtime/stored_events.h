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

// An event that is ready to be written, so that nobody has to wait while it is checked.
struct NewEvent {
  EventEnvelope event;
  std::string data;              // as JSON
  bool timed = false;            // whether it came with its time
  std::optional<Error> refused;  // then it is left out
};

NewEvent prepareEvent(const std::string& sessionID, const std::string& segmentID, EventEnvelope event);

// Each event becomes what is stored: the same with its sequence, or the earlier one that it repeats.
Result<> insertEvents(Database::Transaction& transaction, Place& place, std::vector<NewEvent>& events);

// The columns of an event, for a query that calls the tables `event` and `segment`.
inline constexpr std::string_view eventColumns = R"(
    event.sequence, CASE event.renamed WHEN 0 THEN event.event_id ELSE event.event_id || '@' || event.sequence END,
    segment.id, event.occurred_at, event.kind, event.data)";
EventEnvelope eventOf(const Row& row, const std::string& sessionID);

}  // namespace pelora::runtime
