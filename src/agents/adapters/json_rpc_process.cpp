#include "agents/adapters/json_rpc_process.h"

namespace pelora::agents {

namespace {

struct Message {
  std::string jsonrpc;
  json::Raw id;
  std::string method;
  json::Raw params, result;
  std::optional<RPCError> error;

  void members(auto&& json) {
    json("jsonrpc", jsonrpc, json::OmitEmpty);
    json("id", id, json::OmitEmpty);
    json("method", method, json::OmitEmpty);
    json("params", params, json::OmitEmpty);
    json("result", result, json::OmitEmpty);
    json("error", error, json::OmitEmpty);
  }
};

}  // namespace

Result<std::unique_ptr<JSONRPCProcess>> JSONRPCProcess::start(Command command, AgentProcess::Log log) {
  auto process = TRY(AgentProcess::start(std::move(command), "managed RPC process", std::move(log)));
  return std::unique_ptr<JSONRPCProcess>(new JSONRPCProcess(std::move(process)));
}

void JSONRPCProcess::listen(Listener listener) {
  auto heard = [this, heard = std::move(listener.heard)](std::string_view value) -> Result<> {
    auto message = TRY(json::decode<Message>(value));
    if (message.id.text == "null") message.id.text.clear();
    if (!message.method.empty() || message.id.text.empty()) {
      heard({std::move(message.id), std::move(message.method), std::move(message.params)});
    } else if (message.error) {
      process_->answer(message.id.text, fail("provider RPC {}: {}", message.error->code, message.error->message));
    } else {
      process_->answer(message.id.text, std::move(message.result.text));
    }
    return {};
  };
  process_->listen({std::move(heard), std::move(listener.ended)});
}

std::string JSONRPCProcess::request(std::string id, std::string_view method, std::string params) {
  return json::encode(Message{.jsonrpc = "2.0",
                              .id = {std::move(id)},
                              .method = std::string(method),
                              .params = {std::move(params)},
                              .result = {},
                              .error = {}});
}

Result<> JSONRPCProcess::reply(const json::Raw& id, std::string result, std::optional<RPCError> error) {
  return process_->write(json::encode(Message{.jsonrpc = "2.0",
                                              .id = id,
                                              .method = {},
                                              .params = {},
                                              .result = {std::move(result)},
                                              .error = std::move(error)}));
}

}  // namespace pelora::agents
