#pragma once

#include <atomic>

#include "agents/adapters/agent_process.h"
#include "base/json.h"

namespace pelora::agents {

struct RPCError {
  std::int64_t code = 0;
  std::string message;

  void members(auto&& json) {
    json("code", code);
    json("message", message);
  }
};

// What an agent says by itself: news, or with an id a request that it waits to have answered.
struct RPCMessage {
  json::Raw id;  // as the agent wrote it, and so it must go back
  std::string method;
  json::Raw params;

  std::string idText() const { return json::decode<std::string>(id.text).value_or(id.text); }
};

// An agent program that speaks JSON-RPC 2.0. Threads as with AgentProcess.
class JSONRPCProcess {
 public:
  using Replied = std::function<void(const Result<std::string>& result)>;  // as JSON; for decoded()

  struct Listener {
    std::function<void(const RPCMessage& message)> heard;
    std::function<void()> ended;
  };

  static Result<std::unique_ptr<JSONRPCProcess>> start(Command command, AgentProcess::Log log);

  void listen(Listener listener);

  // Fails with "provider RPC <code>: <message>" when the agent refuses.
  template <class Reply = json::Raw, class Params>
  Result<Reply> call(const Context& context, std::string_view method, const Params& params) {
    auto id = newID();
    return decoded<Reply>(process_->ask(context, id, request(id, method, json::encode(params))));
  }

  // Doesn't wait: `replied` is called on the thread that reads, before anything that the agent wrote later is heard.
  template <class Params>
  void callThen(std::string_view method, const Params& params, Replied replied) {
    auto id = newID();
    process_->ask(id, request(id, method, json::encode(params)), std::move(replied));
  }

  template <class Params>
  Result<> notify(std::string_view method, const Params& params) {
    return process_->write(request({}, method, json::encode(params)));
  }

  // To a request of the agent's.
  template <class Answer>
  Result<> respond(const json::Raw& id, const Answer& answer) {
    return reply(id, json::encode(answer), {});
  }
  Result<> refuse(const json::Raw& id, const RPCError& error) { return reply(id, {}, error); }

  bool ended() const { return process_->ended(); }
  void endLeftCommands() const { process_->endLeftCommands(); }
  void close() { process_->close(); }

  // What a reply holds. An empty one leaves the record as it is.
  template <class Reply>
  static Result<Reply> decoded(const Result<std::string>& result) {
    if (!result) return fail(result.error());
    if (result->empty()) return Reply{};
    return json::decode<Reply>(*result);
  }

 private:
  explicit JSONRPCProcess(std::unique_ptr<AgentProcess> process) : process_(std::move(process)) {}
  std::string newID() { return std::to_string(++lastID_); }
  static std::string request(std::string id, std::string_view method, std::string params);
  Result<> reply(const json::Raw& id, std::string result, std::optional<RPCError> error);

  std::atomic<std::uint64_t> lastID_ = 0;
  std::unique_ptr<AgentProcess> process_;
};

}  // namespace pelora::agents
