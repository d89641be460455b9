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
  Account account;  // of the user who asked: it is sent only while he is signed in
  std::string conversationID, model, content;
  std::string clientMsgID;  // by which the service knows an answer that it gets twice
};

// Sends answers to the service, for its conversations. What the service hasn't taken yet waits in the database, also
// for the next start, and goes out in order within each conversation; only an answer that is too long for the service
// is passed over. Answers from before the first sign-in are those of the user who signs in first. Any thread may call.
class Answers {
 public:
  explicit Answers(Bridge& bridge) : bridge_(bridge) {}

  // What the service hasn't taken is sent again, at first after `pause`.
  Room room(Duration pause = 3s);
  Bridge& bridge() { return bridge_; }

  // Returns when the answer is in the database; the service gets it in the background. If the disk takes nothing, it is
  // sent before this returns. Empty answers are ignored.
  void persistAssistantMessage(const Context& context, const Answer& answer);

  // Stores the beginning of an answer that is still being written: if this process ends first, the next one sends that
  // much. It isn't sent before persistAssistantMessage(), and goes with forget().
  void storeUnfinished(const Context& context, const Answer& answer);
  void forget(const Answer& answer);

  // Sends what waits for the account that is signed in. False when the service may take more of it soon.
  bool flushPendingMessages(const Context& context);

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
  Queue<bool> failed_{1};           // wakes the loop: an answer hasn't been taken
  TaskLock sending_;                // one at a time, or two would send the same
  std::set<std::int64_t> tooLong_;  // ids in the database; for whoever has the turn

  std::mutex mutex_;
  std::set<std::string> unfinished_;  // by clientMsgID
};

}  // namespace pelora::chat
