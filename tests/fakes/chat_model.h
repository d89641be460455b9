#pragma once

#include <deque>
#include <mutex>
#include <stdexcept>

#include "base/json_value.h"
#include "http/replies.h"
#include "http/server.h"

namespace pelora::fakes {

// A model server of the OpenAI protocol that says what a test wants. Any thread may call.
class ChatModel {
 public:
  ChatModel() : server_([this](auto& request, auto& reply) { answer(request, reply); }) {
    if (auto listening = server_.listen(); !listening) throw std::runtime_error(listening.error().text());
  }

  std::string address() const { return fmt::format("http://127.0.0.1:{}", server_.port()); }

  // Answers the next question that has no answer yet; without any, it says "Hello".
  ChatModel& then(http::Handler handler) {
    std::lock_guard lock(mutex_);
    answers_.push_back(std::move(handler));
    return *this;
  }

  // Refuses longer questions, in bytes, as a llama-server does.
  void takeAtMost(std::size_t size) {
    std::lock_guard lock(mutex_);
    longestQuestion_ = size;
  }

  // What it was asked since the last call.
  std::vector<json::Value> questions() {
    std::lock_guard lock(mutex_);
    return std::exchange(questions_, {});
  }

 private:
  void answer(http::Request& request, http::ResponseWriter& reply);

  std::mutex mutex_;
  std::size_t longestQuestion_ = SIZE_MAX;
  std::deque<http::Handler> answers_;
  std::vector<json::Value> questions_;
  http::Server server_;  // last: it calls the rest
};

// A piece of an answer: R"({"content":"Hello"})".
inline Result<> sayDelta(http::ResponseWriter& reply, std::string_view delta) {
  return http::writeSSE(reply, {}, fmt::format(R"({{"choices":[{{"index":0,"delta":{}}}]}})", delta));
}
inline Result<> sayText(http::ResponseWriter& reply, std::string_view text) {
  return sayDelta(reply, fmt::format(R"({{"content":{}}})", json::encode(text)));
}

inline http::Handler says(std::vector<std::string> pieces) {
  return [=](http::Request&, http::ResponseWriter& reply) {
    for (const auto& piece : pieces) (void)sayText(reply, piece);
    (void)http::writeSSE(reply, {}, "[DONE]");
  };
}

// The model's context is full behind these.
inline http::Handler saysUntilItIsFull(std::vector<std::string> pieces) {
  return [=](http::Request&, http::ResponseWriter& reply) {
    for (const auto& piece : pieces) (void)sayText(reply, piece);
    (void)http::writeSSE(reply, {}, R"({"choices":[{"index":0,"delta":{},"finish_reason":"length"}]})");
    (void)http::writeSSE(reply, {}, "[DONE]");
  };
}

inline http::Handler wantsTool(std::string name, std::string arguments = "{}") {
  return [=](http::Request&, http::ResponseWriter& reply) {
    constexpr auto delta = R"({{"tool_calls":[{{"index":0,"id":"call-0","function":{{"name":{},"arguments":{}}}}}]}})";
    (void)sayDelta(reply, fmt::format(delta, json::encode(name), json::encode(arguments)));
    (void)http::writeSSE(reply, {}, "[DONE]");
  };
}

inline void ChatModel::answer(http::Request& request, http::ResponseWriter& reply) {
  auto handler = says({"Hello"});
  {
    std::lock_guard lock(mutex_);
    auto question = request.body().value_or("null");
    if (question.size() > longestQuestion_) {
      constexpr auto refusal = R"({"error":{"code":400,"type":"exceed_context_size_error","n_ctx":4096}})";
      return http::writeJSONText(reply, 400, refusal);
    }
    questions_.push_back(json::Value::parse(question, nullptr, false));
    if (!answers_.empty()) {
      handler = std::move(answers_.front());
      answers_.pop_front();
    }
  }
  handler(request, reply);
}

}  // namespace pelora::fakes
