/*
 * Keeps the turns of a session from their beginning to their end, and finds those that another
 * bridge has left running. Each writing method looks up the Place of its admission inside a
 * transaction; insertEvent moves the Place's last sequence on, and the turn's own bounds are taken
 * from it afterwards. Methods that write events wake the readers once the transaction is through,
 * so that they find the events there. The queries for turns share one list of columns, which
 * turnOf reads by position.
 */
#include "runtime/stored_events.h"

namespace pelora::runtime {

namespace {

// The positions count: turnOf reads these nine as 0 to 8, and abandonedTurns puts its own columns
// behind them, from 9 on. A column added here moves all of those.
constexpr std::string_view turnColumns = R"(
    turn.request_id, segment.id, turn.status, turn.effect_started, turn.first_sequence, turn.last_sequence,
    turn.recoveries, turn.started_at, turn.stopped)";
// The names `turn`, `segment` and `session` are used by the column list, by lastTurn and the other
// callers that add conditions.
constexpr std::string_view turnTables = R"(
    FROM ai_runtime_turns turn
    JOIN ai_runtime_segments segment ON segment.row_id = turn.segment
    JOIN ai_runtime_sessions session ON session.row_id = turn.session)";

// A refused turn has a status of its own in the table, but goes out as "failed" with `refused`
// set. The initializers follow the order of the struct, not that of the columns, so `stopped`
// reads 8 before the sequences read 4 and 5.
Turn turnOf(const Row& row) {
  return {.requestID = row.text(0),
          .segmentID = row.text(1),
          .status = row.view(2) == refusedStatus ? "failed" : row.text(2),
          .refused = row.view(2) == refusedStatus,
          .effectStarted = row.number(3) != 0,
          .stopped = row.number(8) != 0,
          .firstSequence = std::uint64_t(row.number(4)),
          .lastSequence = std::uint64_t(row.number(5)),
          .recoveries = int(row.number(6)),
          .startedAt = row.time(7)};
}

AbandonedTurn abandonedTurnOf(const Row& row) {
  AbandonedTurn abandoned{.at = {.account = {row.text(9), std::uint64_t(row.number(10)), std::uint64_t(row.number(11))},
                                 .sessionID = row.text(12),
                                 .segmentID = row.text(1),
                                 .logicalConversationID = row.text(13)},
                          .turn = turnOf(row),
                          .audit = row.number(14) != 0};
  // A turn whose request can't be decoded is still returned, just without it, so that it can be
  // dealt with.
  if (auto request = json::decode<ExecutionRequest>(row.view(15))) abandoned.request = std::move(*request);
  return abandoned;
}

// Empty when there is no such turn. It looks through the whole session and not just one segment,
// so a request id stays used after a change of provider.
Result<std::string> statusOf(Database::Transaction& transaction, const Place& place, const std::string& requestID) {
  std::string status;
  TRY(transaction.read(
      {"SELECT status FROM ai_runtime_turns WHERE session = ? AND request_id = ?", {place.session, requestID}},
      into(status, textOf(0))));
  return status;
}

// The request as it is stored. The agent's name for its session is kept apart, and sealed.
std::string withoutCursor(ExecutionRequest request) {
  // The parameter is a copy, so the caller's request keeps its cursor.
  request.resumeCursor.clear();
  return json::encode(request);
}

// A conversation is as new as its last turn.
Result<> renewSession(Database::Transaction& transaction, const Place& place) {
  TRY(transaction.run(
      {"UPDATE ai_runtime_sessions SET updated_at = ? WHERE row_id = ?", {Time::now(), place.session}}));
  return {};
}

// Whatever the turn asked the user, nobody waits for the answer any more.
Result<> expireRequests(Database::Transaction& transaction, const Place& place, const std::string& requestID) {
  // Resolved requests stay as they are, since findAnswer uses their resolved_sequence to find the
  // earlier answer.
  TRY(transaction.run({R"(UPDATE ai_runtime_requests SET state = 'expired'
                          WHERE session = ? AND turn = ? AND state IN ('pending', 'answering'))",
                       {place.session, requestID}}));
  return {};
}

}  // namespace

Result<> Store::beginTurn(const Admission& at, const std::string& requestID, std::vector<EventEnvelope> events,
                          const ExecutionRequest* request) {
  // Without a request NULL is stored, and the turn then has none to offer if it is abandoned.
  auto bound = request ? std::optional(withoutCursor(*request)) : std::nullopt;
  TRY(bridge_.database().transact([&](auto& transaction) -> Result<> {
    auto place = TRY(findPlace(transaction, at));
    auto status = TRY(statusOf(transaction, place, requestID));
    // Asked first, so that a repeated request learns that it had its turn, even if that turn is
    // still running or the provider has changed since.
    if (!status.empty()) return fail(errors::exists, "the request has had its turn already");
    if (!place.active) return isWithOtherProvider();
    // This keeps a segment to one running turn, which findPlace relies on when it joins that turn
    // to the segment.
    if (!place.runningTurn.empty()) return isStillWorking();
    for (auto& event : events) {
      // One event that doesn't pass keeps the whole turn from beginning, unlike in completeTurn.
      auto checked = TRY(checkEvent(at.sessionID, at.segmentID, std::move(event)));
      TRY(insertEvent(transaction, place, std::move(checked)));
    }
    // Runs after the events, so first_sequence lies behind them: with 10 as the last sequence, two
    // events get 11 and 12 and the turn starts at 13. The status is left to the table's default,
    // which has to be 'running' for the other queries. The bridge's id is what abandonedTurns
    // later compares.
    TRY(transaction.run(
        {R"(INSERT INTO ai_runtime_turns (session, request_id, segment, first_sequence, bridge, request, started_at)
            VALUES (?, ?, ?, ?, ?, ?, ?))",
         {place.session, requestID, place.segment, place.lastSequence + 1, id_, bound, Time::now()}}));
    return renewSession(transaction, place);
  }));
  wakeReaders(at.sessionID);
  return {};
}

// The change is SQL text that goes into the statement, so it must be a constant, as in the callers
// here. The status isn't looked at, so a finished turn can be changed too, and only a missing one
// is a failure.
Result<> Store::changeTurn(const Admission& at, const std::string& requestID, std::string_view change) {
  return bridge_.database().transact([&](auto& transaction) -> Result<> {
    auto place = TRY(findPlace(transaction, at));
    auto query = fmt::format("UPDATE ai_runtime_turns SET {} WHERE session = ? AND request_id = ?", change);
    auto changed = TRY(transaction.run({std::move(query), {place.session, requestID}}));
    if (changed == 0) return resourceNotFound();
    return {};
  });
}

// The mark stays until setNativeSessionRef is given an empty reference, and that passes over a
// running turn.
Result<> Store::markTurnEffectStarted(const Admission& at, const std::string& requestID) {
  return changeTurn(at, requestID, "effect_started = 1");
}

Result<> Store::markTurnStopped(const Admission& at, const std::string& requestID) {
  return changeTurn(at, requestID, "stopped = 1");
}

Result<> Store::completeTurn(const Admission& at, const std::string& requestID, const std::string& status,
                             std::vector<EventEnvelope> events) {
  TRY(bridge_.database().transact([&](auto& transaction) -> Result<> {
    auto place = TRY(findPlace(transaction, at));
    auto before = TRY(statusOf(transaction, place, requestID));
    if (before.empty()) return resourceNotFound();
    // Ending a turn twice succeeds, but the first status stays and the new events are dropped.
    // This leaves only the transaction: the readers are still woken and the pieces packed.
    if (before != "running") return {};
    for (auto& event : events) {
      // One that is no good doesn't keep the turn from ending.
      auto checked = checkEvent(at.sessionID, at.segmentID, std::move(event));
      if (checked) TRY(insertEvent(transaction, place, std::move(*checked)));
    }
    // last_sequence includes the events just written: 20 before and two new ones give 22. The
    // stored request is only of use to a running turn, so it goes.
    TRY(transaction.run({R"(UPDATE ai_runtime_turns SET status = ?, last_sequence = ?, finished_at = ?, request = NULL
                            WHERE session = ? AND request_id = ?)",
                         {status, place.lastSequence, Time::now(), place.session, requestID}}));
    TRY(renewSession(transaction, place));
    // Has to come after the events, as one of them may have opened a request that would otherwise
    // stay pending.
    return expireRequests(transaction, place, requestID);
  }));
  wakeReaders(at.sessionID);
  // The turn has ended in the tables by now, so a failure to pack is only logged.
  orLog("pack an answer", packPieces(bridge_.database(), at.sessionID));
  return {};
}

Result<> Store::readTurns(const Context& context, const Account& account, const std::string& sessionID,
                          std::string_view rest, std::vector<SQLValue> values, const RowHandler& row) {
  auto query = fmt::format("SELECT {} {} WHERE session.id = ? AND service = ? AND tenant_id = ? AND user_id = ? {}",
                           turnColumns, turnTables, rest);
  // The fixed conditions come first in the query, so their four values go in front of those that
  // belong to `rest`.
  values.insert(values.begin(), {sessionID, account.service, account.tenantID, account.userID});
  return bridge_.database().read(context, {std::move(query), std::move(values)}, row);
}

Result<std::optional<Turn>> Store::findTurn(const Context& context, const Account& account,
                                            const std::string& sessionID, const std::string& requestID) {
  std::optional<Turn> turn;
  TRY(readTurns(context, account, sessionID, "AND turn.request_id = ?", {requestID}, into(turn, turnOf)));
  return turn;
}

// The row number tells which turn was added last.
Result<std::optional<Turn>> Store::lastTurn(const Context& context, const Account& account,
                                            const std::string& sessionID) {
  std::optional<Turn> turn;
  TRY(readTurns(context, account, sessionID, "ORDER BY turn.rowid DESC LIMIT 1", {}, into(turn, turnOf)));
  return turn;
}

Result<std::vector<Turn>> Store::turnsSinceCompleted(const Context& context, const Account& account,
                                                     const std::string& sessionID) {
  std::vector<Turn> turns;
  // The last completed turn is included: if turn 1 is completed and 2 and 3 have failed, the
  // result is 3, 2, 1. With none completed the bound is 0 and all turns come. The session's id is
  // bound a second time, for the inner query.
  constexpr std::string_view rest = R"(
      AND turn.rowid >= coalesce((SELECT max(rowid) FROM ai_runtime_turns
                                  WHERE session = (SELECT row_id FROM ai_runtime_sessions WHERE id = ?) AND
                                    status = 'completed'), 0)
      ORDER BY turn.rowid DESC)";
  TRY(readTurns(context, account, sessionID, rest, {sessionID}, into(turns, turnOf)));
  return turns;
}

// Covers all accounts, the oldest turn first. Turns that run under this store's own id are left
// out, as they are not abandoned.
Result<std::vector<AbandonedTurn>> Store::abandonedTurns(const Context& context) {
  std::vector<AbandonedTurn> turns;
  auto query =
      fmt::format(R"(SELECT {}, service, tenant_id, user_id, session.id, logical_conversation_id, audit, request
                     {} WHERE turn.status = 'running' AND bridge <> ? ORDER BY turn.started_at)",
                  turnColumns, turnTables);
  TRY(bridge_.database().read(context, {std::move(query), {id_}}, into(turns, abandonedTurnOf)));
  return turns;
}

// Writes the event and expires what the turn had asked, both or neither. The status isn't touched,
// so the turn goes on as running.
Result<> Store::takeOverTurn(const Admission& at, const std::string& requestID, EventEnvelope event) {
  TRY(bridge_.database().transact([&](auto& transaction) -> Result<> {
    auto place = TRY(findPlace(transaction, at));
    auto checked = TRY(checkEvent(at.sessionID, at.segmentID, event));
    TRY(insertEvent(transaction, place, std::move(checked)));
    return expireRequests(transaction, place, requestID);
  }));
  wakeReaders(at.sessionID);
  return {};
}

Result<> Store::countRecovery(const Admission& at, const std::string& requestID) {
  return changeTurn(at, requestID, "recoveries = recoveries + 1");
}

}  // namespace pelora::runtime
