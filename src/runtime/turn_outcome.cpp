#include "runtime/turn_outcome.h"

#include "base/secrets.h"
#include "base/text.h"

namespace pelora::runtime {

EventEnvelope progressEvent(std::string summary) {
  return {.eventID = newUUID(), .kind = "progress.updated", .data = {.summary = std::move(summary)}};
}
EventEnvelope errorEvent(const Outcome& outcome) {
  return {.eventID = newUUID(), .kind = "error", .data = {.message = outcome.message, .code = outcome.code}};
}
EventEnvelope statusEvent(std::string status) {
  return {.eventID = newUUID(), .kind = "status.changed", .data = {.status = std::move(status)}};
}

void OutcomeFinder::add(const EventEnvelope& event) {
  const auto& [kind, data] = std::tie(event.kind, event.data);
  if (kind == "progress.updated") return;  // may be the engine's own
  any_ = true;
  if (kind == "status.changed") status_ = text::lower(text::trim(data.status));
  if (kind == "error") error_ = data.message, refused_ |= data.code == refusedByModel;
  if (data.role == "user") return;
  if (kind == "message.delta") pieces_ += data.text;
  if (kind == "message.completed") {
    answer_ = true;
    pieces_.clear();
  }
}

std::vector<EventEnvelope> OutcomeFinder::unfinishedAnswer() const {
  if (text::isBlank(pieces_)) return {};
  return {{.eventID = newUUID(), .kind = "message.completed", .data = {.text = pieces_, .role = "assistant"}}};
}

std::optional<Outcome> OutcomeFinder::certainOutcome() const {
  bool whole = status_ == "completed" ? answer_ : status_ != "failed" || error_;
  return whole ? outcomeOfStatus() : std::nullopt;
}

Outcome OutcomeFinder::outcome() const {
  if (!any_) return {"failed", "execution_failed", "runtime adapter returned an empty event stream"};
  if (auto told = outcomeOfStatus()) return *told;
  if (answer_ && !error_) return {"completed"};
  return {"failed", "execution_failed", "the runtime stopped before finishing this turn"};
}

// The last status counts, as an agent may have called itself idle in between.
std::optional<Outcome> OutcomeFinder::outcomeOfStatus() const {
  for (std::string_view status : {"completed", "failed", "interrupted", "cancelled"}) {
    if (status_ == status) return Outcome{status_};
  }
  if (status_ == "canceled" || status_ == "stopped") return Outcome{"cancelled"};
  return {};
}

}  // namespace pelora::runtime
