#include "mcp/methods.h"

#include "base/json_object.h"
#include "base/product_settings.h"
#include "base/version.h"
#include "bridge/cloud.h"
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

// Of a tool, or of a prompt.
struct NamedCall {
  std::string name;
  json::Raw arguments;

  void members(auto&& json) {
    json("name", name);
    json("arguments", arguments);
  }
};

json::Raw listTools(const Context& context, const Toolbox& toolbox) {
  using enum ToolGroup;
  return raw(json::object(
      "tools", toolbox.list(context, {wiki, editing, permission, office, synced, builder, video, writing, skills})));
}

Answer callTool(const Context& context, const Toolbox& toolbox, const json::Raw& params) {
  auto call = json::decode<NamedCall>(params.text);
  if (!call) return refuse(invalidParams, "Invalid params: " + call.error().text());
  if (call->arguments.text.empty() || call->arguments.text == "null") call->arguments = {"{}"};
  auto result = toolbox.invokeTool(context, call->name, call->arguments);
  return result ? std::move(*result) : errorResult(result.error());
}

Answer getPrompt(const Context& context, const Toolbox& toolbox, const json::Raw& params) {
  auto call = json::decode<NamedCall>(params.text);
  if (!call) return refuse(invalidParams, "Invalid params: " + call.error().text());
  auto prompt = toolbox.prompts().find(context, call->name);
  if (!prompt) return refuse(invalidParams, "unknown prompt: " + text::quote(call->name));
  const TextPart content{prompt->text};
  return raw(json::object("description", prompt->description, "messages",
                          std::vector{json::object("role", "user", "content", content)}));
}

Answer greet(const Context& context, const Toolbox& toolbox) {
  const json::Raw capabilities{R"({"tools":{"listChanged":true},"prompts":{}})"};
  return raw(json::object("protocolVersion", "2024-11-05", "serverInfo",
                          json::object("name", product::bridgeName, "version", pelora::version), "capabilities",
                          capabilities, "instructions", toolbox.prompts().instructions(context), json::OmitEmpty));
}

Answer answer(const Context& context, const Toolbox& toolbox, const RPCRequest& request) {
  if (request.method == "initialize") return greet(context, toolbox);
  if (request.method == "ping") return json::Raw{"{}"};
  if (request.method == "tools/list") return listTools(context, toolbox);
  if (request.method == "tools/call") return callTool(context, toolbox, request.params);
  if (request.method == "prompts/list") return raw(json::object("prompts", toolbox.prompts().list()));
  if (request.method == "prompts/get") return getPrompt(context, toolbox, request.params);
  return refuse(methodNotFound, "Method not found: " + request.method);
}

void handleMessages(http::Request& request, http::ResponseWriter& reply, const Toolbox& toolbox) {
  const SignedInAs asker(sessionOf(*toolbox.bridge().config()));  // a long text takes its time to arrive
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
  room.answer("POST", "/mcp/messages", http::with(handleMessages, toolbox));
  return room;
}

}  // namespace pelora::mcp
