/*
 * Brings the service's copy of a session up to date in portions and notes after each one how far
 * it got, so that a failed call repeats one portion at most.
 */
#include "runtime/session_sync.h"

#include "base/json_object.h"
#include "base/product_settings.h"
#include "bridge/cloud.h"

namespace pelora::runtime {

namespace {

constexpr int mostEventsSent = 500;
constexpr std::size_t mostBytesSent = 1 << 20;

}  // namespace

Result<std::uint64_t> SessionSync::send(const Context& context, const Account& account, const std::string& sessionID) {
  auto cloud = TRY(signedIn(bridge_));
  if (cloud.account != account) return fail("somebody else has signed in");
  auto held = TRY(sending_.take(context, sessionID));
  // Read only once the lock is held, so that syncedSequence includes what an earlier call has
  // sent.
  auto session = TRY(store_.session(context, account, sessionID));
  auto sent = session.syncedSequence;
  while (true) {
    const auto events = TRY(store_.readEvents(context, account, sessionID, sent, mostEventsSent, mostBytesSent));
    const auto next = events.empty() ? sent : events.back().sequence;
    // The session itself may have changed without an event.
    auto portion = json::encode(json::object("session", session, "segments", session.segments, "events", events));
    TRY(remoteHostRequest(context.within(30s), cloud, "POST", product::cloud::runtimeSessions, portion));
    TRY(store_.setSyncedSequence(account, sessionID, next));
    // Without new events next equals sent, and the one request has still carried the session.
    // lastSequence dates from before the loop: later events may be left to the next call.
    if (next == sent || next >= session.lastSequence) return next;
    sent = next;
  }
}

}  // namespace pelora::runtime
