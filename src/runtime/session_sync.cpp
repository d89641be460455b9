#include "runtime/session_sync.h"

#include "base/product_settings.h"
#include "bridge/cloud.h"

namespace pelora::runtime {

namespace {

// The session and some of its events. The service knows an event that it has already by its sequence: an answer may
// get lost, and then the same ones come again.
struct Portion {
  const Session& session;
  std::vector<json::Raw> events;

  void members(auto&& json) {
    json("session", session);
    json("segments", session.segments);
    json("events", events);
  }
};

constexpr int mostEvents = 500;
constexpr std::size_t mostBytes = 1 << 20;

}  // namespace

Result<std::uint64_t> syncSession(const Context& context, Bridge& bridge, Store& store, const Account& account,
                                  const std::string& sessionID) {
  auto cloud = TRY(signedIn(bridge));
  if (cloud.account != account) return fail("somebody else has signed in");
  auto sync = TRY(store.beginSync(context, sessionID));
  auto session = TRY(store.session(context, account, sessionID));
  auto sent = session.syncedSequence;
  while (true) {
    auto events = TRY(store.readEvents(context, account, sessionID, sent, mostEvents));
    Portion portion{session};
    std::size_t size = 0;
    auto next = sent;
    for (const auto& event : events) {
      auto text = json::encode(event);
      size += text.size();
      if (size > mostBytes && !portion.events.empty()) break;
      portion.events.push_back({std::move(text)});
      next = event.sequence;
    }
    // The session itself may have changed without an event.
    TRY(remoteHostRequest(context.within(30s), cloud, "POST", product::cloud::runtimeSessions, json::encode(portion)));
    TRY(store.setSyncedSequence(account, sessionID, next));
    if (next == sent || next >= session.lastSequence) return next;
    sent = next;
  }
}

}  // namespace pelora::runtime
