#include "runtime/session_sync.h"

#include "base/product_settings.h"
#include "bridge/cloud.h"

namespace pelora::runtime {

namespace {

// The session and some of its events. The service knows an event that it has already by its sequence: an answer may
// get lost, and then the same ones come again.
struct Portion {
  const Session& session;
  std::vector<EventEnvelope> events;

  void members(auto&& json) {
    json("session", session);
    json("segments", session.segments);
    json("events", events);
  }
};

constexpr int mostEvents = 500;
constexpr std::size_t mostBytes = 1 << 20;

}  // namespace

Result<std::uint64_t> SessionSync::send(const Context& context, const Account& account, const std::string& sessionID) {
  auto cloud = TRY(signedIn(bridge_));
  if (cloud.account != account) return fail("somebody else has signed in");
  auto turn = TRY(sending_.take(context, sessionID));
  auto session = TRY(store_.session(context, account, sessionID));
  auto sent = session.syncedSequence;
  while (true) {
    Portion portion{session};
    portion.events = TRY(store_.readEvents(context, account, sessionID, sent, mostEvents, mostBytes));
    auto next = portion.events.empty() ? sent : portion.events.back().sequence;
    // The session itself may have changed without an event.
    TRY(remoteHostRequest(context.within(30s), cloud, "POST", product::cloud::runtimeSessions, json::encode(portion)));
    TRY(store_.setSyncedSequence(account, sessionID, next));
    if (next == sent || next >= session.lastSequence) return next;
    sent = next;
  }
}

}  // namespace pelora::runtime
