#pragma once

#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "base/queue.h"
#include "bridge/cloud.h"
#include "bridge/room.h"

namespace pelora::chat {

// What an assistant says in a conversation of the service's.
struct Answer {
  Account account;  // of whoever asked: nobody else sends it
  std::string conversationID, model, content;
  std::string clientMsgID;  // by which the service knows an answer that it gets twice
};

// Stores answers in the conversations of the service. Whatever it hasn't got yet waits in the database, also for the
// next start, and reaches each conversation in the order in which it was said, except for what is too long for the
// service. What was said before any sign-in is that of whoever signs in first. Any thread may call.
class Answers {
 public:
  explicit Answers(Bridge& bridge) : bridge_(bridge) {}

  Room room();

  // Returns when the answer is on the disk; the service gets it in the background. Only an answer that the disk
  // doesn't take is sent at once. An empty one is none.
  void persistAssistantMessage(const Context& context, const Answer& answer);

  // Keeps what there is of an answer that is still being given: should this process be killed, the next one sends
  // that much. Until then it waits for persistAssistantMessage() or forget().
  void keepUnfinished(const Context& context, const Answer& answer);
  void forget(const Answer& answer);

  // Sends what waits for the account that is signed in.
  void flushPendingMessages(const Context& context);

 private:
  struct Pending;
  Result<> queuePendingMessage(const Context& context, const Answer& answer);
  Result<> claimForFirst(const Context& context);
  Result<> sendPending(const Context& context, const std::string& conversationID);
  void sendSoon(const std::string& conversationID);
  Result<> sendNow(const Context& context, const Answer& answer);
  Result<std::optional<Pending>> nextPending(const Context& context, const Account& account, std::int64_t after,
                                             const std::string& conversationID);
  bool isUnfinished(const std::string& clientMsgID);

  Bridge& bridge_;
  Turns sending_;                   // one at a time, or two would send the same
  std::set<std::int64_t> tooLong_;  // by their numbers in the database; of whoever has the turn

  std::mutex mutex_;
  std::set<std::string> unfinished_;  // by clientMsgID
};

}  // namespace pelora::chat
