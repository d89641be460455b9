/*
 * Carries the user's approvals, answers, messages and stop orders from HTTP requests to live
 * turns. Most routes find their turn with runningTurn, which matches the stored last turn with the
 * live list and waits until its adapter has begun. Approvals and questions are claimed in the
 * store, handed to the agent and then settled by storeAnswer, in that order. interrupt asks the
 * agent first and cancels the turn if that doesn't end it in time; stop cancels all live turns of
 * the session at once and also marks them in the store.
 */
#include "base/json_object.h"
#include "base/text.h"
#include "bridge/diagnostic_text.h"
#include "http/replies.h"
#include "runtime/turns.h"

// The user's answers and orders to a running turn.
namespace pelora::runtime {

namespace {

constexpr Duration timeToAnswer = 30s;  // for an adapter; whoever asked may have gone meanwhile

struct Message {
  std::string message;
  void members(auto&& json) { json("message", message); }
};

Failure noTurn() { return fail(conflict, "no AI turn is running in this session"); }

Result<> ofAdapter(const Result<>& outcome) {
  if (outcome) return {};
  // Keeps the adapter's text but replaces its error kind, so that callers see adapterFailed
  // whatever went wrong inside.
  return fail(adapterFailed, "{}", outcome.error().text());
}

}  // namespace

Result<LiveTurn> Turns::runningTurn(const Account& account, const http::Request& request) {
  auto session = TRY(store_.session(request.context, account, request.parameter("id")));
  auto stored = TRY(store_.lastTurn(request.context, account, session.id));
  if (!stored || !stored->running()) return noTurn();
  // One limit for the whole search, which also ends with the request.
  auto patience = request.context.within(timeToAnswer);
  for (auto& turn : runner_.live().of(account, session.id)) {
    bool isThere = turn.requestID == stored->requestID && turn.provider.adapter;
    // A turn whose start came to nothing sets `begun` too, with an empty session, hence the second
    // check.
    if (isThere && turn.begun.await(patience) && turn.session->turn) return std::move(turn);
  }
  return fail(conflict, "the AI turn goes on as soon as its provider is ready");
}

Result<> Turns::answerApproval(const Account& account, http::Request& request, http::ResponseWriter& reply) {
  auto answer = TRY(readBody<ApprovalResolution>(request));
  auto allows = answer.allows();
  if (!allows) return fail(badRequest, "decision must be allow or deny");
  auto turn = TRY(runningTurn(account, request));
  auto asked = TRY(store_.claimRequest(turn.at, "approval", answer.requestID));
  answer.decision = *allows ? "allow" : "deny";
  // The narrower scope wins: an answer for the session to a request that doesn't support it
  // becomes "once", both for the agent and in the stored event.
  answer.scope = asked.supportsSession && answer.isForSession() ? "session" : "once";
  // Bound to the bridge and not to the request, so a client that disconnects doesn't cut off the
  // handover.
  auto limit = bridge_.context().within(timeToAnswer);
  auto handedOver = turn.session->turn->resolveApproval(limit, answer);
  ApprovalEvent told{.requestID = asked.requestID,
                     .action = asked.subject,
                     .supportsSession = asked.supportsSession,
                     .decision = answer.decision,
                     .scope = answer.scope};
  TRY(storeAnswer(turn, asked, handedOver, {.approval = std::move(told)}));
  http::writeOK(reply);
  return {};
}

Result<> Turns::answerQuestion(const Account& account, http::Request& request, http::ResponseWriter& reply) {
  auto answer = TRY(readBody<QuestionResolution>(request));
  if (text::isBlank(answer.answer)) return fail(badRequest, "answer is required");
  auto turn = TRY(runningTurn(account, request));
  auto asked = TRY(store_.claimRequest(turn.at, "question", answer.requestID));
  auto limit = bridge_.context().within(timeToAnswer);
  auto handedOver = turn.session->turn->resolveQuestion(limit, answer);
  QuestionEvent told{.requestID = asked.requestID, .prompt = asked.subject, .answer = answer.answer};
  // Looks up the question's own event for its options. The agent has been given the raw answer;
  // the options only serve to put the stored one into words. If the event can't be read, the raw
  // answer is stored.
  auto question = store_.readEvents(bridge_.context(), account, turn.at.sessionID, asked.sequence - 1, 1, 1);
  if (question && !question->empty() && question->front().data.question) {
    told.answer = wordsOf(answer.answer, question->front().data.question->options);
  }
  TRY(storeAnswer(turn, asked, handedOver, {.question = std::move(told)}));
  http::writeOK(reply);
  return {};
}

// Unless it didn't reach the agent: then the request waits for another answer.
Result<> Turns::storeAnswer(const LiveTurn& turn, const PendingRequest& asked, const Result<>& handedOver,
                            EventData answer) {
  if (!handedOver) {
    orLog("an answer can't be given again", store_.putBackRequest(turn.at, asked.requestID));
    return ofAdapter(handedOver);
  }
  auto told =
      store_.appendEvent(turn.at, {.eventID = newUUID(), .kind = asked.kind + ".resolved", .data = std::move(answer)});
  // Only logged, because the agent already has the answer and an error would invite the user to
  // give it again.
  if (!told) bridge_.logf("AI turn {}: an answer isn't stored: {}", turn.requestID, told.error().text());
  return {};
}

Result<> Turns::steer(const Account& account, http::Request& request, http::ResponseWriter& reply) {
  auto message = TRY(readBody<Message>(request)).message;
  if (text::isBlank(message)) return fail(badRequest, "message is required");
  auto turn = TRY(runningTurn(account, request));
  if (!turn.provider.instance.capabilities.steer) return fail(conflict, "provider does not support steering");
  // The agent comes first: a message that it refuses leaves no event in the conversation.
  TRY(ofAdapter(turn.session->turn->steer(bridge_.context().within(timeToAnswer), message)));
  for (auto& event : userMessage(message)) TRY(store_.appendEvent(turn.at, std::move(event)));
  http::writeOK(reply);
  return {};
}

Result<> Turns::interrupt(const Account& account, http::Request& request, http::ResponseWriter& reply) {
  auto turn = TRY(runningTurn(account, request));
  if (!turn.provider.instance.capabilities.interrupt) return fail(conflict, "provider does not support interrupting");
  turn.interrupted.set();  // first: the user's next message may come at once
  // The limit starts before the agent is asked and is shared by both waits below. If the first
  // wait uses it up, the second has no time left; if the agent refuses at once, nearly all of it
  // remains for the cancelled turn to end. The reply is the same either way.
  const auto patience = bridge_.context().within(runner_.limits().stopAnswer);
  auto obeys = turn.session->turn->interrupt(bridge_.context().within(timeToAnswer));
  if (!obeys || !turn.ended.await(patience))
    turn.wanted.cancel(Error("the user has interrupted the turn", stoppedByUser));
  (void)turn.ended.await(patience);
  http::writeOK(reply);
  return {};
}

// Also those that are about to begin, or to go on after a restart.
Result<std::vector<LiveTurn>> Turns::turnsOf(const Context& context, const Account& account,
                                             const std::string& sessionID) {
  auto turns = runner_.live().of(account, sessionID);
  if (!turns.empty()) return turns;
  auto stored = TRY(store_.lastTurn(context, account, sessionID));
  // The store says that a turn runs but none is live, so it is one from before a restart. The list
  // is read again once such turns have been entered or the context has ended.
  if (stored && stored->running()) leftTurnsAreLive_.await(context);
  return runner_.live().of(account, sessionID);
}

Result<> Turns::stop(const Account& account, http::Request& request, http::ResponseWriter& reply) {
  auto session = TRY(store_.session(request.context, account, request.parameter("id")));
  auto patience = request.context.within(runner_.limits().stopAnswer);
  auto turns = TRY(turnsOf(patience, account, session.id));
  if (turns.empty()) return noTurn();
  // All are cancelled before any is waited for, or a turn that waits for the first could begin
  // when that one ends.
  for (const auto& turn : turns) turn.wanted.cancel(Error("the user has stopped the turn", stoppedByUser));
  Result<> noted;  // for the next bridge, should this one end first
  for (const auto& turn : turns) {
    auto marked = store_.markTurnStopped(turn.at, turn.requestID);
    if (!marked && !marked.error().is(errors::notFound)) noted = marked;  // one that isn't there hasn't begun
  }
  bool stopped = true;
  // `&=` doesn't short-circuit, so each turn is waited for even after one has failed to stop.
  for (const auto& turn : turns) stopped &= awaitStop(patience, store_, turn, noted.has_value());
  // A failed mark matters only if a turn is still going; once all have stopped, the request
  // succeeds without it.
  if (!stopped) TRY_IN("the end of the turn can't be stored", noted);
  http::writeJSON(reply, 200, json::object("stopped", stopped));
  return {};
}

}  // namespace pelora::runtime
