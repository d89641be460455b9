#include "mcp/methods.h"

#include "base/product_settings.h"
#include "base/version.h"
#include "http/replies.h"

namespace pelora::mcp {

namespace {

using Answer = tl::expected<json::Raw, RPCError>;

tl::unexpected<RPCError> refuse(int code, std::string message) {
  return tl::unexpected(RPCError{code, std::move(message)});
}

template <class T>
json::Raw raw(const T& value) {
  return {json::encode(value)};
}

struct ToolList {
  std::vector<json::Raw> tools;
  void members(auto&& json) { json("tools", tools); }
};

struct ToolCall {
  std::string name;
  json::Value arguments = json::Value::object();

  void members(auto&& json) {
    json("name", name);
    json("arguments", arguments);
  }
};

json::Raw initialize(const Toolbox& toolbox) {
  json::Value result = {
      {"protocolVersion", "2024-11-05"},
      {"serverInfo", {{"name", product::bridgeName}, {"version", version}}},
      {"capabilities", {{"tools", json::Value::object()}, {"prompts", json::Value::object()}}},
  };
  if (auto text = toolbox.instructions(); !text.empty()) result["instructions"] = std::move(text);
  return raw(result);
}

json::Raw listTools(const Context& context, const Toolbox& toolbox) {
  using enum ToolGroup;
  return raw(
      ToolList{toolbox.list(context, {wiki, editing, permission, office, synced, builder, video, writing, skills})});
}

Answer callTool(const Context& context, const Toolbox& toolbox, const json::Raw& params) {
  auto call = json::decode<ToolCall>(params.text);
  if (!call) return refuse(invalidParams, "Invalid params: " + call.error().text());
  if (!call->arguments.is_object()) call->arguments = json::Value::object();
  auto result = toolbox.invokeTool(context, call->name, call->arguments);
  if (result) return raw(*result);
  auto error = textResult(result.error().text());
  error["isError"] = true;
  return raw(error);
}

Answer answer(const Context& context, const Toolbox& toolbox, const RPCRequest& request) {
  if (request.method == "initialize") return initialize(toolbox);
  if (request.method == "ping") return json::Raw{"{}"};
  if (request.method == "tools/list") return listTools(context, toolbox);
  if (request.method == "tools/call") return callTool(context, toolbox, request.params);
  if (request.method == "prompts/list") return json::Raw{R"({"prompts":[]})"};
  return refuse(methodNotFound, "Method not found: " + request.method);
}

void handleMessages(http::Request& request, http::ResponseWriter& reply, const Toolbox& toolbox) {
  if (request.method != "POST") return http::writeError(reply, 405, "POST only");
  auto body = request.body();
  if (!body) return http::writeError(reply, body.error().is(errors::tooLarge) ? 413 : 400, body.error().text());
  auto message = json::decode<RPCRequest>(*body);
  if (!message) return http::writeJSON(reply, 400, unreadable(message.error()));
  auto response = dispatch(request.context, toolbox, *message);
  if (!response) return reply.start(202);
  http::writeJSON(reply, 200, *response);
}

}  // namespace

std::optional<RPCResponse> dispatch(const Context& context, const Toolbox& toolbox, const RPCRequest& request) {
  if (request.id.text.empty()) return {};
  auto result = answer(context, toolbox, request);
  if (!result) return RPCResponse{.id = request.id, .error = result.error()};
  return RPCResponse{.id = request.id, .result = std::move(*result)};
}

RPCResponse unreadable(const Error& error) {
  return {.id = {"null"}, .error = RPCError{parseError, "Parse error: " + error.text()}};
}

Room room(const Toolbox& toolbox) {
  Room room;
  room.answer("/mcp/messages", http::with(handleMessages, toolbox));
  return room;
}

}  // namespace pelora::mcp
