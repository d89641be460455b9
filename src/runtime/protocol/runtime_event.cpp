/*
 * Checks the events of a turn against a table of kinds, and turns them into frames of a text
 * stream and back. validateEvent looks at the envelope first, then finds the row of the kind and
 * asks its predicate whether the data suffices. Writing a frame checks nothing, and parsing one
 * only asks for a kind that isn't empty, so neither replaces validateEvent. Nothing here keeps
 * state between calls.
 */
#include "runtime/protocol/runtime_event.h"

#include "base/text.h"

namespace pelora::runtime {

namespace {

using text::isBlank;

// Inclusive, and a bound for the cost as well as for tokens: 1'000'000'000 passes, one more makes
// the whole usage event incomplete.
constexpr std::int64_t mostTokens = 1'000'000'000;

bool isCount(std::int64_t count) { return count >= 0 && count <= mostTokens; }

bool isPlausible(const UsageEvent& usage) {
  for (auto count : {usage.inputTokens, usage.outputTokens, usage.cachedTokens, usage.costMicros,
                     usage.contextInputTokens, usage.contextCachedTokens, usage.contextMaxTokens}) {
    if (!isCount(count)) return false;
  }
  // A split may be missing, but one that is there needs both of its counts in range.
  return !usage.cacheSplit || (isCount(usage.cacheSplit->readTokens) && isCount(usage.cacheSplit->writeTokens));
}

// An empty role passes, since the field is left out of the JSON then. Case counts: "User" is
// refused.
bool isRole(std::string_view role) { return role.empty() || role == "user" || role == "assistant" || role == "system"; }

// What each kind can't do without.
struct Kind {
  std::string_view name;
  // A plain function pointer, so the lambdas in the table can't capture anything.
  bool (*isWhole)(const EventData& data);
};
constexpr auto hasSummary = [](const EventData& data) { return !isBlank(data.summary); };
constexpr auto hasTool = [](const EventData& data) {
  // The optional is tested first; the fields behind it may only be read when it holds something.
  return data.tool && !isBlank(data.tool->callID) && !isBlank(data.tool->name);
};
constexpr auto hasApproval = [](const EventData& data) {
  return data.approval && !isBlank(data.approval->requestID) && !isBlank(data.approval->action);
};
constexpr auto hasQuestion = [](const EventData& data) {
  return data.question && !isBlank(data.question->requestID) && !isBlank(data.question->prompt);
};
// A kind without a row is refused by validateEvent, so a new one has to be added here. A delta may
// be white space alone, as a piece of an answer can be just a line break, while a completed
// message may not be blank.
constexpr Kind kinds[] = {
    {"message.delta", [](const EventData& data) { return !data.text.empty() && isRole(data.role); }},
    {"message.completed", [](const EventData& data) { return !isBlank(data.text) && isRole(data.role); }},
    {"status.changed", [](const EventData& data) { return !isBlank(data.status); }},
    {"error", [](const EventData& data) { return !isBlank(data.message); }},
    {"progress.updated", hasSummary},
    {"plan.updated", hasSummary},
    {"reasoning.summary", hasSummary},
    {"tool.started", hasTool},
    {"tool.completed", hasTool},
    {"tool.failed", hasTool},
    {"approval.requested", hasApproval},
    {"approval.resolved", hasApproval},
    {"question.requested", hasQuestion},
    {"question.resolved", hasQuestion},
    {"usage.updated", [](const EventData& data) { return data.usage && isPlausible(*data.usage); }},
};

}  // namespace

Result<> validateEvent(const EventEnvelope& event) {
  if (event.schemaVersion != schemaVersion) return fail("unsupported schema version {}", event.schemaVersion);
  if (isBlank(event.eventID) || isBlank(event.logicalConversationID) || isBlank(event.segmentID)) {
    return fail("event identity is incomplete");
  }
  if (event.sequence == 0) return fail("event sequence must be positive");
  if (!event.occurredAt) return fail("event time is required");
  auto* kind = std::find_if(std::begin(kinds), std::end(kinds), [&](auto& one) { return one.name == event.kind; });
  if (kind == std::end(kinds)) return fail("event kind {} is not supported", text::quote(event.kind));
  if (!kind->isWhole(event.data)) return fail("{} event is incomplete", event.kind);
  return {};
}

std::string canonicalRuntimeFrame(const EventEnvelope& event) {
  // The empty line ends the frame. The parser below takes the JSON from a single line, so the
  // encoded event must not hold a raw line break.
  return "event: runtime\ndata: " + json::encode(event) + "\n\n";
}

std::optional<EventEnvelope> parseCanonicalRuntimeFrame(std::string_view frame) {
  for (auto line : text::split(frame, "\n")) {
    line = text::trim(line);
    constexpr std::string_view field = "data:";
    if (!line.starts_with(field)) continue;
    auto event = json::decode<EventEnvelope>(line.substr(field.size()));
    // A data line that can't be decoded, or that names no kind, doesn't end the search: the next
    // line is tried.
    if (event && !event->kind.empty()) return std::move(*event);
  }
  return {};
}

bool isTerminalRuntimeStatus(std::string_view status) {
  auto word = text::lower(text::trim(status));
  return word == "completed" || word == "failed" || word == "stopped" || word == "canceled" || word == "cancelled";
}

}  // namespace pelora::runtime
