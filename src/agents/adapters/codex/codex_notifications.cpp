// What codex tells about a turn, as events.
#include "agents/adapters/codex/codex_command.h"
#include "agents/adapters/codex/codex_diagnostics.h"
#include "agents/adapters/codex/codex_records.h"
#include "agents/adapters/codex/codex_turn.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

struct Item {
  struct Change {
    struct Kind {
      std::string type, movePath;

      void members(auto&& json) {
        json("type", type);
        json("move_path", movePath);
      }
    };
    std::string path;
    Kind kind;

    void members(auto&& json) {
      json("path", path);
      json("kind", kind);
    }
  };
  std::string id, type, status, text, tool, server, workingDirectory, output, agentThreadID;
  json::Raw command;
  std::vector<Change> changes;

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

struct Plan {
  struct Step {
    std::string step, status;

    void members(auto&& json) {
      json("step", step);
      json("status", status);
    }
  };
  std::string explanation;
  std::vector<Step> plan;

  void members(auto&& json) {
    json("explanation", explanation);
    json("plan", plan);
  }
};

struct Usage {
  struct Counts {
    std::int64_t input = 0, output = 0, cached = 0;

    void members(auto&& json) {
      json("inputTokens", input);
      json("outputTokens", output);
      json("cachedInputTokens", cached);
    }
  };
  struct Tokens {
    std::optional<Counts> last;
    Counts total;
    std::int64_t contextWindow = 0;

    void members(auto&& json) {
      json("last", last);
      json("total", total);
      json("modelContextWindow", contextWindow);
    }
  };
  Tokens tokens;

  void members(auto&& json) { json("tokenUsage", tokens); }
};

struct TurnTrouble {
  CodexTurnEntry::Failure error;
  bool willRetry = false;

  void members(auto&& json) {
    json("error", error);
    json("willRetry", willRetry);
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

std::string show(const Plan& plan) {
  std::vector<std::string> lines;
  if (auto explanation = sanitizeAgentText(plan.explanation); !explanation.empty()) lines.push_back(explanation);
  for (const auto& [step, status] : plan.plan) {
    lines.push_back(fmt::format("[{}] {}", firstNonBlank({status, "unknown"}), sanitizeAgentText(step)));
  }
  return text::join(lines, "\n");
}

runtime::UsageEvent usageEventOf(const Usage::Tokens& tokens) {
  const auto& latest = tokens.last ? *tokens.last : tokens.total;
  return {.inputTokens = tokens.total.input,
          .outputTokens = tokens.total.output,
          .cachedTokens = tokens.total.cached,
          .contextInputTokens = latest.input + latest.output,
          .contextCachedTokens = latest.cached,
          .contextMaxTokens = tokens.contextWindow};
}

// When the model service refuses a request for what it holds, codex may pass on the answer as it is, in JSON.
std::string refusalIn(std::string_view error) {
  return json::decode<TurnTrouble>(error).value_or(TurnTrouble()).error.message;
}

std::string messageOf(std::string_view error) {
  auto refusal = refusalIn(error);
  bool isSignedOut = error.find("401 Unauthorized") != error.npos;
  return (isSignedOut ? "Codex authentication is required: " : "") +
         sanitizeAgentText(refusal.empty() ? error : refusal);
}

template <class Parameters>
Parameters parametersOf(const json::Raw& text) {
  return json::decode<Parameters>(text.text).value_or(Parameters());
}

}  // namespace

bool isRefusal(const CodexTurnEntry::Failure& error) {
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
  auto id = news.turnID.empty() ? parametersOf<CodexTurnEntry>(news.turn).id : news.turnID;
  return id.empty() ? resumed_ && !started.isSet() : id != turnID();
}

void CodexTurn::onSubAgent(const RPCMessage& message, const CodexNews& news) {
  bool begins = message.method == "turn/started";
  if (begins || message.method == "turn/completed") {
    std::lock_guard lock(mutex_);
    subAgents_[news.threadID] = begins ? parametersOf<CodexTurnEntry>(news.turn).id : "";
  } else if (message.method == "item/completed") {
    if (auto item = parametersOf<Item>(news.item); !item.agentThreadID.empty()) {
      std::lock_guard lock(mutex_);
      subAgents_.emplace(item.agentThreadID, "");
    }
  }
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
    begin(parametersOf<CodexTurnEntry>(news.turn).id);
    events.emit("status.changed", {.status = "running"});
  } else if (method == "item/started" || method == "item/completed") {
    onItem(news.item, method == "item/completed");
  } else if (method == "turn/plan/updated") {
    events.emit("plan.updated", {.summary = show(parametersOf<Plan>(message.params))});
  } else if (method == "item/reasoning/summaryTextDelta") {
    thought_ += news.delta;
  } else if (method == "item/reasoning/summaryPartAdded") {
    emitThought();
  } else if (method == "thread/tokenUsage/updated") {
    events.emit("usage.updated", {.usage = usageEventOf(parametersOf<Usage>(message.params).tokens)});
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
  if (!item->agentThreadID.empty()) {
    std::lock_guard lock(mutex_);
    subAgents_.emplace(item->agentThreadID, "");
  }
  if (completed && item->type == "agentMessage" && !item->text.empty()) {
    std::lock_guard lock(mutex_);
    return answer_.complete(item->id, item->text);
  }
  if (completed && item->type == "reasoning") return emitThought();
  if (completed && item->type == "plan" && !item->text.empty()) {
    return events.emit("plan.updated", {.summary = sanitizeAgentText(item->text)});
  }
  for (const auto& [path, kind] : item->changes) {
    if (completed) break;
    auto& patch = patches_[item->id];
    patch.deletes |= kind.type == "delete";
    patch.files.push_back(path);
    if (!kind.movePath.empty()) patch.files.push_back(kind.movePath);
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

void CodexTurn::emitThought() {
  if (thought_.empty()) return;
  events.emit("reasoning.summary", {.summary = sanitizeAgentText(std::exchange(thought_, {}))});
}

void CodexTurn::onError(const json::Raw& parameters) {
  auto trouble = parametersOf<TurnTrouble>(parameters);
  thought_.clear();  // it begins again, or is of no use any more
  if (!trouble.willRetry) {
    return emitError(firstNonBlank({trouble.error.message, "Codex reported an error."}),
                     isRefusal(trouble.error) ? runtime::refusedByModel : "provider");
  }
  {
    std::lock_guard lock(mutex_);
    answer_.startAgain();
  }
  events.emit("progress.updated", {.summary = messageOf(trouble.error.message)});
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
