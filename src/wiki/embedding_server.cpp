#include "wiki/embedding_server.h"

#include "base/json.h"
#include "base/json_object.h"
#include "base/text.h"
#include "http/client.h"

namespace pelora::wiki {

namespace {

struct EmbeddingReply {
  struct Item {
    std::vector<float> embedding;

    void members(auto&& json) { json("embedding", embedding); }
  };
  std::vector<Item> data;

  void members(auto&& json) { json("data", data); }
};

// A server tells only in words that a text has more tokens than fit its batch or its context.
bool saysTooLarge(std::string_view reply) {
  return reply.find("too large") != reply.npos || reply.find("context size") != reply.npos;
}

}  // namespace

Result<std::vector<float>> embed(const Context& context, const EmbeddingServer::Address& server,
                                 const std::string& model, std::string_view text) {
  while (true) {
    auto reply = TRY(http::fetch(
        context, {.method = "POST",
                  .url = server.url + "/v1/embeddings",
                  .headers = {{"Content-Type", "application/json"}, {"Authorization", "Bearer " + server.key}},
                  .body = json::encode(json::object("model", model, "input", text)),
                  .time = 60s}));
    if (reply.status >= 400 && saysTooLarge(reply.body) && text.size() > 1) {
      text = text::cutBytes(text, text.size() / 2);
      continue;
    }
    if (reply.status >= 400) return fail(noVector, "HTTP {}: {}", reply.status, text::cutBytes(reply.body, 500));
    auto decoded = json::decode<EmbeddingReply>(reply.body);
    if (!decoded) return fail(noVector, "{}", decoded.error().text());
    if (decoded->data.empty() || decoded->data[0].embedding.empty()) return fail(noVector, "answer without a vector");
    return std::move(decoded->data[0].embedding);
  }
}

}  // namespace pelora::wiki
