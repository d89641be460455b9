#include "runtime/completion_adapter.h"

#include "base/secrets.h"
#include "base/text.h"
#include "bridge/cloud.h"
#include "bridge/diagnostic_text.h"
#include "runtime/store.h"

namespace pelora::runtime {

namespace {

constexpr std::size_t longestQueue = 32;

ExecutionRequest withFormatInstruction(ExecutionRequest request) {
  if (request.response.format != "json") return request;
  if (!text::isBlank(request.instructions)) request.instructions += "\n\n";
  request.instructions += "Return only valid JSON. Do not use Markdown fences or add prose.";
  return request;
}

}  // namespace

class CompletionAdapter::Answer : public RunningTurn {
 public:
  Answer(const Context& context, const ExecutionRequest& asked)
      : life(context.child()), work(life.child()), request(withFormatInstruction(asked)) {}

  const Context life;  // no event follows its end
  const Context work;  // may end earlier, when somebody stops it
  const ExecutionRequest request;
  const std::optional<CloudSession> asker = SignedInAs::now();
  const std::shared_ptr<EventQueue> events = std::make_shared<EventQueue>(longestQueue);
  std::string said;

  Result<> stop(const Context&) override {
    work.cancel();
    return {};
  }

  void say(std::string piece) {
    said += piece;
    emit(work, "message.delta", {.text = std::move(piece), .role = "assistant"});
  }
  void think(std::string thought) { emit(work, "reasoning.summary", {.summary = std::move(thought)}); }
  void emit(std::string kind, EventData data) { emit(life, std::move(kind), std::move(data)); }

 private:
  // Waits for room as long as the context lasts.
  void emit(const Context& context, std::string kind, EventData data) {
    ++sequence_;
    EventEnvelope event{.eventID = fmt::format("{}-{}", id_, sequence_),
                        .logicalConversationID = request.logicalConversationID,
                        .segmentID = request.segmentID,
                        .sequence = sequence_,
                        .occurredAt = Time::now(),
                        .kind = std::move(kind),
                        .data = std::move(data)};
    if (!context.ended() && validateEvent(event)) (void)events->push(context, std::move(event));
  }

  // All events of an answer have ids that begin alike, so that the store finds them side by side.
  const std::string id_ = newUUID();
  std::uint64_t sequence_ = 0;
};

Result<SessionHandle> CompletionAdapter::start(const Context& context, const ExecutionRequest& request) {
  auto answer = std::make_shared<Answer>(context, request);
  {
    std::lock_guard lock(mutex_);
    bool added = working_.insert(request.segmentID).second;
    if (!added) return isStillWorking();
  }
  auto started = tasks_.start("completion", [this, answer](const Context& open) { run(open, *answer); });
  if (started) return SessionHandle{.events = answer->events, .turn = answer};
  leave(request.segmentID);
  return fail(started.error());
}

void CompletionAdapter::run(const Context& open, Answer& answer) {
  struct End {
    CompletionAdapter& adapter;
    Answer& answer;
    ~End() {
      adapter.leave(answer.request.segmentID);  // first: whoever sees the queue close may start the next turn
      answer.events->close();
    }
  } end{*this, answer};
  auto closed = open.onCancel([&] { answer.life.cancel(); });
  std::optional<SignedInAs> asker;
  if (answer.asker) asker.emplace(*answer.asker);

  answer.emit("status.changed", {.status = "running"});
  auto say = [&](std::string piece) { answer.say(std::move(piece)); };
  auto think = [&](std::string thought) { answer.think(std::move(thought)); };
  auto completed = complete_(answer.work, answer.request, say, think);
  // Also what there is of an answer that has broken off: later turns can go on from there.
  answer.emit("message.completed", {.text = answer.said, .role = "assistant"});
  if (completed && text::isBlank(answer.said)) completed = fail("the model gave an empty answer");
  if (completed) {
    if (*completed) answer.emit("usage.updated", {.usage = **completed});
    answer.emit("status.changed", {.status = "completed"});
  } else if (answer.work.ended()) {
    answer.emit("status.changed", {.status = "cancelled"});
  } else {
    answer.emit("error", {.message = sanitizeManagedDiagnostic(completed.error().text()), .code = "provider"});
    answer.emit("status.changed", {.status = "failed"});
  }
}

void CompletionAdapter::leave(const std::string& segmentID) {
  std::lock_guard lock(mutex_);
  working_.erase(segmentID);
}

Result<SessionHandle> CompletionAdapter::resume(const Context&, const ExecutionRequest&) {
  return fail("provider does not support resume");
}

}  // namespace pelora::runtime
