// What OpenCode tells about a turn, as events.
#include <algorithm>

#include "agents/adapters/opencode/opencode_rules.h"
#include "agents/adapters/opencode/opencode_turn.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

using namespace opencode;

// None for the end, which is told after the answer.
std::string_view statusOf(std::string_view word) {
  constexpr std::pair<std::string_view, std::string_view> words[] = {{"busy", "running"},
                                                                     {"retry", "running"},
                                                                     {"running", "running"},
                                                                     {"pending", "waiting"},
                                                                     {"waiting", "waiting"}};
  auto name = text::lower(text::trim(word));
  for (const auto& [theirs, ours] : words) {
    if (name == theirs) return ours;
  }
  return {};
}

// OpenCode puts its server's name in front of a tool's.
std::string ownNameOf(const std::string& tool, const runtime::ExecutionRequest& request) {
  auto server = opencodeToolServer(request.segmentID) + "_";
  return tool.starts_with(server) ? tool.substr(server.size()) : tool;
}

Error errorOf(const Trouble& trouble) {
  auto [status, reason] = read<TroubleData>(trouble.data);
  auto text =
      opencodeRefusal(trouble.name == "ProviderAuthError" ? 401 : status, "OpenCode provider reported an error");
  return Error(text::isBlank(reason) ? text : sanitizeText(text + ": " + reason, eventTextLimit));
}

}  // namespace

Result<> OpencodeTurn::translate(const OpencodeEvent& event) {
  dispatch(event);
  watch_.setBusy(transcript_.isBusy() || !waiting_.empty());
  if (transcript_.hopeless()) return fail(*transcript_.hopeless());
  return events.isEndless() ? fail("the answer has no end") : Result<>();
}

void OpencodeTurn::dispatch(const OpencodeEvent& event) {
  struct Kind {
    std::string_view type;
    void (OpencodeTurn::*handler)(const Properties& event);
    bool ofSubagents = false;  // they work by themselves, but only the user can answer them
  };
  static constexpr Kind kinds[] = {
      {"session.error", &OpencodeTurn::onError},
      {"session.status", &OpencodeTurn::onStatus},
      {"message.updated", &OpencodeTurn::onMessage},
      {"message.part.delta", &OpencodeTurn::onPart},
      {"message.part.updated", &OpencodeTurn::onPart},
      {"permission.asked", &OpencodeTurn::onPermission, true},
      {"permission.updated", &OpencodeTurn::onPermission, true},
      {"permission.replied", &OpencodeTurn::onReplied, true},
      {"question.asked", &OpencodeTurn::onQuestion, true},
      {"question.replied", &OpencodeTurn::onReplied, true},
      {"question.rejected", &OpencodeTurn::onReplied, true},
  };
  auto speaker = transcript_.add(event);
  bool isAgent = speaker == OpencodeTranscript::Speaker::agent;
  bool isSubagent = speaker == OpencodeTranscript::Speaker::subagent;
  if (isAgent || isSubagent) watch_.progress();
  if (transcript_.hopeless()) return;
  const auto& status = event.properties.status;
  if ((isAgent || isSubagent) && status.type == "retry") {
    emitProgress(fmt::format("The model provider can't answer now ({}); OpenCode tries again",
                             sanitizeText(status.message, eventTextLimit)));
  }
  auto* kind = std::find_if(std::begin(kinds), std::end(kinds), [&](auto& one) { return one.type == event.type; });
  if (kind == std::end(kinds)) return;
  if (isAgent || (kind->ofSubagents && isSubagent)) (this->*kind->handler)(event.properties);
}

void OpencodeTurn::finish(std::string_view reply) {
  auto last = read<Reply>({std::string(reply)});
  const auto& error = last.info.error;
  // When it was stopped before there was an answer, this is the prompt, or the answer to an earlier one.
  auto created = json::at<std::int64_t>(reply, "info", "time", "created");  // in milliseconds
  bool isEarlier = created > 0 && Time::at(created / 1000, created % 1000 * 1'000'000) < begun_;
  bool hasNone = last.info.role == "user" || isEarlier;
  if (hasNone || (error && error->isAbort())) return events.emitOutcome("cancelled");
  if (error && !error->name.empty()) return finishFailed(errorOf(*error));

  answer_.complete(last.info.id, textOf(last));
  auto answer = request.isStructured() ? textOf(last) : answer_.text();
  events.emit("message.completed", {.text = sanitizeTextForWorkspace(answer, request)});
  emitUsage(last.info);
  auto why = whyBrokenOff(last.info.finish);
  why.empty() ? events.emitOutcome("completed") : finishFailed(Error(std::string(why)));
}

void OpencodeTurn::finishFailed(const Error& error) {
  // The server tells of it twice: as an event, and in its answer to the prompt.
  if (status_ != "failed" || transcript_.hopeless()) {
    events.emit("error", {.message = sanitizeText(error.text(), eventTextLimit), .code = "opencode"});
  }
  events.emitOutcome("failed");
}

void OpencodeTurn::onError(const Properties& event) {
  if (event.error.isAbort()) {
    status_ = "cancelled";  // the answer to the prompt tells it
    return;
  }
  auto [status, reason] = read<TroubleData>(event.error.data);
  bool isRefused = event.error.name == "ContextOverflowError" || status == 413 ||
                   (status == 400 && !isAboutBalance(reason));
  events.emit("error", {.message = errorOf(event.error).text(),
                        .code = isRefused ? std::string(runtime::refusedByModel) : "opencode"});
  emitStatus("failed");
}

void OpencodeTurn::onStatus(const Properties& event) { emitStatus(statusOf(event.status.type)); }

void OpencodeTurn::onMessage(const Properties& event) { emitUsage(event.info); }

void OpencodeTurn::onPart(const Properties& event) {
  const auto& part = event.part;
  auto added = answer_.add(part.type.empty() ? event.messageID : part.messageID, transcript_.textIn(event));
  if (!added.empty()) events.emitDelta(added);
  if (part.type == "step-start") emitProgress("OpenCode started a new step");
  if (part.type == "step-finish") emitProgress("OpenCode completed a step");
  if (part.type == "tool" && !part.id.empty() && !part.tool.empty()) emitTool(part);
}

void OpencodeTurn::emitTool(const Part& part) {
  const auto& state = part.state;
  runtime::ToolEvent tool{.callID = part.id, .name = sanitizeText(ownNameOf(part.tool, request), eventTextLimit)};
  if (part.tool == "bash" || part.tool == "shell" || part.tool == "command") {
    tool.command = runtime::sanitizeToolDetail(json::at(state.input.text, "command"));
    tool.workingDirectory = runtime::approvalWorkingDirectory(request.workingDirectory);
  }
  if (state.status == "running") {
    // Each line that a command prints comes as one more update.
    if (!startedTools_.insert(part.id).second) return;
    tool.summary = "Tool started";
    events.emit("tool.started", {.tool = std::move(tool)});
  } else if (state.status == "completed") {
    tool.result = runtime::sanitizeToolDetail(text::isBlank(state.output) ? "completed" : state.output);
    events.emit("tool.completed", {.tool = std::move(tool)});
  } else if (state.status == "error" || state.status == "failed") {
    tool.result = "failed";
    events.emit("tool.failed", {.tool = std::move(tool)});
  }
}

// OpenCode counts each message by itself; the event has the sum of the turn.
void OpencodeTurn::emitUsage(const Info& message) {
  auto count = [&](auto... path) { return json::at<std::int64_t>(message.tokens.text, path...); };
  Usage usage{count("input"), count("output"), count("cache", "read"),
              std::int64_t(std::clamp(message.cost, 0.0, 1e6) * 1e6)};
  if (usage == Usage()) return;
  if (std::exchange(usage_[message.id], usage) == usage) return;
  runtime::UsageEvent sum{.currency = "USD"};
  for (const auto& [id, part] : usage_) {
    sum.inputTokens += part.input;
    sum.outputTokens += part.output;
    sum.cachedTokens += part.cached;
    sum.costMicros += part.costMicros;
  }
  events.emit("usage.updated", {.usage = std::move(sum)});
}

void OpencodeTurn::emitStatus(std::string_view status) {
  if (status.empty() || status == status_) return;
  status_ = status;
  events.emit("status.changed", {.status = status_});
}

void OpencodeTurn::emitProgress(std::string_view summary) {
  events.emit("progress.updated", {.summary = std::string(summary)});
}

std::string opencodeRefusal(int status, std::string_view otherwise) {
  if (status == 401 || status == 403) return "OpenCode authentication is required";
  if (status == 429) return "OpenCode is temporarily rate limited";
  return std::string(otherwise);
}

}  // namespace pelora::agents
