// What codex tells about a turn, as events.
#include "agents/adapters/codex/codex_command.h"
#include "agents/adapters/codex/codex_diagnostics.h"
#include "agents/adapters/codex/codex_records.h"
#include "agents/adapters/codex/codex_turn.h"
#include "base/json_at.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

struct Item {
  std::string id, type, status, text, tool, server, workingDirectory, output, agentThreadID;
  json::Raw command;
  std::vector<json::Raw> changes;  // of files

  void members(auto&& json) {
    json("id", id);
    json("type", type);
    json("status", status);
    json("text", text);
    json("tool", tool);
    json("server", server);
    json("command", command);
    json("cwd", workingDirectory);
    json("aggregatedOutput", output);
    json("agentThreadId", agentThreadID);
    json("changes", changes);
  }
};

// Empty for an item that is no tool's.
std::string toolNameOf(const Item& item) {
  const std::map<std::string_view, std::string> names = {
      {"commandExecution", "command"},
      {"fileChange", "file-change"},
      {"imageView", "image-view"},
      {"webSearch", "web-search"},
      {"mcpToolCall", firstNonBlank({item.tool, item.server, "mcp-tool"})},
      {"collabToolCall", firstNonBlank({item.tool, "collaboration"})},
      {"collabAgentToolCall", firstNonBlank({item.tool, "collaboration"})},
      {"dynamicToolCall", firstNonBlank({item.tool, "dynamic-tool"})}};
  auto found = names.find(item.type);
  return found == names.end() ? "" : found->second;
}

runtime::ToolEvent toolEventOf(const Item& item) {
  runtime::ToolEvent tool{.callID = firstNonBlank({item.id, "unknown"}),
                          .name = toolNameOf(item),
                          .summary = firstNonBlank({item.status, "unknown"})};
  if (item.type == "commandExecution") {
    tool.command = sanitizeAgentText(codexCommand(item.command));
    tool.workingDirectory = runtime::approvalWorkingDirectory(item.workingDirectory);
  }
  return tool;
}

runtime::UsageEvent usageEventOf(const json::Raw& parameters) {
  auto count = [&](auto... path) { return json::at<std::int64_t>(parameters.text, "tokenUsage", path...); };
  auto latest = json::at<json::Raw>(parameters.text, "tokenUsage", "last").text.empty() ? "total" : "last";
  return {.inputTokens = count("total", "inputTokens"),
          .outputTokens = count("total", "outputTokens"),
          .cachedTokens = count("total", "cachedInputTokens"),
          .contextInputTokens = count(latest, "inputTokens") + count(latest, "outputTokens"),
          .contextCachedTokens = count(latest, "cachedInputTokens"),
          .contextMaxTokens = count("modelContextWindow")};
}

// When the model service refuses a request for what it holds, codex may pass on the answer as it is, in JSON.
std::string refusalIn(std::string_view error) { return json::at(error, "error", "message"); }

std::string messageOf(std::string_view error) {
  auto refusal = refusalIn(error);
  bool isSignedOut = error.find("401 Unauthorized") != error.npos;
  bool isLimit = error.find("last status: 429") != error.npos;
  return (isSignedOut ? "Codex authentication is required: " : "") +
         sanitizeAgentText(refusal.empty() ? error : refusal) +
         (isLimit ? ". You may have hit a usage or rate limit: try again later, or check your plan." : "");
}

}  // namespace

bool isRefusal(const CodexFailure& error) {
  constexpr std::string_view reasons[] = {R"("contextWindowExceeded")", R"("badRequest")"};
  const auto& message = error.message;
  return text::isOneOf(error.reason.text, reasons) || !refusalIn(message).empty() ||
         message.starts_with("unexpected status 413") || message.find("context window") != message.npos;
}

void CodexTurn::onMessage(const RPCMessage& message, const CodexNews& news) {
  if (!bound_) return early_.emplace_back(message, news), void();
  if (!message.id.text.empty()) return onRequest(message);
  // The end of a command may be told after that of its turn.
  bool inTime = !ended_ || message.method == "item/completed";
  bool accepted = inTime && (isOfSubAgent(news) || !isOfAnotherTurn(message, news));
  // The pieces of one long answer would push all else out of the log. Its whole text comes at its end.
  if (!accepted || news.delta.empty()) diagnostic_(codexNewsLine(message, news, accepted));
  if (accepted) isOfSubAgent(news) ? onSubAgent(message, news) : translate(message, news);
}

bool CodexTurn::isOfAnotherTurn(const RPCMessage& message, const CodexNews& news) const {
  if (message.method == "turn/started") return false;
  auto id = news.idOfTurn();
  return id.empty() ? resumed_ && !started.isSet() : id != turnID();
}

void CodexTurn::onSubAgent(const RPCMessage& message, const CodexNews& news) {
  bool begins = message.method == "turn/started";
  if (begins || message.method == "turn/completed") {
    std::lock_guard lock(mutex_);
    subAgents_[news.threadID] = begins ? json::at(news.turn.text, "id") : "";
  } else if (message.method == "item/completed") {
    addSubAgent(json::at(news.item.text, "agentThreadId"));
  }
}

void CodexTurn::addSubAgent(const std::string& threadID) {
  std::lock_guard lock(mutex_);
  if (!threadID.empty()) subAgents_.emplace(threadID, "");
}

void CodexTurn::translate(const RPCMessage& message, const CodexNews& news) {
  const auto& method = message.method;
  if (method == "item/agentMessage/delta") {
    std::string next;
    {
      std::lock_guard lock(mutex_);
      next = answer_.add(news.itemID, news.delta);
    }
    if (!next.empty()) events.emitDelta(next);
  } else if (method == "turn/started") {
    begin(json::at(news.turn.text, "id"));
    events.emit("status.changed", {.status = "running"});
  } else if (method == "item/started" || method == "item/completed") {
    onItem(news.item, method == "item/completed");
  } else if (method == "turn/plan/updated") {
    const auto& plan = message.params.text;
    emitPlan(json::at(plan, "explanation"), json::at<std::vector<json::Raw>>(plan, "plan"));
  } else if (method == "item/reasoning/summaryTextDelta") {
    thought_ += news.delta;
  } else if (method == "item/reasoning/summaryPartAdded") {
    emitThought();
  } else if (method == "thread/tokenUsage/updated") {
    events.emit("usage.updated", {.usage = usageEventOf(message.params)});
  } else if (method == "warning") {
    events.emit("progress.updated", {.summary = sanitizeAgentText(firstNonBlank({news.message, "Codex warning"}))});
  } else if (method == "error") {
    onError(message.params);
  } else if (method == "turn/completed") {
    endAsReported(news.turn);
  }
}

void CodexTurn::onItem(const json::Raw& raw, bool completed) {
  auto item = json::decode<Item>(raw.text);
  if (!item) return;
  addSubAgent(item->agentThreadID);
  if (completed && item->type == "agentMessage" && !item->text.empty()) {
    std::lock_guard lock(mutex_);
    return answer_.complete(item->id, item->text);
  }
  if (completed && item->type == "reasoning") return emitThought();
  if (completed && item->type == "plan" && !item->text.empty()) {
    return events.emit("plan.updated", {.summary = runtime::sanitizeAsked(item->text)});
  }
  for (const auto& [change] : item->changes) {
    if (completed) break;
    auto& patch = patches_[item->id];
    patch.deletes |= json::at(change, "kind", "type") == "delete";
    patch.files.push_back(json::at(change, "path"));
    if (auto target = json::at(change, "kind", "move_path"); !target.empty()) patch.files.push_back(target);
  }
  if (item->type == "mcpToolCall") {
    completed ? void(serverCalls_.erase(item->id)) : void(serverCalls_[item->id] = {item->server, item->tool});
  }
  if (toolNameOf(*item).empty()) return;

  auto tool = toolEventOf(*item);
  trackTool(item->id, !completed);
  if (!completed) return events.emit("tool.started", {.tool = std::move(tool)});
  if (item->type == "commandExecution") tool.result = sanitizeAgentText(item->output);
  bool failed = item->status == "failed" || item->status == "declined";
  events.emit(failed ? "tool.failed" : "tool.completed", {.tool = std::move(tool)});
}

void CodexTurn::trackTool(const std::string& itemID, bool runs) {
  bool last = false;
  {
    std::lock_guard lock(mutex_);
    runs ? void(runningTools_.insert(itemID)) : void(runningTools_.erase(itemID));
    last = runningTools_.empty() && over.isSet();
  }
  if (last) toolsDone_.set();
}

void CodexTurn::onError(const json::Raw& parameters) {
  auto error = json::at<CodexFailure>(parameters.text, "error");
  thought_.clear();  // it begins again, or is of no use any more
  if (!json::at<bool>(parameters.text, "willRetry")) {
    return emitError(firstNonBlank({error.message, "Codex reported an error."}),
                     isRefusal(error) ? runtime::refusedByModel : "provider");
  }
  {
    std::lock_guard lock(mutex_);
    answer_.startAgain();
  }
  events.emit("progress.updated", {.summary = messageOf(error.message)});
}

// A final error comes twice: by itself, and with the end of the turn.
void CodexTurn::emitError(std::string_view error, std::string_view code) {
  auto message = messageOf(error);
  {
    std::lock_guard lock(mutex_);
    if (std::exchange(lastError_, message) == message) return;
  }
  events.emit("error", {.message = message, .code = std::string(code)});
}

}  // namespace pelora::agents
