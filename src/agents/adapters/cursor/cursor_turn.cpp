#include "agents/adapters/cursor/cursor_turn.h"

#include "base/json_at.h"
#include "base/json_value.h"
#include "base/secrets.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

std::string_view endedAs(std::string_view stopReason) {
  auto reason = text::lower(text::trim(stopReason));
  if (reason == "error" || reason == "failed") return "failed";
  if (reason == "canceled" || reason == "cancelled") return "cancelled";
  return "completed";
}

std::string toolNameOf(std::string_view kind, std::string_view title) {
  constexpr std::pair<std::string_view, std::string_view> names[] = {{"edit", "file-change"},   {"move", "file-change"},
                                                                     {"delete", "file-change"}, {"fetch", "web-fetch"},
                                                                     {"search", "search"},      {"execute", "command"}};
  auto word = text::lower(text::trim(kind));
  for (const auto& [known, name] : names) {
    if (word == known) return std::string(name);
  }
  return sanitizeAgentText(title);
}

}  // namespace

bool asksForSignIn(const Error& error) {
  return error.text().find("provider RPC -32000:") != std::string::npos;  // "authentication required" in its protocol
}

CursorTurn::CursorTurn(const Context& context, JSONRPCProcess& cursor, const runtime::ExecutionRequest& asked,
                       std::string session, std::string folder, AgentEventStream::EventID eventID,
                       std::shared_ptr<Approvals> approvals)
    : ProviderTurn(context, asked, std::move(session), std::move(eventID), std::move(approvals)),
      cursor_(cursor),
      folder_(std::move(folder)) {}

void CursorTurn::prompt(const std::vector<TurnFile>& images) {
  auto blocks = json::Value::array();
  auto text = (request.instructions.empty() ? "" : request.instructions + "\n\n") + request.input;
  if (!text.empty()) blocks.push_back({{"type", "text"}, {"text", text}});
  for (const auto& image : images) {
    blocks.push_back({{"type", "image"}, {"mimeType", image.mediaType}, {"data", toBase64(image.bytes)}});
  }
  events.emit("status.changed", {.status = "running"});
  prompted_ = true;
  cursor_.callThen("session/prompt", json::Value{{"sessionId", sessionID}, {"prompt", std::move(blocks)}},
                   [turn = shared_from_this()](const Result<std::string>& reply) { turn->end(reply); });
}

void CursorTurn::end(const Result<std::string>& reply) {
  emitThought();
  std::string_view status = "cancelled";
  if (!life.ended() && reply) {
    events.emit("message.completed", {.text = sanitizeTextForWorkspace(answer_, request), .role = "assistant"});
    status = endedAs(json::at(*reply, "stopReason"));
  } else if (!life.ended()) {
    refused = asksForSignIn(reply.error());
    events.emit("error", {.message = reply.error().text(), .code = "provider"});
    status = "failed";
  }
  events.emitOutcome(status);
  over.set();
}

Result<> CursorTurn::steer(const Context&, const std::string&) {
  return fail("Cursor ACP does not support steering an active prompt");
}

Result<> CursorTurn::interrupt(const Context& context) {
  if (over.isSet()) return fail("Cursor execution segment is not active");
  return stop(context);
}

Result<> CursorTurn::stop(const Context& context) {
  life.cancel();
  (void)closed.await(context);
  return {};
}

void CursorTurn::requestStop() {
  (void)cursor_.notify("session/cancel", json::Value{{"sessionId", sessionID}});
  declineAll();
}

void CursorTurn::onMessage(const RPCMessage& message) {
  if (!message.id.text.empty()) {
    if (over.isSet() || !onRequest(message)) (void)cursor_.refuse(message.id);
  } else if (over.isSet()) {
    return;
  } else if (message.method == "session/update") {
    onUpdate(message.params);
  } else if (message.method == "cursor/update_todos") {
    emitPlan({}, json::at<std::vector<json::Raw>>(message.params.text, "todos"));
  }
}

void CursorTurn::onUpdate(const json::Raw& parameters) {
  auto update = json::at<json::Raw>(parameters.text, "update").text, type = json::at(update, "sessionUpdate");
  bool isText = json::at(update, "content", "type") == "text";
  auto text = isText ? json::at(update, "content", "text") : "";
  if (type == "agent_thought_chunk") return void(thought_ += text);
  emitThought();
  if (type == "agent_message_chunk") {
    onText(std::move(text));
  } else if (type == "plan") {
    emitPlan({}, json::at<std::vector<json::Raw>>(update, "entries"));
  } else if (type == "tool_call" || type == "tool_call_update") {
    onTool(text::trimmed(json::at(update, "toolCallId")),
           toolNameOf(json::at(update, "kind"), json::at(update, "title")), json::at(update, "status"),
           type == "tool_call");
  } else if (type == "user_message_chunk") {
    apart_ = true;
  }
}

void CursorTurn::onText(std::string text) {
  if (text.empty()) return;
  bool apart = std::exchange(apart_, false) || (prompted_ && answer_.empty());
  if (apart && request.isStructured()) answer_.clear();  // its last message is the answer
  if (apart && last_ != '\n' && !text.starts_with('\n')) text.insert(0, "\n\n");
  last_ = text.back();
  if (prompted_) answer_ += text;
  events.emitDelta(text, "assistant");
}

void CursorTurn::onTool(const std::string& callID, std::string name, std::string_view status, bool begins) {
  if (callID.empty()) return;
  // Most updates of a tool leave out what it is.
  auto& known = toolNames_[callID];
  if (!name.empty()) known = std::move(name);
  const runtime::ToolEvent tool{
      .callID = callID, .name = firstNonBlank({known, "tool"}), .summary = firstNonBlank({status, "unknown"})};
  if (begins) {
    apart_ = true;
    events.emit("tool.started", {.tool = tool});
  }
  if (status == "completed") events.emit("tool.completed", {.tool = tool});
  if (status == "failed") events.emit("tool.failed", {.tool = tool});
}

}  // namespace pelora::agents
