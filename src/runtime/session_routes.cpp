/*
 * Admits sessions, shows them, streams their events, runs turns in them and synchronises them. The
 * handlers write the reply themselves when all goes well or when another provider is in the way,
 * and return other errors to their caller. runTurn has the longest path: it looks for a stored
 * turn with the ID of the request, lets beginTurn start one if there is none, and then streams it.
 * Starting a turn hangs on the life of the bridge, the stream only on that of the request, so a
 * page can leave and ask again.
 */
#include "base/json_object.h"
#include "base/text.h"
#include "http/replies.h"
#include "runtime/execution_authorization.h"
#include "runtime/session_feed.h"
#include "runtime/turns.h"

namespace pelora::runtime {

namespace {

// Session and turn as a client needs them that opens the conversation.
struct SessionReply {
  Session session;
  // Empty when no turn is running.
  std::string requestID;  // of the running turn
  std::vector<PendingRequest> pendingRequests;

  void members(auto&& json) {
    // Writes the fields of the session into the same object, so that they stand beside those below
    // and not in an object of their own.
    session.members(json);
    json("activeSegment", session.active());
    json("requestId", requestID);
    json("pendingRequests", pendingRequests);
  }
};

Result<Provider> readyProvider(Adapters& adapters, const Context& context, std::string_view instanceID) {
  auto provider = TRY(adapters.resolve(context, instanceID));
  // Asked before ready(): a provider that ran out of time would otherwise be reported as not
  // ready, and the real cause would be lost.
  if (context.ended()) return fail(context.cause());  // it had no time to describe itself
  if (!provider.instance.ready()) return notReady(provider.instance);
  return provider;
}

// The client asks the user whether to go on with another provider, and names the segment that this leaves.
void writeOtherProvider(http::ResponseWriter& reply, const Error& error, const Session& session) {
  http::writeJSON(reply, 409, json::object("error", error.text(), "activeSegmentId", session.active().id));
}

}  // namespace

Result<> Turns::admitSession(const Account& account, http::Request& request, http::ResponseWriter& reply) {
  auto wanted = TRY(readBody<AdmissionRequest>(request));
  if (text::isBlank(wanted.logicalConversationID)) return namesNoConversation();
  auto provider = TRY(readyProvider(adapters_, request.context, wanted.providerInstanceID));
  auto admitted = store_.admit(account, wanted, provider.instance);
  if (!admitted && admitted.error().is(otherProvider)) {
    // The failed admission brings only an error, but the client needs the ID of the active
    // segment, so the session is read for it.
    auto session = TRY(store_.findSession(request.context, account, wanted.logicalConversationID));
    writeOtherProvider(reply, admitted.error(), session);
    return {};
  }
  if (!admitted) return fail(admitted.error());
  http::writeJSON(reply, 200,
                  json::object("id", admitted->sessionID, "segmentId", admitted->segmentID, "logicalConversationId",
                               admitted->logicalConversationID));
  return {};
}

Result<> Turns::showSession(const Account& account, http::Request& request, http::ResponseWriter& reply) {
  SessionReply told{TRY(store_.session(request.context, account, request.parameter("id")))};
  auto turn = TRY(store_.lastTurn(request.context, account, told.session.id));
  // With this ID a client can call runTurn again and gets the stream of the turn that is already
  // running.
  if (turn && turn->running()) told.requestID = turn->requestID;
  told.pendingRequests = TRY(store_.pendingRequests(request.context, account, told.session.id));
  http::writeJSON(reply, 200, told);
  return {};
}

Result<> Turns::followSession(const Account& account, http::Request& request, http::ResponseWriter& reply) {
  auto session = TRY(store_.session(request.context, account, request.parameter("id")));
  auto after = request.parameter("after");
  // No `after` means from the beginning, and text that isn't a number is refused. With a
  // lastSequence of 5, an `after` of 5 waits for what follows, while 7 starts again from 0.
  auto sequence = text::toNumber<std::uint64_t>(after);
  if (!sequence && !after.empty()) return fail(badRequest, "after must be the sequence of an event");
  // A page may know more than a backup that somebody has restored since: it gets all that there is.
  bool isThere = sequence && *sequence <= session.lastSequence;
  (void)feedSession(request.context, reply, store_, account, session.id, isThere ? *sequence : 0);  // it asks again
  return {};
}

Result<> Turns::runTurn(const Account& account, http::Request& request, http::ResponseWriter& reply) {
  auto body = TRY(readBody<TurnBody>(request));
  if (text::isBlank(body.requestID)) return fail(badRequest, "requestId is required");
  // Copied, because `body` is moved into beginTurn while the ID is still needed to find the turn
  // afterwards.
  auto requestID = body.requestID, sessionID = request.parameter("id");
  // A page that is left meanwhile doesn't take the user's message with it.
  const auto context = bridge_.context().endingWith(bridge_.shutdownRequested());
  // A repeated request finds its turn here and only follows it, so the user's message isn't run
  // twice.
  auto turn = TRY(store_.findTurn(context, account, sessionID, requestID));
  if (!turn) {
    auto begun = beginTurn(context, account, sessionID, std::move(body));
    if (!begun && begun.error().is(otherProvider)) {
      auto session = TRY(store_.session(context, account, sessionID));
      writeOtherProvider(reply, begun.error(), session);
      return {};
    }
    // Another request with the same ID may have stored the turn since the first look. That is no
    // failure: the turn is found below and followed like one of our own.
    if (!begun && !begun.error().is(errors::exists)) return begun;
    turn = TRY(store_.findTurn(context, account, sessionID, requestID));
  }
  if (!turn) return resourceNotFound();
  (void)feedTurn(request.context, reply, store_, account, sessionID, *turn);  // the client asks again
  return {};
}

// Refuses at once what the store would refuse after the wait for the provider.
Result<> Turns::checkFree(const Context& context, const Account& account, const std::string& sessionID,
                          const std::string& requestID) {
  auto last = TRY(store_.lastTurn(context, account, sessionID));
  // A running turn with the same ID isn't in its own way.
  if (!last || !last->running() || last->requestID == requestID) return {};
  for (const auto& turn : TRY(turnsOf(context, account, sessionID))) {
    // A turn that is stopping doesn't refuse the new one, which may wait for its end later.
    if (turn.requestID != last->requestID || turn.isStopping()) continue;
    if (!turn.continued) return isStillWorking();
    // Waits for a turn that has `continued` set until it ends, that context ends or `context`
    // does. Only the first of these makes room for the new turn.
    if (turn.ended.await(context.endingWith(*turn.continued))) return {};
    // Tells apart why the wait failed: if our own time is over its cause is returned, otherwise
    // the user hears about the earlier message.
    if (context.ended()) return fail(context.cause());
    return fail(stillWorking,
                "Pelora was restarted and is answering the earlier message again. Send this one when that is done, or "
                "stop it first.");
  }
  // Also reached when the last turn is stopping or isn't among those of turnsOf. The store then
  // has the final word.
  return {};
}

Result<> Turns::beginTurn(const Context& life, const Account& account, const std::string& sessionID, TurnBody body) {
  auto session = TRY(store_.session(life, account, sessionID));
  // Refers into `session`, which must not be moved or replaced while `begin` still reads the
  // segment.
  const auto& segment = session.active();
  auto instanceID = text::trim(body.providerInstanceID);
  // An empty ID stands for the provider that the conversation has now.
  if (!instanceID.empty() && instanceID != segment.providerInstanceID) return isWithOtherProvider();
  TRY(checkFree(life, account, sessionID, body.requestID));
  Admission at{account, sessionID, segment.id, session.logicalConversationID};
  // Announced before the long wait for the provider, so that a stop by the user can end that wait
  // through `wanted`.
  auto announced = runner_.announce(at, body.requestID);
  const auto wanted = announced->turn().wanted;
  // A lambda, so that each TRY in it returns to one place, where a stop by the user can be told
  // from other failures.
  auto begin = [&]() -> Result<> {
    auto context = life.endingWith(wanted);
    auto provider = TRY(readyProvider(adapters_, context, segment.providerInstanceID));
    auto execution = TRY(executionRequest(context, wiki_, skills_, store_, at, session, provider.instance, body));
    // Comes after the request is put together, which yields the permission posture, and before the
    // runner gets anything to run.
    TRY(authorizeExecution(context, bridge_, account, execution.permissionPosture));
    announced->setProvider(std::move(provider));
    // Gets `life` and not `context`: the latter only limits the preparation.
    return runner_.begin(life, announced, std::move(execution));
  };
  auto begun = begin();
  // Only a failure counts as stopped, and only if the user ended `wanted`. A turn that has begun,
  // or that failed for another reason, is returned as it is.
  bool isStopped = !begun && wanted.ended() && wanted.cause().is(stoppedByUser);
  if (!isStopped) return begun;
  // The next turn tells the agent what the user has said here. An earlier one may still be ending.
  for (const auto& earlier : runner_.live().of(account, sessionID)) {
    // Ends at this turn's own entry, so only those listed before it are waited for, each for
    // `stopAnswer` at most. How a wait ends doesn't matter; the store is asked in any case.
    if (earlier.requestID == body.requestID) break;
    (void)awaitStop(life.within(runner_.limits().stopAnswer), store_, earlier);
  }
  // Stored as begun and at once as cancelled, so that the message is kept although the runner
  // didn't take the turn. runTurn then finds it and streams it to the client like any other.
  TRY(store_.beginTurn(at, body.requestID, userMessage(body.input, body.attachments)));
  return store_.completeTurn(at, body.requestID, "cancelled", {statusEvent("cancelled")});
}

Result<> Turns::sync(const Account& account, http::Request& request, http::ResponseWriter& reply) {
  auto session = TRY(store_.session(request.context, account, request.parameter("id")));
  auto synced = synchronisation_.send(request.context, account, session.id);
  // Whatever went wrong is reported as adapterFailed. The text is passed as an argument, so that
  // braces in it aren't taken for places to fill in.
  if (!synced) return fail(adapterFailed, "{}", synced.error().text());
  http::writeJSON(reply, 200, json::object("ok", true, "syncedSequence", *synced));
  return {};
}

}  // namespace pelora::runtime
