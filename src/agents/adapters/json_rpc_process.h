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

// For what an agent asks and nobody here can answer. Without an answer it would wait for ever.
inline const RPCError unsupportedRequest{.code = -32601, .message = "Unsupported server request"};

// What an agent says by itself: news, or with an id a request that it waits to have answered.
struct RPCMessage {
  json::Raw id;  // as the agent wrote it, and so it must go back
  std::string method;
  json::Raw params;

  std::string idText() const { return json::decode<std::string>(id.text).value_or(id.text); }
};

// An agent program that speaks JSON-RPC 2.0. Its errors are fit for people. Threads as with AgentProcess.
class JSONRPCProcess {
 public:
  using Replied = std::function<void(const Result<std::string>& result)>;  // as JSON; for decoded()

  struct Listener {
    std::function<void(const RPCMessage& message)> onMessage;
    std::function<void()> onEnd;
  };

  // `agent` is the name that errors show: "Cursor".
  static Result<std::unique_ptr<JSONRPCProcess>> start(Command command, std::string agent, AgentProcess::Log log);

  void listen(Listener listener);

  // Fails with "provider RPC <code>: <message>" when the agent refuses. One that doesn't answer for `limit` hangs.
  template <class Reply = json::Raw, class Params>
  Result<Reply> call(const Context& context, std::string_view method, const Params& params, Duration limit = 60s) {
    auto id = newID();
    auto inTime = context.within(limit);
    auto result = process_->ask(inTime, id, request(id, method, json::encode(params)));
    if (!result && inTime.ended() && !context.ended()) return endHanging();
    return decoded<Reply>(result);
  }

  // Doesn't wait: `replied` is called on the thread that reads, before anything that the agent writes later.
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
    return process_->write(response(id, {json::encode(answer)}, {}));
  }
  Result<> refuse(const json::Raw& id, const RPCError& error = unsupportedRequest) {
    return process_->write(response(id, {}, error));
  }

  bool ended() const { return process_->ended(); }
  void endLeftCommands() const { process_->endLeftCommands(); }
  void close() { process_->close(); }

  // Ends an agent that doesn't answer: what it does can't be stopped otherwise.
  Failure endHanging();

  // What a reply holds. An empty one leaves the record as it is.
  template <class Reply>
  static Result<Reply> decoded(const Result<std::string>& result) {
    if (!result) return fail(result.error());
    if (result->empty()) return Reply{};
    return json::decode<Reply>(*result);
  }

 private:
  JSONRPCProcess(std::unique_ptr<AgentProcess> process, std::string agent)
      : agent_(std::move(agent)), process_(std::move(process)) {}
  std::string newID() { return std::to_string(++lastID_); }
  static std::string request(std::string id, std::string_view method, std::string params);
  static std::string response(const json::Raw& id, json::Raw result, const std::optional<RPCError>& error);

  const std::string agent_;
  std::atomic<std::uint64_t> lastID_ = 0;
  std::unique_ptr<AgentProcess> process_;
};

// What came of the first words with an agent. Whoever needs the agent waits for them.
class Greeting {
 public:
  void end(Result<> outcome) {
    outcome_ = std::move(outcome);
    ended_.set();
  }

  // Fails as the greeting did. An agent that has let the time pass since its start hangs.
  Result<> await(const Context& context, JSONRPCProcess& process) const {
    if (ended_.await(context.until(started_ + 30s))) return outcome_;
    return context.ended() ? fail(context.cause()) : process.endHanging();
  }

 private:
  const Clock::time_point started_ = Clock::now();
  const Event ended_;
  Result<> outcome_;  // to be read after that
};

}  // namespace pelora::agents
