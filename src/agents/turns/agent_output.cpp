#include "agents/turns/agent_output.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "agents/adapters/agent_text_cleaner.h"
#include "agents/turns/opencode_narrator.h"
#include "base/json.h"
#include "base/secrets.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

struct ClaudeLine {
  struct Part {
    std::string type, text;
    void members(auto&& json) {
      json("type", type);
      json("text", text);
    }
  };
  struct Streamed {
    std::string type;
    Part delta;
    void members(auto&& json) {
      json("type", type);
      json("delta", delta);
    }
  };
  struct Message {
    std::string model;
    std::vector<Part> content;
    void members(auto&& json) {
      json("model", model);
      json("content", content);
    }
  };

  std::string type, subtype, sessionID, subAgentOf, result;
  int attempt = 0, mostAttempts = 0;  // to reach the model
  Streamed event;
  json::Raw message;  // of a kind that depends on the type

  void members(auto&& json) {
    json("type", type);
    json("subtype", subtype);
    json("session_id", sessionID);
    json("parent_tool_use_id", subAgentOf);
    json("result", result);
    json("attempt", attempt);
    json("max_retries", mostAttempts);
    json("event", event);
    json("message", message);
  }
};

struct CodexEvent {
  struct Item {
    std::string type, name, tool, text;
    void members(auto&& json) {
      json("type", type);
      json("name", name);
      json("tool", tool);
      json("text", text);
    }
  };
  struct Failure {
    std::string message;
    void members(auto&& json) { json("message", message); }
  };

  std::string type, threadID;
  Item item;
  Failure error;

  void members(auto&& json) {
    json("type", type);
    json("thread_id", threadID);
    json("item", item);
    json("error", error);
  }
};

struct OpencodeLine {
  struct Part : opencode::Part {
    std::string reason;  // why the model stopped
    void members(auto&& json) {
      opencode::Part::members(json);
      json("reason", reason);
    }
  };

  std::string type;
  Part part;
  opencode::Trouble error;

  void members(auto&& json) {
    json("type", type);
    json("part", part);
    json("error", error);
  }
};

template <class Event>
std::optional<Event> eventIn(std::string_view line) {
  line = text::trim(line);
  if (!line.starts_with('{')) return {};
  auto event = json::decode<Event>(line);
  if (!event || event->type.empty()) return {};
  return std::move(*event);
}

std::string codexProgress(const CodexEvent& event) {
  if (event.type == "turn.started") return "Reviewing the request and current context...";
  if (event.type == "turn.completed") return "Verifying the result...";
  if (event.type != "item.started") return {};
  auto called = text::lower(event.item.name + " " + event.item.tool);
  auto names = [&](std::initializer_list<std::string_view> words) {
    return std::any_of(words.begin(), words.end(), [&](auto word) { return called.find(word) != called.npos; });
  };
  if (names({"snapshot"})) return "Saving a restore point...";
  if (names({"create", "update", "apply"})) return "Applying the requested change...";
  if (names({"get", "list", "search", "read"})) return "Inspecting the relevant Pelora content...";
  if (event.item.type == "command_execution") return "Using local tools...";
  if (event.item.type == "mcp_tool_call") return "Using Pelora tools...";
  return {};
}

}  // namespace

AgentLine AgentOutput::read(std::string_view line) {
  if (agent_ == "codex") return readCodex(line);
  if (agent_ == "claude") return readClaude(line);
  if (agent_ == "opencode") return readOpencode(line);
  return {.text = std::string(line) + "\n", .isFromProgram = true};
}

AgentLine AgentOutput::readClaude(std::string_view line) {
  auto event = eventIn<ClaudeLine>(line);
  if (!event) return {.text = std::string(line) + "\n", .isFromProgram = true};
  if (!event->subAgentOf.empty()) return {};
  if (event->subtype == "init") return {.session = event->sessionID};
  if (event->subtype == "api_retry") {
    return {.progress = fmt::format("The model service refuses or fails, trying again ({} of {})...", event->attempt,
                                    event->mostAttempts)};
  }
  if (event->type == "stream_event") {
    const auto& [kind, delta] = event->event;
    if (kind == "content_block_start") streaming_ = false;
    if (delta.type != "text_delta" || delta.text.empty()) return {};
    if (std::exchange(streaming_, true)) {
      block_ += delta.text;
      return {.text = delta.text};
    }
    block_ = delta.text;
    return {.text = paragraph(delta.text)};
  }
  if (event->type == "assistant") {
    streaming_ = false;
    auto message = json::decode<ClaudeLine::Message>(event->message.text);
    if (!message) return {};
    AgentLine content{.isFromProgram = message->model == "<synthetic>"};  // "Not logged in"
    for (const auto& part : message->content) {
      if (part.type == "text") content.text += restOf(part.text);
    }
    return content;
  }
  if (event->type == "result") return {.text = said_ ? "" : paragraph(event->result), .answer = event->result};
  return {};
}

AgentLine AgentOutput::readCodex(std::string_view line) {
  auto event = eventIn<CodexEvent>(line);
  if (!event) return {.text = std::string(line) + "\n", .isFromProgram = true};
  if (event->type == "thread.started") return {.session = isUUID(event->threadID) ? event->threadID : ""};
  if (event->type == "turn.failed") return {.text = paragraph(event->error.message), .isFromProgram = true};
  if (event->type == "item.completed" && event->item.type == "agent_message") {
    answer_ = event->item.text;
    return {.text = paragraph(answer_)};
  }
  bool isOver = event->type == "turn.completed";
  return {.answer = isOver ? answer_ : "", .progress = codexProgress(*event), .isOver = isOver};
}

AgentLine AgentOutput::readOpencode(std::string_view line) {
  auto event = eventIn<OpencodeLine>(line);
  if (!event) return {.text = std::string(line) + "\n", .isFromProgram = true};
  const auto& [type, part, error] = *event;
  if (type == "text") return {.text = paragraph(part.text)};
  if (type == "tool_use") return {.progress = toolProgressLabel(part)};
  if (type == "step_finish") brokenOff_ = whyBrokenOff(part.reason);
  if (type != "error") return {};
  auto data = opencode::read<opencode::TroubleData>(error.data);
  return {.text = paragraph(firstNonBlank({data.message, error.name})), .isFromProgram = true};
}

// What a whole block has beyond its pieces. When the connection breaks, claude asks again, and the new answer comes
// only as a whole.
std::string AgentOutput::restOf(const std::string& block) {
  auto streamed = std::exchange(block_, block);
  bool goesOn = !streamed.empty() && block.starts_with(streamed);
  return goesOn ? block.substr(streamed.size()) : paragraph(block);
}

std::string AgentOutput::paragraph(std::string_view text) {
  if (text.empty()) return {};
  return (std::exchange(said_, true) ? "\n\n" : "") + std::string(text);
}

}  // namespace pelora::agents
