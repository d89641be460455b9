#include "models/completion_client.h"

#include "base/text.h"

namespace pelora::models {

namespace {

constexpr std::size_t mostOfRefusal = 2048, mostCollected = 64 << 20;

}  // namespace

Result<http::ClientResponse> postLLM(const Context& context, const Endpoint& server, std::string body,
                                     const std::function<Result<>(std::string_view bytes)>& piece,
                                     const std::function<void()>& caughtUp) {
  const http::ClientRequest request = {
      .method = "POST",
      .url = server.baseURL + "/v1/chat/completions",
      .headers = {{"Content-Type", "application/json"},
                  {"Accept", "text/event-stream"},
                  {"Authorization", "Bearer " + server.key}},
      .body = std::move(body),
      .caughtUp = caughtUp,
  };
  bool refused = false;
  std::string collected;
  auto head = [&](const http::ClientResponse& answer) {
    refused = answer.status != 200;
    return Result<>();
  };
  auto take = [&](std::string_view bytes) -> Result<> {
    if (piece && !refused) return piece(bytes);
    collected += bytes;
    if (refused && collected.size() >= mostOfRefusal) return http::enough();
    if (collected.size() > mostCollected) return fail(errors::tooLarge, "answer too long");
    return {};
  };
  auto answer = http::fetch(context, request, head, take);
  if (!answer && answer.error().is(errors::closed)) {
    return fail(serverEnded, "The model stopped before its answer was complete; ask again");
  }
  if (!answer) return answer;
  answer->body = refused ? text::trimmed(text::cutBytes(collected, mostOfRefusal)) : std::move(collected);
  return answer;
}

}  // namespace pelora::models
