/*
 * Sorts the server's events by the session they come from, and keeps the state of one turn from
 * those of the agent and its sub-agents. add() first records notes and new sub-agent sessions,
 * then judges the speaker, then follows running tools, refusals and retries. textIn() relies on
 * those notes, so an event has to be added before its text is taken. The free functions turn tool
 * parts, replies and finish reasons into plain text.
 */
#include "agents/adapters/opencode/opencode_transcript.h"

#include <algorithm>

#include "agents/adapters/agent_text_cleaner.h"
#include "base/text.h"

namespace pelora::agents {

OpencodeTranscript::Speaker OpencodeTranscript::add(const OpencodeEvent& event) {
  const auto& properties = event.properties;
  auto named = [this](const std::string& session) {
    if (session.empty()) return Speaker::unnamed;
    if (session == sessionID_) return Speaker::agent;
    return subagents_.contains(session) ? Speaker::subagent : Speaker::other;
  };
  auto isOurs = [](Speaker speaker) { return speaker == Speaker::agent || speaker == Speaker::subagent; };
  // An empty id must stay out of the notes: textIn() looks up four ids, and one that an event
  // lacks would then turn its text into a note.
  if (properties.info.mode == "compaction" && !properties.info.id.empty()) notes_.insert(properties.info.id);
  if (properties.part.type == "reasoning" && !properties.part.id.empty()) notes_.insert(properties.part.id);
  auto session = firstNonBlank({properties.sessionID, properties.part.sessionID, properties.info.sessionID});
  // Comes before the speaker is judged, so the event that creates a sub-agent's session already
  // counts as the sub-agent's. Sub-agents of sub-agents join the same way.
  if (event.type == "session.created" && isOurs(named(properties.info.parentID))) subagents_.insert(session);
  auto speaker = named(session);
  auto helper = json::at(properties.part.state.metadata.text, "sessionId");  // does the tool's work
  if (isOurs(speaker) && !helper.empty()) subagents_.insert(helper);
  if (isOurs(speaker)) follow(properties);
  return speaker;
}

void OpencodeTranscript::follow(const opencode::Properties& event) {
  constexpr int mostRefusals = 3;  // after the first ones it makes room in the conversation, which may help
  const auto& [name, data] = event.error;
  // The count is raised last in the condition, so aborts and events without an error leave it
  // alone.
  if (!name.empty() && !event.error.isAbort() && ++refusals_ == mostRefusals) {
    auto why = firstNonBlank({opencode::read<opencode::TroubleData>(data).message, name});
    hopeless_ = Error("The model provider refuses this conversation: " + why, opencodeRefused);
  }
  if (event.status.type == "retry") followRetry(event.status);
  const auto& part = event.part;
  bool isTool = part.type == "tool", runs = isTool && part.state.status == "running" && part.tool != "task";
  runs ? void(tools_.insert(part.id)) : void(tools_.erase(part.id));
  // Thoughts don't clear the count, as textIn() gives nothing for them.
  if (isTool || !textIn(event).empty()) refusals_ = 0;
}

// It goes on for ever, with pauses that double each time.
void OpencodeTranscript::followRetry(const opencode::Status& status) {
  constexpr Duration longestFailure = 5min;
  auto now = Time::now();
  if (status.attempt == 1 || !firstFailed_) firstFailed_ = now;
  auto next = std::max(now, Time::at(status.next / 1000));
  // Judged by the next attempt, not by now: after 4 minutes of failures, a retry due in 90 seconds
  // makes 5.5 minutes and sets hopeless_ at once, with "again in 2 min".
  if (next - firstFailed_ <= longestFailure) return;
  auto minutes = std::chrono::ceil<std::chrono::minutes>(next - now).count();
  auto when = minutes > 1 ? fmt::format(" (again in {} min)", minutes) : "";  // as the provider wants it
  hopeless_ = Error("The model provider doesn't answer: " + status.message + when, errors::timedOut);
}

// The view points into the event's own delta and lasts no longer than that.
std::string_view OpencodeTranscript::textIn(const opencode::Properties& event) const {
  bool isText = event.field == "text" || !event.part.type.empty();
  const std::string* origins[] = {&event.messageID, &event.partID, &event.part.messageID, &event.part.id};
  bool isNote = std::any_of(std::begin(origins), std::end(origins), [this](auto* id) { return notes_.contains(*id); });
  return isText && !isNote ? event.delta : std::string_view();
}

std::string toolProgressLabel(const opencode::Part& part) {
  constexpr std::string_view editors[] = {"edit", "write", "patch", "multiedit"};
  auto tool = text::lower(part.tool);
  const auto& input = part.state.input.text;
  std::string command(text::firstLine(json::at(input, "command")));
  if (tool == "bash" && !command.empty()) return "run: " + command;
  bool edits = text::isOneOf(tool, editors);
  // Only for an editor does "path" count as the file; a "read" without "filePath" falls through to
  // its title.
  auto place = firstNonBlank({json::at(input, "filePath"), edits ? json::at(input, "path") : ""});
  auto file = fs::path(place).filename().string();
  if (edits && !file.empty()) return fmt::format("{}: {}", part.tool, file);
  if (tool == "read" && !file.empty()) return "read: " + file;
  auto title = text::firstLine(part.state.title);
  if (!title.empty()) return fmt::format("{}: {}", part.tool, title);
  return part.tool.empty() ? "working" : part.tool;
}

std::string textOf(const opencode::Reply& reply) {
  std::string text;
  for (const auto& part : reply.parts) {
    if (part.type == "text") text += part.text;
  }
  return text;
}

std::string_view whyBrokenOff(std::string_view finish) {
  if (finish == "length") return "The answer broke off at the model's length limit";
  return finish == "unknown" ? "The answer broke off when the model's connection broke" : "";
}

}  // namespace pelora::agents
