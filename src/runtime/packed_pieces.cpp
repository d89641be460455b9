#include "base/gzip.h"
#include "runtime/stored_events.h"

// A piece of an answer is a few letters, and its row some two hundred bytes. Once the turn is over, a row holds many of
// them. Readers get them as they were.
namespace pelora::runtime {

namespace {

constexpr int rowsAtOnce = 2000;  // others have to write, too
constexpr std::size_t bytesAtOnce = 4 << 20, mostOfARow = 1000;

struct Piece {
  std::int64_t segment = 0;
  std::string idStem;
  EventEnvelope event;
};

// What a row says of pieces that follow one another in the same words but for these.
struct Pieces {
  EventEnvelope first;
  std::vector<std::string> ids, texts;
  std::vector<std::int64_t> pauses;  // in nanoseconds, since the one before

  void members(auto&& json) {
    json("first", first);
    json("ids", ids);
    json("texts", texts);
    json("pauses", pauses);
  }
};

bool goesOn(const std::vector<Piece>& pieces, const Piece& next) {
  if (pieces.empty() || pieces.size() == mostOfARow) return false;
  const auto& last = pieces.back();
  return last.segment == next.segment && last.event.data.role == next.event.data.role &&
         last.event.sequence + 1 == next.event.sequence;
}

// Replaces pieces that follow one another.
Result<> replace(Database::Transaction& transaction, std::int64_t session, std::vector<Piece>& pieces) {
  auto some = std::exchange(pieces, {});
  if (some.size() < 2) return {};
  auto first = some.front().event.sequence, last = some.back().event.sequence;
  auto stem = some.front().idStem;
  Pieces told{.first = some.front().event};
  auto time = told.first.occurredAt.nanoseconds();
  for (auto& piece : some) {
    if (piece.idStem != stem) stem.clear();
    auto before = std::exchange(time, piece.event.occurredAt.nanoseconds());
    told.ids.push_back(std::move(piece.event.eventID));
    told.texts.push_back(std::move(piece.event.data.text));
    told.pauses.push_back(time - before);
  }
  std::string packed;
  Gzip gzip(Gzip::Way::pack, [&](std::string_view bytes) -> Result<> { return packed += bytes, Result<>(); });
  TRY(gzip.add(json::encode(told)));
  TRY(gzip.finish());
  TRY(transaction.run(
      {"DELETE FROM ai_runtime_events WHERE session = ? AND sequence BETWEEN ? AND ?", {session, first, last}}));
  TRY(transaction.run(
      {R"(INSERT INTO ai_runtime_events (session, sequence, segment, event_id, renamed, occurred_at, kind, data)
          VALUES (?, ?, ?, ?, 0, ?, ?, ?))",
       {session, last, some.front().segment, stem, last, packedPieces, SQLBytes{packed}}}));
  return {};
}

// False when there is nothing left.
Result<bool> packSome(Database::Transaction& transaction, const std::string& sessionID) {
  std::int64_t session = 0, done = 0;
  TRY(transaction.read({"SELECT row_id, packed_sequence FROM ai_runtime_sessions WHERE id = ?", {sessionID}},
                       [&](const Row& row) { return session = row.number(0), done = row.number(1), false; }));
  std::vector<std::vector<Piece>> rows(1);
  int looked = 0;
  std::size_t size = 0;
  auto query = fmt::format(R"(SELECT {}, event.segment, event.event_id FROM ai_runtime_events event
                              JOIN ai_runtime_segments segment ON segment.row_id = event.segment
                              WHERE event.session = ? AND event.sequence > ? ORDER BY event.sequence LIMIT ?)",
                           eventColumns);
  TRY(transaction.read({std::move(query), {session, done, rowsAtOnce}}, [&](const Row& row) {
    done = row.number(0);
    ++looked;
    if (row.view(4) != "message.delta") return true;
    Piece piece{row.number(6), std::string(stemOf(row.view(7))), eventOf(row, sessionID)};
    if (!goesOn(rows.back(), piece)) rows.emplace_back();
    rows.back().push_back(std::move(piece));
    size += row.view(5).size();
    return size < bytesAtOnce;
  }));
  for (auto& row : rows) TRY(replace(transaction, session, row));
  TRY(transaction.run({"UPDATE ai_runtime_sessions SET packed_sequence = ? WHERE row_id = ?", {done, session}}));
  return looked == rowsAtOnce || size >= bytesAtOnce;
}

}  // namespace

std::string_view stemOf(std::string_view eventID) {
  return eventID.substr(0, eventID.find_last_not_of("0123456789") + 1);
}

Result<> packPieces(Database& database, const std::string& sessionID) {
  constexpr int mostRounds = 10;  // what is left then has time until the next turn's end
  bool isMore = true;
  for (int round = 0; isMore && round < mostRounds; ++round) {
    TRY(database.transact([&](auto& transaction) -> Result<> {
      isMore = TRY(packSome(transaction, sessionID));
      return {};
    }));
  }
  return {};
}

std::vector<EventEnvelope> unpackPieces(std::string_view packed) {
  std::string text;
  Gzip gzip(Gzip::Way::unpack, [&](std::string_view bytes) -> Result<> { return text += bytes, Result<>(); });
  if (!gzip.add(packed)) return {};
  auto told = json::decode<Pieces>(text).value_or(Pieces());
  std::vector<EventEnvelope> events;
  auto event = std::move(told.first);
  for (std::size_t i = 0; i < std::min({told.ids.size(), told.texts.size(), told.pauses.size()}); ++i) {
    event.eventID = std::move(told.ids[i]);
    event.occurredAt = event.occurredAt + std::chrono::nanoseconds(told.pauses[i]);
    event.data.text = std::move(told.texts[i]);
    events.push_back(event);
    ++event.sequence;
  }
  return events;
}

}  // namespace pelora::runtime
