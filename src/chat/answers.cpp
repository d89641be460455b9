#include "chat/answers.h"

#include <algorithm>

#include "base/json_object.h"
#include "base/text.h"
#include "base/times.h"

namespace pelora::chat {

namespace {

constexpr auto longestSending = 30s;
constexpr ErrorKind refusedForGood{"refused for good"};
constexpr ErrorKind refusedNow{"refused now"};  // answers of other conversations may be taken
constexpr ErrorKind refusedAsTooLong{"refused as too long"};
constexpr ErrorKind refusedAlone{"refused alone"};  // also later ones of its conversation may be taken

Result<> cloudAppendMessage(const Context& context, const CloudSession& session, const Answer& answer) {
  auto path = fmt::format("/chat/{}/append", http::percentEncode(answer.conversationID));
  auto message = json::encode(json::object("Role", "assistant", "Content", answer.content, "Model", answer.model,
                                           "ClientMsgID", answer.clientMsgID));
  auto response = TRY(session.fetch(context, session.post(path, std::move(message), longestSending)));
  auto taken = checkReply(response);
  constexpr int aboutCaller[] = {401, 429}, permanent[] = {400, 403, 404, 410, 422};
  auto isAmong = [&](const auto& statuses) {
    return std::count(std::begin(statuses), std::end(statuses), response.status) != 0;
  };
  if (taken || response.status < 400 || isAmong(aboutCaller)) return taken;
  if (response.status == 413) return fail(refusedAsTooLong, "{}", taken.error().text());
  if (response.status == 409) return fail(refusedAlone, "{}", taken.error().text());
  // HTML comes from a proxy, which knows nothing about conversations.
  bool fromService = !text::trim(response.body).starts_with('<');
  return fail(fromService && isAmong(permanent) ? refusedForGood : refusedNow, "{}", taken.error().text());
}

// Before the first sign-in nobody is known yet.
bool isNobody(const Account& account) { return account.userID == 0; }

}  // namespace

struct Answers::Pending {
  std::int64_t id = 0;  // in the database
  Answer answer;
};

Room Answers::room(Duration pause) {
  Room room;
  room.run("chat answers", [=, this](const Context& context) {
    auto lastWell = Clock::now();
    do {
      if (!flushPendingMessages(context)) continue;
      failed_.pop(context.within(300s));
      lastWell = Clock::now();
    } while (context.sleep(std::clamp<Duration>((Clock::now() - lastWell) / 10, pause, 60s)));
  });
  return room;
}

void Answers::persistAssistantMessage(const Context& context, const Answer& answer) {
  if (answer.content.empty() || answer.conversationID.empty()) return;
  auto queued = queuePendingMessage(Context(), answer);
  {
    std::lock_guard lock(mutex_);
    unfinished_.erase(answer.clientMsgID);
  }
  if (queued) return sendSoon(answer.conversationID);
  bridge_.logf("queue pending message (conv {}): {}", answer.conversationID, queued.error().text());
  auto sent = sendNow(context, answer);
  if (sent) return forget(answer);  // there may be a part of it from before
  bridge_.logf("persist assistant message (conv {}): {}; it is lost", answer.conversationID, sent.error().text());
}

void Answers::sendSoon(const std::string& conversationID) {
  auto send = [=, this](const Context& context) {
    auto sent = sendPending(context, conversationID);
    if (sent || context.ended()) return;
    bridge_.logf("persist assistant message (conv {}): {}; queuing for retry", conversationID, sent.error().text());
    failed_.offer(true);
  };
  (void)bridge_.tasks().start("chat answer", send);  // while the bridge ends none starts: the next one sends it
}

void Answers::storeUnfinished(const Context& context, const Answer& answer) {
  if (answer.content.empty() || answer.conversationID.empty()) return;
  {
    std::lock_guard lock(mutex_);
    unfinished_.insert(answer.clientMsgID);
  }
  (void)queuePendingMessage(context, answer);  // the next attempt will do as well
}

void Answers::forget(const Answer& answer) {
  auto removed = bridge_.database().run({"DELETE FROM pending_messages WHERE client_msg_id = ?", {answer.clientMsgID}});
  if (!removed) bridge_.logf("drop answer (conv {}): {}", answer.conversationID, removed.error().text());
  std::lock_guard lock(mutex_);
  unfinished_.erase(answer.clientMsgID);
}

bool Answers::flushPendingMessages(const Context& context) {
  if (!bridge_.config()->signedIn()) return true;
  auto sent = sendPending(context, {});
  if (!sent && !context.ended()) bridge_.logf("flush pending: {}; will retry", sent.error().text());
  return sent.has_value();
}

Result<> Answers::queuePendingMessage(const Context& context, const Answer& answer) {
  auto& database = bridge_.database();
  auto changed = TRY(database.run(context, {"UPDATE pending_messages SET content = ? WHERE client_msg_id = ?",
                                            {answer.content, answer.clientMsgID}}));
  if (changed > 0) return {};
  const auto& account = answer.account;
  auto owner = [&](SQLValue value) { return isNobody(account) ? SQLValue(nullptr) : value; };
  TRY(database.run(context,
                   {R"(INSERT INTO pending_messages (conversation_id, role, content, model, client_msg_id, created_at,
                                                     service, tenant_id, user_id)
                       VALUES (?, 'assistant', ?, ?, ?, ?, ?, ?, ?))",
                    {answer.conversationID, answer.content, answer.model, answer.clientMsgID, Time::now().wholeSecond(),
                     owner(account.service), owner(account.tenantID), owner(account.userID)}}));
  return {};
}

// Stored before anything is sent: if that fails, the next attempt may be under another sign-in.
Result<> Answers::claimForFirst(const Context& context) {
  auto account = TRY(signedIn(bridge_)).account;
  if (isNobody(account)) return {};
  TRY(bridge_.database().run(
      context, {"UPDATE pending_messages SET service = ?, tenant_id = ?, user_id = ? WHERE service IS NULL",
                {account.service, account.tenantID, account.userID}}));
  return {};
}

// Sends the answers of one conversation, or all. A refusal for good drops the answer, but only when all are sent, so
// that a new one has more than one chance. A refusal that may pass holds up its own conversation. One for a conflict,
// or for the length, holds up nothing; what is too long stays for the next start, when the service may take more.
Result<> Answers::sendPending(const Context& context, const std::string& conversationID) {
  TRY(claimForFirst(context));
  auto held = TRY(sending_.take(context));
  auto session = TRY(signedIn(bridge_));
  std::set<std::string> refused;
  for (std::int64_t last = 0; auto pending = TRY(nextPending(context, session.account, last, conversationID));) {
    last = pending->id;
    const auto& conversation = pending->answer.conversationID;
    if (refused.contains(conversation) || tooLong_.contains(last)) continue;
    if (isUnfinished(pending->answer.clientMsgID)) continue;
    auto sent = cloudAppendMessage(context, session, pending->answer);
    if (!sent && sent.error().is(refusedAsTooLong)) {
      bridge_.logf("flush pending (conv {}): {}; kept here", conversation, sent.error().text());
      tooLong_.insert(last);
      continue;
    }
    if (!sent && sent.error().is(refusedAlone)) {
      bridge_.logf("flush pending (conv {}): {}; will retry", conversation, sent.error().text());
      continue;
    }
    if (!sent && !conversationID.empty()) return sent;
    if (!sent && sent.error().is(refusedNow)) {
      bridge_.logf("flush pending (conv {}): {}; will retry", conversation, sent.error().text());
      refused.insert(conversation);
      continue;
    }
    if (!sent && !sent.error().is(refusedForGood)) return sent;
    if (!sent) bridge_.logf("flush pending (conv {}): permanent {}; dropping", conversation, sent.error().text());
    TRY(bridge_.database().run({"DELETE FROM pending_messages WHERE id = ?", {pending->id}}));
  }
  if (!refused.empty()) return fail("{} conversations wait", refused.size());
  return {};
}

// For when the disk is full.
Result<> Answers::sendNow(const Context& context, const Answer& answer) {
  auto session = TRY(signedIn(bridge_));
  if (session.account != answer.account && !isNobody(answer.account)) return fail("somebody else has signed in");
  return cloudAppendMessage(context, session, answer);
}

// A sign-in without a known user sends the answers that have none.
Result<std::optional<Answers::Pending>> Answers::nextPending(const Context& context, const Account& account,
                                                             std::int64_t after, const std::string& conversationID) {
  std::optional<Pending> next;
  const Query query = {R"(SELECT id, conversation_id, model, content, client_msg_id FROM pending_messages
                          WHERE id > ?1 AND (?2 = '' OR conversation_id = ?2) AND
                            ((service = ?3 AND tenant_id = ?4 AND user_id = ?5) OR (service IS NULL AND ?5 = 0))
                          ORDER BY id LIMIT 1)",
                       {after, conversationID, account.service, account.tenantID, account.userID}};
  TRY(bridge_.database().read(
      context, query, into(next, [&](const Row& row) {
        return Pending{row.number(0), {account, row.text(1), row.text(2), row.text(3), row.text(4)}};
      })));
  return next;
}

bool Answers::isUnfinished(const std::string& clientMsgID) {
  std::lock_guard lock(mutex_);
  return unfinished_.contains(clientMsgID);
}

}  // namespace pelora::chat
