/*
 * Admits requests to a conversation's session, reads sessions back and keeps the sealed reference
 * of a segment. Both admitting methods check the provider and then meet in admitTo, which works in
 * one transaction: without an open segment it adds a session and its first segment, with the same
 * provider it renews the open segment, and with another one it closes that segment and adds the
 * next. The Admission that comes out, an account with a session id and a segment id, is what the
 * later calls are given to find the rows again. Inside the tables the rows are tied by number,
 * while callers see only the text ids.
 */
#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"
#include "runtime/stored_events.h"

namespace pelora::runtime {

namespace {

// The numbers serve further statements in the same transaction, and the text ids go out in the
// Admission.
struct ActiveSegment {
  std::int64_t session = 0, segment = 0;
  std::string sessionID, segmentID, providerInstanceID;
  bool working = false;  // on a turn
};

// None when the conversation has no session yet.
Result<std::optional<ActiveSegment>> findActive(Database::Transaction& transaction, const Account& account,
                                                const std::string& conversation) {
  std::optional<ActiveSegment> found;
  const auto& [service, tenantID, userID] = account;
  // A segment is open as long as closed_at is NULL. The inner join gives no row for a session
  // without an open segment, and admitTo would then add a new session, so a segment may be closed
  // only together with adding its successor.
  TRY(transaction.read({R"(SELECT session.row_id, segment.row_id, session.id, segment.id, segment.provider_instance_id,
                         EXISTS (SELECT 1 FROM ai_runtime_turns WHERE segment = segment.row_id AND status = 'running')
                  FROM ai_runtime_sessions session
                  JOIN ai_runtime_segments segment ON segment.session = session.row_id AND segment.closed_at IS NULL
                  WHERE service = ? AND tenant_id = ? AND user_id = ? AND logical_conversation_id = ?)",
                        {service, tenantID, userID, conversation}},
                       into(found, [](const Row& row) {
                         return ActiveSegment{row.number(0), row.number(1), row.text(2),
                                              row.text(3),   row.text(4),   row.number(5) != 0};
                       })));
  return found;
}

// Feature, surface, data policy, client request id and the audit mark are written only here. A
// later admission to the same conversation leaves them as the first one set them.
Result<std::int64_t> addSession(Database::Transaction& transaction, const Admission& admission,
                                const AdmissionRequest& request, bool audit) {
  const auto& [service, tenantID, userID] = admission.account;
  // Taken once, so that a new session has the same creation and update time.
  auto now = Time::now();
  TRY(transaction.run(
      {R"(INSERT INTO ai_runtime_sessions
            (id, service, tenant_id, user_id, logical_conversation_id, client_request_id, audit,
             feature, surface, data_policy, resource_type, resource_ref, created_at, updated_at)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?))",
       {admission.sessionID, service, tenantID, userID, request.logicalConversationID, request.clientRequestID, audit,
        request.feature, request.surface, request.dataPolicy, request.resourceType, request.resourceRef, now, now}}));
  // Has to be asked for before addSegment runs, as that inserts a row of its own.
  return transaction.lastRowID();
}

// Names no closing time, so the column's default has to be NULL for findActive to see the segment
// as open. The transition id is stored with it because changeProvider recognizes a repeated
// transition by it.
Result<> addSegment(Database::Transaction& transaction, std::int64_t session, const std::string& id,
                    const AdmissionRequest& request, const std::string& providerInstanceID) {
  TRY(transaction.run({R"(INSERT INTO ai_runtime_segments
                            (id, session, provider_instance_id, model, permission_posture, tool_profile,
                             transition_client_request_id, created_at)
                          VALUES (?, ?, ?, ?, ?, ?, ?, ?))",
                       {id, session, providerInstanceID, request.model, request.permissionPosture, request.toolProfile,
                        request.transitionClientRequestID, Time::now()}}));
  return {};
}

// The next turn's model, and what it may do.
Result<> renewSegment(Database::Transaction& transaction, const ActiveSegment& active,
                      const AdmissionRequest& request) {
  // Changes the open segment in place, also while a turn is running on it, since admitTo doesn't
  // look at `working` on this path. It is beginTurn that then refuses a second turn.
  TRY(transaction.run(
      {"UPDATE ai_runtime_segments SET model = ?, permission_posture = ?, tool_profile = ? WHERE row_id = ?",
       {request.model, request.permissionPosture, request.toolProfile, active.segment}}));
  return {};
}

// Leaves the active segment for a new one. The same transition leads to the same segment again.
Result<std::string> changeProvider(Database::Transaction& transaction, const ActiveSegment& active,
                                   const AdmissionRequest& request, const std::string& providerInstanceID) {
  const auto& transition = request.transitionClientRequestID;
  // Without a transition id a change of provider couldn't be recognized when it is repeated, so it
  // is refused.
  if (transition.empty()) return isWithOtherProvider();
  std::string segment;
  TRY(transaction.read({"SELECT id FROM ai_runtime_segments WHERE session = ? AND transition_client_request_id = ?",
                        {active.session, transition}},
                       into(segment, textOf(0))));
  // Comes before the check for a running turn, as a repeat changes nothing. If t1 led from segment
  // A to B and t2 from B to C, then t1 sent again gets B, though B is closed by now, and beginTurn
  // starts no new turn there.
  if (!segment.empty()) return segment;
  // A running turn belongs to the segment that would be closed here, so the change has to wait for
  // its end.
  if (active.working) return isStillWorking();
  TRY(transaction.run(
      {"UPDATE ai_runtime_segments SET closed_at = ? WHERE row_id = ?", {Time::now(), active.segment}}));
  segment = newUUID();
  TRY(addSegment(transaction, active.session, segment, request, providerInstanceID));
  return segment;
}

// The column name becomes part of the SQL text, so it must be a constant from the code, as it is
// in both callers. The id itself is bound as a value.
Result<Session> readSession(Database& database, const Context& context, const Account& account,
                            std::string_view idColumn, const std::string& id) {
  std::optional<Session> session;
  std::int64_t rowID = 0;
  // The table has to be called `session` here, because lastSequenceColumn refers to it by that
  // name.
  auto query = fmt::format(R"(SELECT row_id, id, logical_conversation_id, feature, surface, data_policy, resource_type,
                                     resource_ref, {}, synced_sequence, created_at, updated_at
                              FROM ai_runtime_sessions session
                              WHERE service = ? AND tenant_id = ? AND user_id = ? AND {} = ?)",
                           lastSequenceColumn, idColumn);
  TRY(database.read(context, {std::move(query), {account.service, account.tenantID, account.userID, id}},
                    into(session, [&](const Row& row) {
                      // Session has no place for the row number, but the query for the segments
                      // needs it, so it is kept on the side.
                      rowID = row.number(0);
                      return Session{row.text(1),
                                     row.text(2),
                                     row.text(3),
                                     row.text(4),
                                     row.text(5),
                                     row.text(6),
                                     row.text(7),
                                     std::uint64_t(row.number(8)),
                                     std::uint64_t(row.number(9)),
                                     row.time(10),
                                     row.time(11)};
                    })));
  // A session of another account ends here as well, and looks the same as one that doesn't exist.
  if (!session) return resourceNotFound();
  // Closed segments are included, in the order in which they were added.
  TRY(database.read(context,
                    {R"(SELECT id, provider_instance_id, model, permission_posture, tool_profile, created_at, closed_at
                        FROM ai_runtime_segments WHERE session = ? ORDER BY row_id)",
                     {rowID}},
                    into(session->segments, [](const Row& row) {
                      return Segment{row.text(0), row.text(1), row.text(2), row.text(3),
                                     row.text(4), row.time(5), row.time(6)};
                    })));
  return std::move(*session);
}

// Goes to seal along with a reference and to unseal along with what was stored, so both have to
// get the same text: session "s1" and segment "g1" give "s1/g1".
std::string ownerOf(const Admission& at) { return at.sessionID + "/" + at.segmentID; }

}  // namespace

// With the text "Not ready" and the health message "no login" this reads "Not ready: no login". A
// blank message leaves out the colon.
Failure notReady(const ProviderInstance& instance, std::string_view text) {
  const auto& reason = instance.health.message;
  return fail(providerNotReady, "{}{}{}", text, text::isBlank(reason) ? "" : ": ", reason);
}

// Takes an instance by its location or by the one fixed id, whatever location that has. One that
// is neither gets the same failure as one that isn't ready, even if it is.
Result<Admission> Store::admit(const Account& account, const AdmissionRequest& request,
                               const ProviderInstance& instance) {
  bool ofThisDesktop = instance.location == "desktop" || instance.id == "cloud-desktop";
  if (!ofThisDesktop || !instance.ready()) return notReady(instance);
  return admitTo(account, request, instance, false);
}

// Takes a ready instance at any location, unlike admit. The audit mark reaches only a session that
// is new, as an existing one keeps its own.
Result<Admission> Store::admitLifecycleAudit(const Account& account, const AdmissionRequest& request,
                                             const ProviderInstance& instance) {
  if (!instance.ready()) return notReady(instance, "AI runtime provider is not ready for lifecycle auditing");
  return admitTo(account, request, instance, true);
}

Result<Admission> Store::admitTo(const Account& account, const AdmissionRequest& request,
                                 const ProviderInstance& instance, bool audit) {
  if (text::isBlank(request.logicalConversationID)) return namesNoConversation();
  // Both new ids are meant for a conversation without a session. Where there is one, they are
  // replaced below by those of the stored rows.
  Admission admitted{account, newUUID(), newUUID(), request.logicalConversationID};
  // Looking up and writing belong in one transaction. If adding the new segment fails, the old one
  // must not stay closed, nor a new session remain without a segment.
  TRY(bridge_.database().transact([&](auto& transaction) -> Result<> {
    auto active = TRY(findActive(transaction, account, request.logicalConversationID));
    if (!active) {
      auto session = TRY(addSession(transaction, admitted, request, audit));
      return addSegment(transaction, session, admitted.segmentID, request, instance.id);
    }
    // Only the resource follows the latest request. If the change of provider is refused further
    // down, this update is dropped with the rest of the transaction.
    TRY(transaction.run(
        {"UPDATE ai_runtime_sessions SET resource_type = ?, resource_ref = ?, updated_at = ? WHERE row_id = ?",
         {request.resourceType, request.resourceRef, Time::now(), active->session}}));
    admitted.sessionID = active->sessionID;
    admitted.segmentID = active->segmentID;
    // A transition id in the request plays no part here, as there is nothing to change to.
    if (active->providerInstanceID == instance.id) return renewSegment(transaction, *active, request);
    // Either a new segment or the one that the same transition got before, so it isn't necessarily
    // the open one.
    admitted.segmentID = TRY(changeProvider(transaction, *active, request, instance.id));
    return {};
  }));
  return admitted;
}

Result<Session> Store::session(const Context& context, const Account& account, const std::string& sessionID) {
  return readSession(bridge_.database(), context, account, "id", sessionID);
}

Result<Session> Store::findSession(const Context& context, const Account& account,
                                   const std::string& logicalConversationID) {
  return readSession(bridge_.database(), context, account, "logical_conversation_id", logicalConversationID);
}

// The number only goes up: with 40 stored, 35 changes nothing and 45 is taken. New events are
// numbered after it through lastSequenceColumn. A session that isn't found is no failure, as the
// count of changed rows isn't looked at.
Result<> Store::setSyncedSequence(const Account& account, const std::string& sessionID, std::uint64_t sequence) {
  TRY(bridge_.database().run({R"(UPDATE ai_runtime_sessions SET synced_sequence = max(synced_sequence, ?)
                                 WHERE id = ? AND service = ? AND tenant_id = ? AND user_id = ?)",
                              {sequence, sessionID, account.service, account.tenantID, account.userID}}));
  return {};
}

Result<std::string> Store::nativeSessionRef(const Context& context, const Admission& at) {
  const auto& [service, tenantID, userID] = at.account;
  // Tells a missing row from an empty reference: the first is a failure, the second means that the
  // segment has none.
  std::optional<std::string> sealed;
  TRY(bridge_.database().read(context,
                              {R"(SELECT segment.native_ref FROM ai_runtime_segments segment
                                  JOIN ai_runtime_sessions session ON session.row_id = segment.session
                                  WHERE session.id = ? AND segment.id = ? AND service = ? AND tenant_id = ? AND
                                    user_id = ?)",
                               {at.sessionID, at.segmentID, service, tenantID, userID}},
                              into(sealed, textOf(0))));
  if (!sealed) return resourceNotFound();
  // A lost key costs the agent's memory, not the turn.
  return sealed->empty() ? "" : unseal(key_, *sealed, ownerOf(at)).value_or("");
}

Result<> Store::setNativeSessionRef(const Admission& at, const std::string& reference) {
  std::string sealed;
  // Sealed before the transaction starts, so a failure here leaves the tables untouched. An empty
  // reference is stored empty, which nativeSessionRef returns without unsealing.
  if (!reference.empty()) sealed = TRY(seal(key_, reference, ownerOf(at)));
  return bridge_.database().transact([&](auto& transaction) -> Result<> {
    auto place = TRY(findPlace(transaction, at));
    // Taking the reference away also resets the effect mark on the segment's turns, in the same
    // transaction. A turn that is still running keeps its mark.
    if (reference.empty()) {
      TRY(transaction.run({R"(UPDATE ai_runtime_turns SET effect_started = 0
                              WHERE session = ? AND segment = ? AND status <> 'running')",
                           {place.session, place.segment}}));
    }
    TRY(transaction.run(
        {"UPDATE ai_runtime_segments SET native_ref = ? WHERE row_id = ?", {SQLBytes{sealed}, place.segment}}));
    return {};
  });
}

}  // namespace pelora::runtime
