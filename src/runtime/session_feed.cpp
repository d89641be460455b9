#include "runtime/session_feed.h"

#include "base/json_object.h"
#include "bridge/diagnostic_text.h"
#include "http/replies.h"
#include "runtime/turn_outcome.h"

namespace pelora::runtime {

namespace {

// Limits what a client that reads slowly keeps in memory.
constexpr int mostEvents = 1000;
constexpr std::size_t mostBytes = 256 << 10;

struct Feed {
  Store& store;
  const Account& account;
  const std::string& sessionID;
  std::uint64_t after = 0;
  std::string requestID = {};  // of the only turn that is asked for; empty: all

  Result<std::optional<Turn>> turn(const Context& context) const {
    if (requestID.empty()) return store.lastTurn(context, account, sessionID);
    return store.findTurn(context, account, sessionID, requestID);
  }
};

// Stored nowhere, so it has the number of the last event that the client knows.
EventEnvelope noticeOf(const std::string& trouble, const Feed& feed, const Turn& turn) {
  auto notice =
      progressEvent(fmt::format("The answer can't be stored on this computer: {}. It goes on as soon as it can.",
                                sanitizeManagedDiagnostic(trouble)));
  notice.logicalConversationID = feed.sessionID;
  notice.segmentID = turn.segmentID;
  notice.sequence = std::max<std::uint64_t>(feed.after, 1);
  notice.occurredAt = Time::now();
  return notice;
}

// The pieces of an answer that have come together, as one: a page that opens a long conversation has thousands of them.
void joinPieces(std::vector<EventEnvelope>& events) {
  std::vector<EventEnvelope> joined;
  for (auto& event : events) {
    auto* last = joined.empty() ? nullptr : &joined.back();
    bool goesOn = last && event.kind == "message.delta" && last->kind == event.kind &&
                  last->segmentID == event.segmentID && last->data.role == event.data.role;
    if (!goesOn) {
      joined.push_back(std::move(event));
      continue;
    }
    last->data.text += event.data.text;
    event.data.text = std::move(last->data.text);
    *last = std::move(event);
  }
  events = std::move(joined);
}

Result<> stream(const Context& context, http::ResponseWriter& reply, Feed feed) {
  http::startEventStream(reply);
  Waiter waiter(context);
  auto watch = feed.store.watch(feed.sessionID, waiter);
  std::string toldTrouble;
  for (bool over = false;;) {
    bool last = over;  // what came right before the end may not have been read when that was seen
    auto events = TRY(feed.store.readEvents(context, feed.account, feed.sessionID, feed.after, mostEvents, mostBytes));
    // Asked after the events were read: some may be of the next turn.
    auto turn = TRY(feed.turn(context));
    over = !turn || !turn->running();
    if (over && turn && !feed.requestID.empty()) {
      std::erase_if(events, [&](const auto& event) { return event.sequence > turn->lastSequence; });
    }
    if (feed.requestID.empty()) joinPieces(events);  // who asks for a turn again may know some of its pieces
    for (const auto& event : events) {
      TRY(reply.write(canonicalRuntimeFrame(event)));
      feed.after = event.sequence;
    }
    auto trouble = feed.store.trouble(feed.sessionID);
    bool isNew = !over && !trouble.empty() && trouble != toldTrouble;
    toldTrouble = trouble;
    if (isNew) TRY(reply.write(canonicalRuntimeFrame(noticeOf(trouble, feed, *turn))));
    if (!events.empty() || isNew) {
      TRY(reply.flush());
    } else if (last && over) {
      auto status = turn ? turn->status : "";
      return http::writeSSE(reply, "done", json::encode(json::object("status", status, "sequence", feed.after)));
    } else if (!over && !waiter.wait()) {
      return fail(context.cause());
    }
  }
}

}  // namespace

Result<> feedTurn(const Context& context, http::ResponseWriter& reply, Store& store, const Account& account,
                  const std::string& sessionID, const Turn& turn) {
  return stream(context, reply, {store, account, sessionID, turn.firstSequence - 1, turn.requestID});
}

Result<> feedSession(const Context& context, http::ResponseWriter& reply, Store& store, const Account& account,
                     const std::string& sessionID, std::uint64_t after) {
  return stream(context, reply, {store, account, sessionID, after});
}

}  // namespace pelora::runtime
