#pragma once

#include <gtest/gtest.h>

#include <atomic>

#include "base/queue.h"
#include "http/replies.h"
#include "http/server.h"
#include "wiki/embedding_server.h"

namespace pelora::wiki {

// A model that knows three subjects: its vectors count the words of each.
class FakeEmbeddingServer : public EmbeddingServer {
 public:
  FakeEmbeddingServer() { EXPECT_TRUE(server_.listen()); }

  std::vector<std::string> installedModels() override { return {"chat-7b", "Tiny-Embedding"}; }
  std::string editionOf(const std::string& model) override { return model + edition; }
  bool isWarm(const std::string&) override { return warm; }
  Result<Address> ensureRunning(const Context&, const std::string& model) override {
    warm = true;
    started.offer(model);
    return Address{fmt::format("http://127.0.0.1:{}", server_.port()), "key"};
  }
  void stop() override { warm = false; }

  std::atomic<bool> warm = false;
  std::string edition;
  Queue<std::string> started{1000}, inputs{1000};  // what it was asked, in order
  std::atomic<std::size_t> longestInput = 10'000;
  std::function<void()> beforeAnswer = [] {};

 private:
  struct Input {
    std::string input;

    void members(auto&& json) { json("input", input); }
  };

  void answer(http::Request& request, http::ResponseWriter& reply) {
    auto text = http::readJSON<Input>(request)->input;
    if (text.size() > longestInput) {
      return http::writeJSONText(reply, 500, R"({"error":{"message":"input is too large to process"}})");
    }
    inputs.offer(text);
    beforeAnswer();
    if (text.find("unspeakable") != text.npos) return http::writeError(reply, 500, "no");
    std::vector<double> vector;
    for (const auto& words : subjects) {
      vector.push_back(0.01);
      for (auto word : words) vector.back() += text.find(word) == text.npos ? 0 : 1;
    }
    http::writeJSONText(reply, 200, R"({"data":[{"index":0,"embedding":)" + json::encode(vector) + "}]}");
  }

  static constexpr std::string_view subjects[3][3] = {
      {"ferry", "harbour", "boat"}, {"soup", "bread", "lunch"}, {"invoice", "budget", "tax"}};
  http::Server server_{[this](http::Request& request, http::ResponseWriter& reply) { answer(request, reply); }};
};

}  // namespace pelora::wiki
