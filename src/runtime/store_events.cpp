/*
 * Writes the events of sessions, reads them in either direction and wakes whoever watches them.
 * Both ways to append share one loop in a single transaction, and differ in how they find the
 * place and check an event. Watchers are woken only after the transaction has ended, so they find
 * what was stored when they read. A row may hold several packed pieces of an answer, which both
 * reads take apart. The mutex guards the watchers and troubles, and isn't held during database
 * work.
 */
#include "base/secrets.h"
#include "base/text.h"
#include "runtime/stored_events.h"

namespace pelora::runtime {

namespace {

// Errors that don't come from adapters may have texts that aren't for users.
void hideCause(EventData& data) {
  // A code like "rate_limited" stays, while "HTTP 500" has capitals and a space and becomes
  // "execution_failed". All other members of the data are dropped.
  constexpr std::string_view allowed = "abcdefghijklmnopqrstuvwxyz0123456789-_";
  std::string code(text::trim(data.code));
  bool known = !code.empty() && code.size() <= 64 && code.find_first_not_of(allowed) == std::string::npos;
  data = {.message = "The AI runtime could not complete this request.", .code = known ? code : "execution_failed"};
}

// Its four values come first, in this order, before those of conditions added behind it. For an
// unknown session or another user's the subquery is NULL, so reads find no rows instead of
// failing.
constexpr std::string_view ofSession = R"(
    JOIN ai_runtime_segments segment ON segment.row_id = event.segment
    WHERE event.session = (SELECT row_id FROM ai_runtime_sessions
                           WHERE id = ? AND service = ? AND tenant_id = ? AND user_id = ?))";

}  // namespace

Result<Store::Appended> Store::append(const std::string& sessionID, const FindPlace& findPlace, const Check& check,
                                      std::vector<EventEnvelope>& taken, EventQueue& events) {
  constexpr std::size_t enough = 500;  // others have to write, too
  Appended stored;
  auto written = bridge_.database().transact([&](auto& transaction) -> Result<> {
    auto place = TRY(findPlace(transaction));
    while (true) {
      // The size of `stored` is also the index of the next event to handle. The queue is asked
      // again only when all taken ones are done, and then emptied, so a batch can exceed the
      // limit: with 499 stored and 40 waiting, 539 are written.
      if (stored.size() == taken.size() && stored.size() < enough) {
        for (auto& event : events.pollAll()) taken.push_back(std::move(event));
      }
      if (stored.size() == taken.size()) return {};
      auto checked = check(taken[stored.size()]);
      if (checked) {
        stored.push_back(TRY(insertEvent(transaction, place, std::move(*checked))));
      } else {
        // A refused event keeps its position, so that results and `taken` match one to one.
        stored.push_back(fail(checked.error()));
      }
    }
  });
  // An unknown session or segment says nothing about whether events can be stored, so it isn't
  // kept as trouble.
  if (!written && !written.error().is(errors::notFound)) wakeReaders(sessionID, written.error().text());
  // Has to return before `taken` is cleared: the caller tries again with these events.
  TRY(written);
  taken.clear();
  wakeReaders(sessionID);
  return stored;
}

Result<Store::Appended> Store::appendEvents(const Admission& at, std::vector<EventEnvelope>& taken,
                                            EventQueue& events) {
  auto find = [&](auto& transaction) { return findPlace(transaction, at); };
  auto check = [&](const EventEnvelope& event) { return checkEvent(at.sessionID, at.segmentID, event); };
  return append(at.sessionID, find, check, taken, events);
}

Result<Store::Appended> Store::appendInternalEvents(const std::string& sessionID, const std::string& segmentID,
                                                    std::vector<EventEnvelope>& taken, EventQueue& events) {
  auto find = [&](auto& transaction) -> Result<Place> {
    auto place = TRY(findPlaceOfAnybody(transaction, sessionID, segmentID));
    place.runningTurn.clear();  // what a run asks the user is answered by way of the run
    return place;
  };
  // Takes a copy, as hideCause() changes it and `taken` must stay as it was for another try.
  auto check = [&](EventEnvelope event) -> Result<NewEvent> {
    if (text::isBlank(event.eventID)) return fail("AI runtime event ID is required");
    if (event.kind == "error") hideCause(event.data);
    return checkEvent(sessionID, segmentID, std::move(event));
  };
  auto stored = TRY(append(sessionID, find, check, taken, events));
  auto isEnd = [](const auto& event) { return event && isTerminalRuntimeStatus(event->data.status); };
  // The end of a run is when its pieces are complete enough to pack. The events are stored by
  // then, so a failure to pack doesn't become the caller's.
  if (std::any_of(stored.begin(), stored.end(), isEnd)) {
    orLog("pack a run's answer", packPieces(bridge_.database(), sessionID));
  }
  return stored;
}

Result<EventEnvelope> Store::appendEvent(const Admission& at, EventEnvelope event) {
  // With an empty queue there is exactly one result, which may itself be the refusal of the event.
  EventQueue none(1);
  std::vector<EventEnvelope> only{std::move(event)};
  return std::move(TRY(appendEvents(at, only, none)).front());
}

Result<std::vector<EventEnvelope>> Store::readEvents(const Context& context, const Account& account,
                                                     const std::string& sessionID, std::uint64_t after, int limit,
                                                     std::size_t mostBytes) {
  constexpr std::size_t envelope = 300;  // without its data
  std::vector<EventEnvelope> events;
  std::size_t size = 0;
  auto take = [&](EventEnvelope event, std::size_t data) {
    size += envelope + data;
    // The first event is taken whatever its size, or a reader would get nothing and believe it is
    // at the end. With mostBytes 1000 and 400 bytes of data each, the second would make 1400 and
    // is left out. The limit is checked here too, since one row can unpack to many events.
    bool hasRoom = events.empty() || (size <= mostBytes && events.size() < std::size_t(limit));
    if (hasRoom) events.push_back(std::move(event));
    return hasRoom;
  };
  auto query =
      fmt::format("SELECT {} FROM ai_runtime_events event {} AND event.sequence > ? ORDER BY event.sequence LIMIT ?",
                  eventColumns, ofSession);
  TRY(bridge_.database().read(
      context, {std::move(query), {sessionID, account.service, account.tenantID, account.userID, after, limit}},
      [&](const Row& row) {
        if (row.view(4) != packedPieces) return take(eventOf(row, sessionID), row.view(5).size());
        for (const auto& event : unpackPieces(row.view(5))) {
          // Skips pieces that the reader has: with `after` 35, pieces 31 to 40 give 36 to 40.
          if (event.sequence > after && !take(event, event.data.text.size())) return false;
        }
        return true;
      }));
  return events;
}

Result<> Store::readBack(const Context& context, const Account& account, const std::string& sessionID,
                         std::uint64_t after, std::uint64_t before,
                         const std::function<bool(const Recalled& event)>& take) {
  auto query = fmt::format(R"(SELECT event.sequence, event.kind, event.data FROM ai_runtime_events event {} AND
                                event.sequence > ? AND event.sequence < ? ORDER BY event.sequence DESC)",
                           ofSession);
  auto pieces = [](const Row& row) {
    EventData joined;
    for (const auto& piece : unpackPieces(row.view(2))) joined.text += piece.data.text;
    return joined;
  };
  // Data that can't be decoded reads as empty, and doesn't end the whole read.
  auto data = [](const Row& row) { return json::decode<EventData>(row.view(2)).value_or(EventData()); };
  return bridge_.database().read(
      context, {std::move(query), {sessionID, account.service, account.tenantID, account.userID, after, before}},
      [&](const Row& row) {
        bool isPacked = row.view(1) == packedPieces;
        // `kind` and `data` refer to the current row, so `take` must use them before it returns
        // and keep neither.
        return take({.kind = isPacked ? "message.delta" : row.view(1),
                     .sequence = std::uint64_t(row.number(0)),
                     .data = [&] { return isPacked ? pieces(row) : data(row); }});
      });
}

std::string Store::trouble(const std::string& sessionID) {
  std::lock_guard lock(mutex_);
  auto found = troubles_.find(sessionID);
  return found == troubles_.end() ? "" : found->second;
}

Store::Watch Store::watch(const std::string& sessionID, Waiter& waiter) {
  std::lock_guard lock(mutex_);
  // The handle keeps the iterator, which stays valid while other watchers come and go.
  return Watch(*this, watching_.emplace(sessionID, &waiter));
}

Store::Watch::~Watch() {
  // Moved from: the other handle removes the entry.
  if (!store_) return;
  std::lock_guard lock(store_->mutex_);
  store_->watching_.erase(place_);
}

void Store::wakeReaders(const std::string& sessionID, std::string trouble) {
  std::lock_guard lock(mutex_);
  if (trouble.empty()) {
    troubles_.erase(sessionID);
  } else {
    troubles_.insert_or_assign(sessionID, std::move(trouble));
  }
  auto [first, last] = watching_.equal_range(sessionID);
  // Wakes under the lock, so no wake is under way once a handle is gone and its waiter may go too.
  // wake() must therefore not call trouble() or watch(), nor drop a handle: the mutex isn't
  // recursive.
  for (auto place = first; place != last; ++place) place->second->wake();
}

}  // namespace pelora::runtime
