#include "agents/adapters/json_rpc_process.h"

#include "agents/adapters/agent_text_cleaner.h"
#include "base/json_object.h"

namespace pelora::agents {

namespace {

struct Message {
  json::Raw id;
  std::string method;
  json::Raw params, result;
  std::optional<RPCError> error;

  void members(auto&& json) {
    json("id", id);
    json("method", method);
    json("params", params);
    json("result", result);
    json("error", error);
  }
};

}  // namespace

Result<std::unique_ptr<JSONRPCProcess>> JSONRPCProcess::start(Command command, std::string agent,
                                                              AgentProcess::Log log) {
  auto process = TRY(AgentProcess::start(std::move(command), agent, std::move(log)));
  return std::unique_ptr<JSONRPCProcess>(new JSONRPCProcess(std::move(process), std::move(agent)));
}

void JSONRPCProcess::listen(Listener listener) {
  auto onValue = [this, onMessage = std::move(listener.onMessage)](std::string_view value) -> Result<> {
    auto message = TRY(json::decode<Message>(value));
    if (message.id.text == "null") message.id.text.clear();
    if (!message.method.empty() || message.id.text.empty()) {
      onMessage({std::move(message.id), std::move(message.method), std::move(message.params)});
    } else if (message.error) {
      const auto& [code, reason] = *message.error;
      process_->answer(message.id.text,
                       fail("{}", sanitizeAgentText(fmt::format("provider RPC {}: {}", code, reason))));
    } else {
      process_->answer(message.id.text, std::move(message.result.text));
    }
    return {};
  };
  process_->listen({std::move(onValue), std::move(listener.onEnd)});
}

Failure JSONRPCProcess::endHanging() {
  close();
  return fail(errors::timedOut, "{} doesn't answer", agent_);
}

std::string JSONRPCProcess::request(std::string id, std::string_view method, std::string params) {
  return json::encode(json::object("jsonrpc", "2.0", "id", json::Raw{std::move(id)}, json::OmitEmpty, "method", method,
                                   "params", json::Raw{std::move(params)}));
}

std::string JSONRPCProcess::response(const json::Raw& id, json::Raw result, const std::optional<RPCError>& error) {
  return json::encode(
      json::object("jsonrpc", "2.0", "id", id, "result", result, json::OmitEmpty, "error", error, json::OmitEmpty));
}

}  // namespace pelora::agents
