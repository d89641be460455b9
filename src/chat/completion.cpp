#include "chat/completion.h"

#include <map>

#include "bridge/cloud.h"
#include "http/event_stream.h"

namespace pelora::chat {

namespace {

constexpr std::size_t longestStream = 64 << 20, longestLine = 1 << 20, longestBody = 1 << 20;
constexpr ErrorKind serverEnded{"server ended"};       // before its answer was complete
constexpr std::string_view contextWasFull = "length";  // why an answer ended

// An answer, or one event of a streamed one.
struct Chunk {
  struct Fragment {
    std::int64_t index = 0;
    std::string id;
    ToolCall::Function function;

    void members(auto&& json) {
      json("index", index);
      json("id", id);
      json("function", function);
    }
  };
  struct Delta {
    std::string thought, content;
    std::vector<Fragment> toolCalls;

    void members(auto&& json) {
      json("reasoning_content", thought);
      json("content", content);
      json("tool_calls", toolCalls);
    }
  };
  struct Choice {
    Delta delta;
    ChatMessage message;       // of an answer that comes when it is whole
    std::string finishReason;  // of the last one

    void members(auto&& json) {
      json("delta", delta);
      json("message", message);
      json("finish_reason", finishReason);
    }
  };
  std::vector<Choice> choices;
  json::Raw error;  // instead of what was to follow

  void members(auto&& json) {
    json("choices", choices);
    json("error", error);
  }
};

// Weak models cause an error in the stream when they try to use a tool.
Failure brokenOff(std::string event) {
  return fail(serverEnded, "The model broke off its answer; ask again. Its server says: {}",
              reasonOf({.body = std::move(event)}));
}

Failure wasCutOff() {
  return fail(answerCutOff,
              "The model had no room left before its answer was complete; ask it to go on, or for less at once");
}

// Puts an answer together from its pieces.
class StreamedAnswer {
 public:
  StreamedAnswer(const Say& say, const Think& think) : say_(say), think_(think) {}

  Result<> take(const http::ServerEvent& event) {
    if (event.tooLong) return fail(errors::tooLarge, "a line of the answer is too long");
    if (event.data == "[DONE]") return http::enough();
    auto chunk = json::decode<Chunk>(event.data);
    if (!chunk) return {};
    if (!chunk->error.text.empty() && chunk->error.text != "null") return brokenOff(event.data);
    if (chunk->choices.empty()) return {};
    cutOff_ |= chunk->choices[0].finishReason == contextWasFull;
    auto& [thought, content, fragments] = chunk->choices[0].delta;
    thought_ += thought;
    tellThought(thought.empty() ? thought_.size() : endOfThought());
    text_ += content;
    if (!content.empty()) pieces_.push_back(std::move(content));
    for (auto& fragment : fragments) add(fragment);
    return {};
  }

  // Pieces that have come together are said together: a fast model has thousands a second.
  void sayPieces() {
    if (!pieces_.empty()) say_(pieces_);
    pieces_.clear();
  }

  Result<Completion> finish() {
    if (cutOff_) return wasCutOff();
    Completion completion{.text = std::move(text_)};
    for (auto& [index, call] : calls_) completion.toolCalls.push_back(std::move(call));
    return completion;
  }

 private:
  // Slow models need minutes for a long paragraph, so that one is told by its sentences. 0: nothing is complete.
  std::size_t endOfThought() const {
    constexpr std::size_t isLong = 200;
    return std::max(thought_.rfind("\n\n") + 1, thought_.size() < isLong ? 0 : thought_.rfind(". ") + 1);
  }

  void tellThought(std::size_t end) {
    auto told = text::trimmed(thought_.substr(0, end));
    thought_.erase(0, end);
    if (!told.empty()) think_(std::move(told));
  }

  void add(Chunk::Fragment& fragment) {
    auto& call = calls_[fragment.index];
    if (!fragment.id.empty()) call.id = std::move(fragment.id);
    if (!fragment.function.name.empty()) call.function.name = std::move(fragment.function.name);
    call.function.arguments += fragment.function.arguments;
  }

  const Say& say_;
  const Think& think_;
  std::string thought_;  // not told yet
  std::string text_;
  std::vector<std::string> pieces_;         // not said yet
  std::map<std::int64_t, ToolCall> calls_;  // by their places in the answer
  bool cutOff_ = false;
};

// Any answer is a success. That of status 200 goes to `piece` as it arrives, and `caughtUp` is called whenever no more
// has arrived yet; of any other the reply has the beginning, for an error's text.
Result<http::ClientResponse> postLLM(const Context& context, const models::Endpoint& server, std::string body,
                                     const std::function<Result<>(std::string_view bytes)>& piece,
                                     const std::function<void()>& caughtUp) {
  constexpr std::size_t mostOfRefusal = 2048;
  const http::ClientRequest request = {
      .method = "POST",
      .url = server.baseURL + "/v1/chat/completions",
      .headers = {{"Content-Type", "application/json"},
                  {"Accept", "text/event-stream"},
                  {"Authorization", "Bearer " + server.key}},
      .body = std::move(body),
      .caughtUp = caughtUp,
  };
  bool isRefused = false;
  std::string refusal;
  auto head = [&](const http::ClientResponse& answer) {
    isRefused = answer.status != 200;
    return Result<>();
  };
  auto take = [&](std::string_view bytes) -> Result<> {
    if (!isRefused) return piece(bytes);
    refusal += bytes;
    return refusal.size() < mostOfRefusal ? Result<>() : http::enough();
  };
  auto answer = http::fetch(context, request, head, take);
  if (!answer && answer.error().is(errors::closed)) {
    return fail(serverEnded, "The model stopped before its answer was complete; ask again");
  }
  if (answer) answer->body = text::trimmed(text::cutBytes(refusal, mostOfRefusal));
  return answer;
}

// By now the conversation has been shortened as far as it can be.
std::optional<Error> tooLongError(const http::ClientResponse& refusal) {
  if (refusal.status == 200 || refusal.body.find("exceed_context_size_error") == refusal.body.npos) return {};
  return Error("This message is too long for this model; send a shorter one", questionTooLong);
}

Result<http::ClientResponse> ask(const Context& context, const models::Endpoint& server,
                                 const CompletionRequest& request,
                                 const std::function<Result<>(std::string_view bytes)>& piece,
                                 const std::function<void()>& caughtUp) {
  auto answer = postLLM(context, server, json::encode(request), piece, caughtUp);
  if (!answer) return fail(answer.error().is(serverEnded) ? answer.error() : answer.error().in("llama-server"));
  if (answer->status == 200) return answer;
  if (auto tooLong = tooLongError(*answer)) return fail(*tooLong);
  return fail(refused, "llama-server {}", refusalText(*answer));
}

}  // namespace

Result<Completion> streamTurn(const Context& context, const models::Endpoint& server, const CompletionRequest& request,
                              const Say& say, const Think& think) {
  StreamedAnswer answer(say, think);
  auto takeEvents = http::eachEvent([&](const http::ServerEvent& event) { return answer.take(event); }, longestLine);
  std::size_t size = 0;
  auto take = [&](std::string_view bytes) -> Result<> {
    if ((size += bytes.size()) > longestStream) return fail(errors::tooLarge, "the answer has no end");
    return takeEvents(bytes);
  };
  auto asked = ask(context, server, request, take, [&] { answer.sayPieces(); });
  answer.sayPieces();
  if (!asked) return fail(asked.error());
  return answer.finish();
}

Result<std::string> completeAtOnce(const Context& context, const models::Endpoint& server, CompletionRequest request) {
  request.stream = false;
  std::string body;
  auto take = [&](std::string_view bytes) -> Result<> {
    body += bytes;
    if (body.size() <= longestBody) return {};
    return fail(errors::tooLarge, "local model completion exceeded the response limit");
  };
  auto answer = TRY(postLLM(context, server, json::encode(request), take, {}));
  if (auto tooLong = tooLongError(answer)) return fail(*tooLong);
  if (answer.status != 200) return fail("local model {}", refusalText(answer));
  auto whole = json::decode<Chunk>(body);
  if (!whole || whole->choices.empty()) return fail("malformed completion from local model");
  if (whole->choices[0].finishReason == contextWasFull) return wasCutOff();
  auto text = text::trimmed(whole->choices[0].message.content);
  if (text.empty()) return fail("local model returned an empty completion");
  return text;
}

}  // namespace pelora::chat
