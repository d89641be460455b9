/*
 * Posts a chat completion request to a model's server and sorts the answer by its status. The head
 * callback sets a flag before the body arrives; by that flag the body callback either passes the
 * bytes on or gathers them as the text of a refusal, which ends up in the reply's body.
 */
#include "models/completion_client.h"

#include "base/text.h"

namespace pelora::models {

namespace {

constexpr std::size_t mostOfRefusal = 2048;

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
  std::string refusal;
  auto head = [&](const http::ClientResponse& answer) {
    refused = answer.status != 200;
    return Result<>();
  };
  auto take = [&](std::string_view bytes) -> Result<> {
    if (!refused) return piece(bytes);
    refusal += bytes;
    // The last piece may overshoot 2048 bytes, hence the cut further down.
    return refusal.size() < mostOfRefusal ? Result<>() : http::enough();
  };
  auto answer = http::fetch(context, request, head, take);
  // This gets a kind of its own, so that callers can tell it from other failures, which pass
  // unchanged.
  if (!answer && answer.error().is(errors::closed)) {
    return fail(serverEnded, "The model stopped before its answer was complete; ask again");
  }
  if (!answer) return answer;
  answer->body = text::trimmed(text::cutBytes(refusal, mostOfRefusal));
  return answer;
}

}  // namespace pelora::models
