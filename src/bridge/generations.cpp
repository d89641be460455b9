/*
 * Collects the text of streamed jobs and passes their frames on to the clients attached. Each
 * recorded frame is first reduced to what it adds, then text and queues are updated under the
 * generation's lock; finishing empties the list of subscribers and closes their queues. The
 * registry holds the current job of each account and key, and a newer job displaces an older one.
 * Where both locks are needed, the registry's is taken before the generation's. Hooks and cancel
 * functions run after the locks are released, so they may call back in.
 */
#include "bridge/generations.h"

#include "base/json.h"
#include "base/secrets.h"
#include "base/text.h"
#include "http/replies.h"

namespace pelora {

namespace {

// Given to each subscriber's queue as its limit. When offer() refuses a frame, add() closes that
// queue and drops the subscriber.
constexpr std::size_t framesBehind = 100'000;
constexpr auto memory = 60s;

// A chat completion's chunk, as far as its text goes.
struct Chunk {
  struct Delta {
    std::string content;
    void members(auto&& json) { json("content", content); }
  };
  struct Choice {
    Delta delta;
    void members(auto&& json) { json("delta", delta); }
  };
  std::vector<Choice> choices;
  void members(auto&& json) { json("choices", choices); }
};

// An event of an AI turn, as far as its text goes.
struct RuntimeEvent {
  struct Data {
    std::string text;
    void members(auto&& json) { json("text", text); }
  };
  std::string kind;
  Data data;
  void members(auto&& json) {
    json("kind", kind);
    json("data", data);
  }
};

// The first "<name>:" line of a server-sent event.
std::string_view field(std::string_view frame, std::string_view name) {
  for (auto line : text::split(frame, "\n")) {
    // The colon must follow the name at once, so "data" doesn't match a line such as "database:
    // x".
    if (line.starts_with(name) && line.substr(name.size()).starts_with(':')) {
      return text::trim(line.substr(name.size() + 1));
    }
  }
  return {};
}

}  // namespace

std::string parseDeltaContent(std::string_view frame) {
  constexpr std::string_view start = "data:";
  frame = text::trim(frame);
  if (!frame.starts_with(start)) return {};
  auto data = text::trim(frame.substr(start.size()));
  // The closing "[DONE]" of a chat completion stops here, before any decoding, and adds no text.
  if (!data.starts_with('{')) return {};
  auto chunk = json::decode<Chunk>(data);
  // Only the first choice counts; others in the same chunk are ignored.
  return chunk && !chunk->choices.empty() ? std::move(chunk->choices[0].delta.content) : std::string();
}

std::string newClientMsgID() { return randomHex(16); }

// What a frame adds to its generation.
struct Generation::Addition {
  std::string text;
  bool isPiece = false, isWhole = false;  // of a message; when whole, mostly what came in pieces before
  std::string grounding;

  static Addition of(std::string_view frame) {
    auto event = field(frame, "event");
    if (event == "grounding_sources") return {.grounding = std::string(field(frame, "data"))};
    // parseDeltaContent() wants a frame that begins with "data:", so one that opens with another
    // event's name adds no text.
    if (event != "runtime") return {.text = parseDeltaContent(frame)};
    auto turn = json::decode<RuntimeEvent>(field(frame, "data"));
    // An event that can't be decoded, or is of another kind, adds nothing to the text, yet add()
    // still passes its frame to the clients.
    if (!turn || (turn->kind != "message.delta" && turn->kind != "message.completed")) return {};
    bool isWhole = turn->kind == "message.completed";
    return {.text = std::move(turn->data.text), .isPiece = !isWhole, .isWhole = isWhole};
  }
};

Generation::Generation(std::string model, std::function<void()> cancel)
    : model_(std::move(model)), clientMessageID_(newClientMsgID()), cancel_(std::move(cancel)) {}

void Generation::record(std::string_view frame) { add(std::string(frame), Addition::of(frame)); }

void Generation::record(std::string_view event, std::string_view data) { record(http::eventFrame(event, data)); }

// All pieces travel as one frame and take one place in each queue. Their text is summed here
// directly, not parsed back out of the events.
void Generation::recordText(const std::vector<std::string>& pieces) {
  std::string frames;
  Addition addition;
  for (const auto& piece : pieces) {
    frames += http::contentFrame(piece);
    addition.text += piece;
  }
  add(std::move(frames), std::move(addition));
}

void Generation::add(std::string frame, Addition addition) {
  auto shared = std::make_shared<const std::string>(std::move(frame));
  // The shared pointer keeps the hook alive while it runs outside the lock, even if bindRuntime()
  // replaces it meanwhile.
  std::shared_ptr<const RecordHook> hook;
  {
    // One lock for the text and the hand-out: whoever joins sees each frame once, in one or the other.
    std::lock_guard lock(mutex_);
    addText(addition);
    if (!addition.grounding.empty()) grounding_ = std::move(addition.grounding);
    // The state leaves "thinking" with the first text and is not set back afterwards.
    if (!text_.empty()) state_ = "streaming";
    std::erase_if(subscribers_, [&](const Subscriber& subscriber) {
      if (subscriber->offer(shared)) return false;
      subscriber->close();
      return true;
    });
    hook = onRecord_;
  }
  if (hook) (*hook)(*shared);
}

// A whole message takes the place of its pieces, which lack its end when the model's connection broke.
void Generation::addText(const Addition& addition) {
  // After the pieces "Hel" and "lo wor", the text ends in "Hello wor". The whole message "Hello
  // world" then replaces those 9 bytes, so the text gains the missing "ld" and nothing stands
  // twice.
  const auto& text = addition.text;
  if (addition.isPiece) pieces_ += text;
  if (!addition.isWhole) return void(text_ += text);
  // The pieces are emptied with each whole message, so that the next message starts its own count.
  auto pieces = std::exchange(pieces_, {});
  // Without pieces the message is new and follows after a blank line, unless the text already ends
  // with it, as when the same completion comes twice.
  if (pieces.empty() && !text_.ends_with(text)) text_ += (text_.empty() ? "" : "\n\n") + text;
  // Only the very end is replaced. If other text has followed the pieces, they no longer stand
  // there and the text stays as it is.
  if (!pieces.empty() && text_.ends_with(pieces)) text_.replace(text_.size() - pieces.size(), pieces.size(), text);
}

void Generation::finish(std::optional<Error> error) {
  std::vector<Subscriber> leaving;
  std::shared_ptr<const FinishHook> hook;
  std::string text;
  {
    std::lock_guard lock(mutex_);
    if (finishedAt_) return;
    finishedAt_ = Clock::now();
    leaving.swap(subscribers_);
    hook = onFinish_;
    text = text_;
  }
  // The hook runs before the queues close, so a client that sees its queue end knows that the hook
  // has returned.
  if (hook) (*hook)(text, error);
  for (const auto& subscriber : leaving) subscriber->close();
}

Generation::Joined Generation::subscribe() {
  std::lock_guard lock(mutex_);
  Joined joined{.text = text_, .grounding = grounding_, .done = finishedAt_.has_value()};
  if (!joined.done) joined.frames = subscribers_.emplace_back(std::make_shared<Queue<Frame>>(framesBehind));
  return joined;
}

void Generation::unsubscribe(const Subscriber& subscriber) {
  std::lock_guard lock(mutex_);
  std::erase(subscribers_, subscriber);
}

bool Generation::hasSubscribers() const {
  std::lock_guard lock(mutex_);
  return !subscribers_.empty();
}

void Generation::bindRuntime(RecordHook onRecord, FinishHook onFinish) {
  std::lock_guard lock(mutex_);
  // An empty function becomes a null pointer. Wrapped as it is, it would pass the check in add()
  // or finish() and throw when called.
  onRecord_ = onRecord ? std::make_shared<const RecordHook>(std::move(onRecord)) : nullptr;
  onFinish_ = onFinish ? std::make_shared<const FinishHook>(std::move(onFinish)) : nullptr;
}

Generation::Snapshot Generation::snapshot() const {
  std::lock_guard lock(mutex_);
  return {.running = !finishedAt_, .state = state_, .text = text_, .model = model_, .done = finishedAt_.has_value()};
}

std::string Generation::contentString() const {
  std::lock_guard lock(mutex_);
  return text_;
}

bool Generation::isDiscarded() const {
  std::lock_guard lock(mutex_);
  return discarded_;
}

bool Generation::isDone() const {
  std::lock_guard lock(mutex_);
  return finishedAt_.has_value();
}

// Whether there is anything to stop.
bool Generation::stop() {
  std::lock_guard lock(mutex_);
  // This is only a mark: the job counts as running until finish() is called, and further frames
  // are still taken.
  if (!finishedAt_) stopped_ = true;
  return !finishedAt_;
}

// Whether a newer job takes the place of one that still runs. What was stopped stays as the user has read it.
bool Generation::discard() {
  std::lock_guard lock(mutex_);
  // A job that was stopped gives false here, which keeps the registry's add() from cancelling it a
  // second time.
  discarded_ = !finishedAt_ && !stopped_;
  return discarded_;
}

bool Generation::isForgotten(Clock::time_point now) const {
  std::lock_guard lock(mutex_);
  // A job that hasn't finished is never forgotten, however old. A finished one is still found at
  // exactly 60 seconds, and no longer after that.
  return finishedAt_ && now - *finishedAt_ > memory;
}

std::shared_ptr<Generation> GenerationRegistry::add(const Account& account, const std::string& key, std::string model,
                                                    std::function<void()> cancel) {
  auto added = std::make_shared<Generation>(std::move(model), std::move(cancel));
  std::shared_ptr<Generation> earlier;
  {
    std::lock_guard lock(mutex_);
    // The new job is in place before the earlier one is cancelled, so a lookup during the
    // cancelling already finds the new one. A key without a job gives null here.
    earlier = std::exchange(generations_[{account, key}], added);
    if (earlier && !earlier->discard()) earlier.reset();
  }
  if (earlier && earlier->cancel_) earlier->cancel_();
  return added;
}

std::shared_ptr<Generation> GenerationRegistry::get(const Account& account, const std::string& key,
                                                    Clock::time_point now) {
  std::lock_guard lock(mutex_);
  auto found = generations_.find({account, key});
  // A job past its time counts as missing even when sweep() hasn't removed it yet.
  return found == generations_.end() || found->second->isForgotten(now) ? nullptr : found->second;
}

bool GenerationRegistry::cancel(const Account& account, const std::string& key) {
  auto generation = get(account, key);
  // Until the job finishes, each further call gets past this line and runs the cancel function
  // again, so that function must bear repeated calls.
  if (!generation || !generation->stop()) return false;
  if (generation->cancel_) generation->cancel_();
  return true;
}

void GenerationRegistry::sweep(Clock::time_point now) {
  std::vector<std::shared_ptr<Generation>> forgotten;  // let go outside the lock: their hooks may hold anything
  // The lock is declared after the list and so released before it, which is what lets the jobs go
  // outside the lock.
  std::lock_guard lock(mutex_);
  std::erase_if(generations_, [&](auto& entry) {
    if (!entry.second->isForgotten(now)) return false;
    forgotten.push_back(std::move(entry.second));
    return true;
  });
}

}  // namespace pelora
