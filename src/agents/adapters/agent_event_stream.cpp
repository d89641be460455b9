/*
 * Puts the events of a turn into a queue, each with its number, conversation and time. Text that
 * the answer's cleaner still holds back goes out before the next event that isn't about usage, so
 * the agent's order is kept. emit, emitDelta and emitOutcome take order_ before they touch the
 * counters and the held text, and the private methods rely on that.
 */
#include "agents/adapters/agent_event_stream.h"

namespace pelora::agents {

namespace {

constexpr Duration outcomeTime = 2s;

}  // namespace

AgentEventStream::AgentEventStream(const Context& context, const runtime::ExecutionRequest& request, EventID eventID,
                                   std::size_t capacity)
    : flowing_(context.child()),
      conversationID_(request.logicalConversationID),
      segmentID_(request.segmentID),
      eventID_(std::move(eventID)),
      events_(std::make_shared<runtime::EventQueue>(capacity)),
      answer_(request) {}

void AgentEventStream::emit(std::string_view kind, runtime::EventData data) {
  auto held = order_.take(Context());
  if (kind != "usage.updated") putHeld();  // which comes at any time, also within a word
  put(flowing_, kind, std::move(data));
}

void AgentEventStream::emitDelta(std::string_view piece, std::string_view role) {
  auto held = order_.take(Context());
  role_ = role;
  auto text = answer_.add(piece);
  if (!text.empty()) put(flowing_, "message.delta", {.text = std::move(text), .role = role_});
}

void AgentEventStream::emitOutcome(std::string_view status) {
  auto held = order_.take(Context());
  putHeld();
  // A new context: the turn's own may have ended by now, and would leave the outcome no time to
  // wait.
  put(Context().within(outcomeTime), "status.changed", {.status = std::string(status)});
}

void AgentEventStream::putHeld() {
  auto text = answer_.rest();
  if (!text.empty()) put(flowing_, "message.delta", {.text = std::move(text), .role = role_});
}

void AgentEventStream::put(const Context& context, std::string_view kind, runtime::EventData data) {
  if (endless_) return;
  said_ += data.text.size() + data.summary.size() + data.message.size();
  if (said_ <= longestTurnText) return push(context, kind, std::move(data));
  // The piece that goes over the limit isn't put out itself; these two events take its place and
  // are the last.
  push(context, "error", {.message = "The agent's answer had no end, so it was stopped."});
  push(Context().within(outcomeTime), "status.changed", {.status = "failed"});
  endless_ = true;
}

void AgentEventStream::push(const Context& context, std::string_view kind, runtime::EventData data) {
  // Braced initializers are evaluated in order, so the number is counted up for the ID before the
  // sequence field takes it.
  runtime::EventEnvelope event{.eventID = eventID_(++sequence_),
                               .logicalConversationID = conversationID_,
                               .segmentID = segmentID_,
                               .sequence = sequence_,
                               .occurredAt = Time::now(),
                               .kind = std::string(kind),
                               .data = std::move(data)};
  if (!runtime::validateEvent(event)) return;
  (void)events_->push(context, std::move(event));  // dropped when nobody reads any more
}

}  // namespace pelora::agents
