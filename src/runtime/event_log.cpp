#include "base/secrets.h"
#include "base/text.h"
#include "runtime/stored_events.h"

namespace pelora::runtime {

namespace {

// Others than adapters may tell what isn't meant for users.
void hideCause(EventData& data) {
  constexpr std::string_view allowed = "abcdefghijklmnopqrstuvwxyz0123456789-_";
  std::string code(text::trim(data.code));
  bool known = !code.empty() && code.size() <= 64 && code.find_first_not_of(allowed) == std::string::npos;
  data = {.message = "The AI runtime could not complete this request.", .code = known ? code : "execution_failed"};
}

}  // namespace

Result<std::vector<Result<EventEnvelope>>> Store::append(const Admission& at, EventQueue& events, Teller teller) {
  constexpr std::size_t enough = 500;  // others have to write, too
  bool internal = teller == Teller::somebodyElse;
  std::vector<Result<EventEnvelope>> stored;
  TRY(bridge_.database().transact([&](auto& transaction) -> Result<> {
    auto place =
        TRY(internal ? findPlaceOfAnybody(transaction, at.sessionID, at.segmentID) : findPlace(transaction, at));
    if (internal) place.runningTurn.clear();  // what a run asks the user is answered by way of the run
    for (auto taken = events.pollAll(); !taken.empty(); taken = events.pollAll()) {
      for (auto& event : taken) {
        if (internal && event.kind == "error") hideCause(event.data);
        auto checked = checkEvent(at.sessionID, at.segmentID, std::move(event));
        if (checked) {
          stored.push_back(TRY(insertEvent(transaction, place, std::move(*checked))));
        } else {
          stored.push_back(fail(checked.error()));
        }
      }
      if (stored.size() >= enough) break;
    }
    return {};
  }));
  wakeReaders(at.sessionID);
  return stored;
}

Result<std::vector<Result<EventEnvelope>>> Store::appendEvents(const Admission& at, EventQueue& events) {
  return append(at, events, Teller::adapter);
}

Result<EventEnvelope> Store::appendEvent(const Admission& at, EventEnvelope event) {
  EventQueue only(1);
  only.offer(std::move(event));
  auto stored = TRY(appendEvents(at, only));
  return std::move(stored.front());
}

Result<std::vector<Result<EventEnvelope>>> Store::appendInternalEvents(const std::string& sessionID,
                                                                       const std::string& segmentID,
                                                                       EventQueue& events) {
  return append({.sessionID = sessionID, .segmentID = segmentID}, events, Teller::somebodyElse);
}

namespace {

constexpr std::string_view ofSession = R"(
    JOIN ai_runtime_segments segment ON segment.row_id = event.segment
    WHERE event.session = (SELECT row_id FROM ai_runtime_sessions
                           WHERE id = ? AND service = ? AND tenant_id = ? AND user_id = ?))";

}  // namespace

Result<std::vector<EventEnvelope>> Store::readEvents(const Context& context, const Account& account,
                                                     const std::string& sessionID, std::uint64_t after, int limit) {
  std::vector<EventEnvelope> events;
  auto query =
      fmt::format("SELECT {} FROM ai_runtime_events event {} AND event.sequence > ? ORDER BY event.sequence LIMIT ?",
                  eventColumns, ofSession);
  TRY(bridge_.database().read(
      context, {std::move(query), {sessionID, account.service, account.tenantID, account.userID, after, limit}},
      into(events, [&](const Row& row) { return eventOf(row, sessionID); })));
  return events;
}

Result<std::vector<EventEnvelope>> Store::lastMessages(const Context& context, const Account& account,
                                                       const std::string& sessionID, std::size_t mostBytes) {
  std::vector<EventEnvelope> messages;
  // SQLite itself would rather look through all the pieces between them.
  auto query = fmt::format(R"(SELECT {} FROM ai_runtime_events event INDEXED BY ai_runtime_messages {} AND
                                event.kind = 'message.completed'
                              ORDER BY event.sequence DESC)",
                           eventColumns, ofSession);
  TRY(bridge_.database().read(
      context, {std::move(query), {sessionID, account.service, account.tenantID, account.userID}}, [&](const Row& row) {
        auto message = eventOf(row, sessionID);
        if (message.data.role == "system") return true;
        if (message.data.text.size() > mostBytes) return false;
        mostBytes -= message.data.text.size();
        messages.push_back(std::move(message));
        return true;
      }));
  std::reverse(messages.begin(), messages.end());
  return messages;
}

Store::Watch Store::watch(const std::string& sessionID, Waiter& waiter) {
  std::lock_guard lock(mutex_);
  return Watch(*this, watching_.emplace(sessionID, &waiter));
}

Store::Watch::~Watch() {
  if (!store_) return;
  std::lock_guard lock(store_->mutex_);
  store_->watching_.erase(place_);
}

void Store::wakeReaders(const std::string& sessionID) {
  std::lock_guard lock(mutex_);
  auto [first, last] = watching_.equal_range(sessionID);
  for (auto place = first; place != last; ++place) place->second->wake();
}

}  // namespace pelora::runtime
