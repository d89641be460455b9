/*
 * Lists what turns ask the user and reserves single requests for an answer. Claiming moves a
 * request from "pending" to "answering", and putting it back reverses that. Each change finds the
 * place and updates the row in one transaction, with the old state as a condition.
 */
#include "runtime/stored_events.h"

namespace pelora::runtime {

namespace {

// requestOf() reads these by position, so both have to change together. Conditions and further
// joins are added behind it.
constexpr std::string_view columns = R"(SELECT request_id, segment.id, kind, subject, supports_session,
                                               requested_sequence
                                        FROM ai_runtime_requests request
                                        JOIN ai_runtime_segments segment ON segment.row_id = request.segment)";

PendingRequest requestOf(const Row& row) {
  return {.requestID = row.text(0),
          .segmentID = row.text(1),
          .kind = row.text(2),
          .subject = row.text(3),
          .supportsSession = row.number(4) != 0,
          .sequence = std::uint64_t(row.number(5))};
}

Result<> changeState(Database::Transaction& transaction, const Place& place, const std::string& requestID,
                     std::string_view from, std::string_view to) {
  // When the request isn't in the state `from`, no row changes and this still succeeds. Putting
  // back one that has been resolved meanwhile thus doesn't make it pending again.
  TRY(transaction.run({R"(UPDATE ai_runtime_requests SET state = ?
                          WHERE session = ? AND segment = ? AND request_id = ? AND state = ?)",
                       {to, place.session, place.segment, requestID, from}}));
  return {};
}

}  // namespace

Result<std::vector<PendingRequest>> Store::pendingRequests(const Context& context, const Account& account,
                                                           const std::string& sessionID) {
  std::vector<PendingRequest> requests;
  auto query = fmt::format(R"({} JOIN ai_runtime_sessions session ON session.row_id = request.session
                              WHERE session.id = ? AND service = ? AND tenant_id = ? AND user_id = ? AND
                                state = 'pending'
                              ORDER BY requested_sequence)",
                           columns);
  // Another user's session gives an empty list, not an error.
  TRY(bridge_.database().read(context,
                              {std::move(query), {sessionID, account.service, account.tenantID, account.userID}},
                              into(requests, requestOf)));
  return requests;
}

Result<PendingRequest> Store::claimRequest(const Admission& at, std::string_view kind, const std::string& requestID) {
  std::optional<PendingRequest> claimed;
  TRY(bridge_.database().transact([&](auto& transaction) -> Result<> {
    auto place = TRY(findPlace(transaction, at));
    // The turn has to be the running one, so a request left from an earlier turn can't be claimed.
    // Session, segment and request id are the table's key: at most one row fits.
    auto query = fmt::format(R"({} WHERE request.session = ? AND request.segment = ? AND request_id = ? AND turn = ? AND
                                kind = ? AND state = 'pending')",
                             columns);
    TRY(transaction.read({std::move(query), {place.session, place.segment, requestID, place.runningTurn, kind}},
                         into(claimed, requestOf)));
    if (!claimed) {
      return fail(errors::notFound,
                  "no pending request with that id (it may have been answered, timed out, or the run stopped)");
    }
    // In the same transaction as the read above, so that of two answers to one request only the
    // first finds it pending.
    return changeState(transaction, place, requestID, "pending", "answering");
  }));
  // Has a value here, as the transaction fails without one. It was read before the change of
  // state.
  return std::move(*claimed);
}

Result<> Store::putBackRequest(const Admission& at, const std::string& requestID) {
  return bridge_.database().transact([&](auto& transaction) -> Result<> {
    auto place = TRY(findPlace(transaction, at));
    // Compares no turn, unlike claimRequest(): the state "answering" is enough.
    return changeState(transaction, place, requestID, "answering", "pending");
  });
}

}  // namespace pelora::runtime
