#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/queue.h"
#include "bridge/account.h"

namespace pelora {

using Frame = std::shared_ptr<const std::string>;  // one or several server-sent events, shared by all who get them

// One streamed job that clients can attach to, leave and stop while it runs. Whoever joins gets the
// text so far, then every later frame. A client that falls far behind is let go, rather than given a
// text with gaps: its queue closes before the job is done.
class Generation {
 public:
  using Subscriber = std::shared_ptr<Queue<Frame>>;

  struct Joined {
    Subscriber frames;  // none when the job is done
    std::string text, grounding;
    bool done = false;
  };
  struct Snapshot {
    bool running = false;
    std::string state, text, model;
    bool done = false;
  };

  Generation(std::string model, std::function<void()> cancel);

  // A whole server-sent event, written already or not; and pieces of the answer's text, each as an event.
  void record(std::string_view frame);
  void record(std::string_view event, std::string_view data);
  void recordText(const std::vector<std::string>& pieces);

  void finish(std::optional<Error> error = {});  // only the first call counts

  Joined subscribe();
  void unsubscribe(const Subscriber& subscriber);
  bool hasSubscribers() const;

  // Called outside every lock: for each frame, and once at the end with the whole text. Replaces
  // earlier ones.
  using RecordHook = std::function<void(std::string_view frame)>;
  using FinishHook = std::function<void(const std::string& text, const std::optional<Error>& error)>;
  void bindRuntime(RecordHook onRecord, FinishHook onFinish);

  Snapshot snapshot() const;
  std::string contentString() const;
  const std::string& idempotencyKey() const { return clientMessageID_; }
  bool isDiscarded() const;  // a newer job took its key while nobody had stopped it
  bool isDone() const;

 private:
  friend class GenerationRegistry;
  struct Addition;
  void add(std::string frame, Addition addition);
  void addText(const Addition& addition);
  bool stop();
  bool discard();
  bool isForgotten(Clock::time_point now) const;

  const std::string model_, clientMessageID_;
  const std::function<void()> cancel_;

  mutable std::mutex mutex_;
  std::string state_ = "thinking", text_, grounding_;
  std::string pieces_;  // of a message that isn't whole yet
  std::vector<Subscriber> subscribers_;
  std::shared_ptr<const RecordHook> onRecord_;
  std::shared_ptr<const FinishHook> onFinish_;
  std::optional<Clock::time_point> finishedAt_;
  bool stopped_ = false, discarded_ = false;
};

// All streamed jobs of the process by their key: a conversation or a run. A finished one can be
// found for another minute. It belongs to the account under which it began, whoever has signed in since: nobody finds
// another's.
class GenerationRegistry {
 public:
  // An unfinished job of the same key is discarded and cancelled, unless it has been cancelled before.
  std::shared_ptr<Generation> add(const Account& account, const std::string& key, std::string model,
                                  std::function<void()> cancel);

  std::shared_ptr<Generation> get(const Account& account, const std::string& key, Clock::time_point now = Clock::now());
  bool cancel(const Account& account, const std::string& key);  // true when there was something to cancel
  void sweep(Clock::time_point now = Clock::now());             // forgets what finished more than a minute ago

 private:
  std::mutex mutex_;
  std::map<std::pair<Account, std::string>, std::shared_ptr<Generation>> generations_;
};

// The text of a chat-completion chunk; empty for any other frame.
std::string parseDeltaContent(std::string_view frame);
std::string newClientMsgID();

}  // namespace pelora
