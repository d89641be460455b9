#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/times.h"

// The events of an AI turn, the same for all providers.
namespace pelora::runtime {

inline constexpr int schemaVersion = 1;

struct ToolEvent {
  std::string callID, name, summary, result, command, workingDirectory;

  void members(auto&& json) {
    json("callId", callID);
    json("name", name);
    json("summary", summary, json::OmitEmpty);
    json("result", result, json::OmitEmpty);
    json("command", command, json::OmitEmpty);
    json("workingDirectory", workingDirectory, json::OmitEmpty);
  }
};

// A call of a tool as the agent has made it, for permission rules: nothing is left out or made fit to be shown.
struct AskedCall {
  std::string tool;                        // as rules know it, such as "Bash" or "Write"; empty when it isn't known
  std::map<std::string, json::Raw> input;  // "command" and "cwd", "paths", "url", …
  bool leavesSandbox = false;              // the agent's own, in which it would run unasked
};

// An action that waits for the user's word, or got it.
struct ApprovalEvent {
  std::string requestID, action, reason, command, workingDirectory;
  bool supportsSession = false;  // whether "allow" may hold for the rest of the session
  std::string decision, scope;
  AskedCall call = {};  // never stored or sent

  void members(auto&& json) {
    json("requestId", requestID);
    json("action", action);
    json("reason", reason);
    json("command", command);
    json("workingDirectory", workingDirectory);
    json("supportsSession", supportsSession);
    json("decision", decision);
    json("scope", scope);
  }
};

struct QuestionOption {
  std::string id, label;

  void members(auto&& json) {
    json("id", id);
    json("label", label);
  }
};

// A user's answer in words: of an option that was chosen by its id, the text.
inline std::string wordsOf(const std::string& answer, const std::vector<QuestionOption>& options) {
  for (const auto& [id, label] : options) {
    if (id == answer) return label;
  }
  return answer;
}

struct QuestionEvent {
  std::string requestID, prompt;
  std::vector<QuestionOption> options;
  std::string answer;

  void members(auto&& json) {
    json("requestId", requestID);
    json("prompt", prompt);
    json("options", options);
    json("answer", answer);
  }
};

struct CacheSplit {
  std::int64_t readTokens = 0, writeTokens = 0;

  void members(auto&& json) {
    json("readTokens", readTokens);
    json("writeTokens", writeTokens);
  }
};

// The first counts are of the whole session; `context…` tells how full the model's memory is.
struct UsageEvent {
  std::int64_t inputTokens = 0, outputTokens = 0, cachedTokens = 0, costMicros = 0;
  std::string currency;
  std::optional<CacheSplit> cacheSplit;
  std::int64_t contextInputTokens = 0, contextCachedTokens = 0, contextMaxTokens = 0;

  void members(auto&& json) {
    json("inputTokens", inputTokens);
    json("outputTokens", outputTokens);
    json("cachedTokens", cachedTokens);
    json("costMicros", costMicros);
    json("currency", currency);
    json("cacheSplit", cacheSplit, json::OmitEmpty);
    json("contextInputTokens", contextInputTokens);
    json("contextCachedTokens", contextCachedTokens);
    json("contextMaxTokens", contextMaxTokens);
  }
};

// The code of an "error" when the model refuses what it was given: a text that is too long, a picture that it can't
// read. The agent keeps that in its session, so the model would refuse whatever follows there.
inline constexpr std::string_view refusedByModel = "invalid_request";

struct EventData {
  std::string text, role, summary, status, message, code;
  std::optional<ToolEvent> tool;
  std::optional<ApprovalEvent> approval;
  std::optional<QuestionEvent> question;
  std::optional<UsageEvent> usage;

  void members(auto&& json) {
    json("text", text, json::OmitEmpty);
    json("role", role, json::OmitEmpty);
    json("summary", summary, json::OmitEmpty);
    json("status", status, json::OmitEmpty);
    json("message", message, json::OmitEmpty);
    json("code", code, json::OmitEmpty);
    json("tool", tool, json::OmitEmpty);
    json("approval", approval, json::OmitEmpty);
    json("question", question, json::OmitEmpty);
    json("usage", usage, json::OmitEmpty);
  }
};

// What `data` has to hold follows from the kind: the table in runtime_event.cpp has them all. After an "error" the turn
// may go on. The summary of a user's message names what he has attached.
struct EventEnvelope {
  int schemaVersion = runtime::schemaVersion;
  std::string eventID, logicalConversationID, segmentID;
  std::uint64_t sequence = 0;  // rises within a turn, perhaps with gaps; the store gives its own
  Time occurredAt;
  std::string kind;
  EventData data;

  void members(auto&& json) {
    json("schemaVersion", schemaVersion);
    json("eventId", eventID);
    json("logicalConversationId", logicalConversationID);
    json("segmentId", segmentID);
    json("sequence", sequence);
    json("occurredAt", occurredAt);
    json("kind", kind);
    json("data", data);
  }
};

// Invalid events are dropped by those who make them.
Result<> validateEvent(const EventEnvelope& event);

// An event as a frame of a stream, and back: "event: runtime", and the envelope as data. A frame of another
// sort gives none.
std::string canonicalRuntimeFrame(const EventEnvelope& event);
std::optional<EventEnvelope> parseCanonicalRuntimeFrame(std::string_view frame);

// Whether an agent with this status has done with the turn. One that was interrupted may go on.
bool isTerminalRuntimeStatus(std::string_view status);

}  // namespace pelora::runtime
