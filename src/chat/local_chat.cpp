#include "chat/local_chat.h"

#include "base/json_object.h"
#include "base/text.h"
#include "bridge/cloud.h"
#include "chat/answer_underway.h"
#include "chat/chat_streams.h"
#include "chat/system_prompt.h"
#include "http/replies.h"
#include "wiki/wiki.h"

namespace pelora::chat {

namespace {

constexpr std::size_t longestRequest = 4 << 20;

struct ChatRequest {
  std::string model, conversationID;
  bool stream = false, disableGrounding = false;
  json::Raw messages;

  void members(auto&& json) {
    json("model", model);
    json("stream", stream);
    json("conversation_id", conversationID);
    json("disable_grounding", disableGrounding);
    json("messages", messages);
  }
};

// Why an answer failed or broke off, for the client. None when it was stopped.
std::optional<std::string> failureText(const Error& error, const Context& answering) {
  if (!answering.ended()) return error.text();
  if (!answering.cause().is(errors::timedOut)) return {};
  return "The model took too long, and was stopped before its answer was complete";
}

}  // namespace

Room LocalChat::room() {
  Room room;
  room.answer("POST", "/v1/chat/completions", http::with(&LocalChat::handleChatCompletions, *this));
  room.answer("GET", "/chat/active", http::with(handleChatActive, bridge_));
  room.answer("GET", "/chat/attach", http::with(handleChatAttach, bridge_));
  room.answer("POST", "/chat/stop", http::with(handleChatStop, bridge_));
  return room;
}

void LocalChat::handleChatCompletions(http::Request& request, http::ResponseWriter& reply) {
  auto body = request.body(longestRequest);
  if (!body) return http::writeError(reply, 400, "read body: " + body.error().text());
  auto chat = json::decode<ChatRequest>(*body);
  if (!chat) return http::writeError(reply, 400, "parse request: " + chat.error().text());
  if (chat->model.empty()) return http::writeError(reply, 400, "model field required");
  auto config = bridge_.config();
  if (config->localModelsDisabled) return http::writeError(reply, 403, "local models are disabled on this device");
  auto model = models::findInstalledModel(*config, chat->model);
  if (!model) return http::writeError(reply, 404, model.error().text());
  if (bridge_.shutdownRequested().isSet()) return http::writeError(reply, 503, "local model manager unavailable");
  auto messages = json::decode<Messages>(chat->messages.text.empty() ? "[]" : chat->messages.text);
  if (!messages) return http::writeError(reply, 400, "parse messages: " + messages.error().text());

  Question question{.model = std::move(chat->model),
                    .installed = std::move(*model),
                    .messages = std::move(*messages),
                    .disableGrounding = chat->disableGrounding,
                    .account = accountOf(*config)};
  if (!chat->stream) return answerAtOnce(request.context.within(longestAnswer_), std::move(question), reply);
  question.conversationID = text::trim(chat->conversationID);
  if (question.conversationID.empty()) {
    question.conversationID = text::trim(request.headers.get("X-Pelora-Conversation-Id"));
  }
  stream(request.context, std::move(question), reply);
}

void LocalChat::answerAtOnce(const Context& context, Question question, http::ResponseWriter& reply) {
  if (auto loaded = load(context, question); !loaded) return http::writeError(reply, 500, loaded.error().text());
  Generation generation(question.model, {});
  auto answered = answer(context, question, generation);
  auto failure = answered ? answered->failure : std::optional(answered.error());
  if (failure) return http::writeError(reply, 502, failureText(*failure, context).value_or("stopped"));
  const ChatMessage message{.role = "assistant", .content = answered->text};
  http::writeJSON(
      reply, 200,
      json::object("choices", std::vector{json::object("index", 0, "message", message, "finish_reason", "stop")}));
}

void LocalChat::stream(const Context& client, Question question, http::ResponseWriter& reply) {
  auto before = bridge_.generations().get(question.account, question.conversationID);
  if (before && !before->isDone()) {  // a model that can't load doesn't end that answer
    if (auto loaded = load(client, question); !loaded) return http::writeError(reply, 500, loaded.error().text());
  }
  bool lasting = !question.conversationID.empty();
  auto context = (lasting ? bridge_.context() : client).within(longestAnswer_);
  auto cancel = [context] { context.cancel(); };
  auto generation = lasting
                        ? bridge_.generations().add(question.account, question.conversationID, question.model, cancel)
                        : std::make_shared<Generation>(question.model, cancel);
  if (lasting) reply.headers().set("X-Pelora-Bridge-Owns-Persistence", "1");
  // This may take a minute, in which a client of a conversation may leave, join again, and stop it.
  if (auto loaded = load(context, question); !loaded) {
    const auto& error = loaded.error();
    if (failureText(error, context)) generation->record("error", json::encode(json::object("error", error.text())));
    generation->record({}, "[DONE]");
    generation->finish(error);
    return context.ended() ? attach(client, generation, reply) : http::writeError(reply, 500, error.text());
  }
  auto work = [this, context, question = std::move(question), generation] {
    answerInBackground(context, question, *generation);
  };
  runAndRelay(bridge_, client, *generation, std::move(work), reply);
  if (!lasting) cancel();
}

Result<> LocalChat::load(const Context& context, Question& question) {
  question.server = TRY_IN("spawn llama-server", models_.chatServer(context, question.installed));
  return {};
}

void LocalChat::answerInBackground(const Context& context, const Question& question, Generation& generation) {
  AnswerUnderway underway(answers_, {question.account, question.conversationID, question.model}, generation);
  auto answered = answer(context, question, generation);
  auto reason = answered ? std::nullopt : failureText(answered.error(), context);
  if (reason) generation.record("error", json::encode(json::object("error", *reason)));
  underway.end(bridge_.context(), answered ? std::nullopt : std::optional(answered.error()));
}

Result<LastAnswer> LocalChat::answer(const Context& context, const Question& question, Generation& generation) try {
  return withOrWithoutTools(question.model, [&](bool useTools) -> Result<LastAnswer> {
    auto [turn, sources] = TRY(ask(context, question, useTools));
    if (!sources.empty()) generation.record("grounding_sources", json::encode(json::object("sources", sources)));
    return runToolLoop(context, std::move(turn), generation);
  });
} catch (...) {
  reportException("local chat");
  return fail("internal error");
}

Result<LastAnswer> LocalChat::withOrWithoutTools(const std::string& model,
                                                 const std::function<Result<LastAnswer>(bool useTools)>& attempt) {
  bool useTools = [&] {
    std::lock_guard lock(mutex_);
    return !withoutTools_.contains(model);
  }();
  auto answered = attempt(useTools);
  if (answered || !useTools) return answered;
  if (answered.error().is(questionTooLong)) return attempt(false);  // the tools take room, too
  if (!answered.error().is(refused)) return answered;
  bridge_.logf("[local-llm] {} lacks tool support; degrading to grounding-only", model);
  answered = attempt(false);
  if (!answered) return answered;  // something else is wrong, and may pass
  std::lock_guard lock(mutex_);
  withoutTools_.insert(model);
  return answered;
}

Result<LocalChat::Asked> LocalChat::ask(const Context& context, const Question& question, bool useTools) {
  const SignedInAs asker(sessionOf(*bridge_.config()));
  auto [messages, sources] = assembleMessages(wiki_, skills_, context, question.messages,
                                              {.useTools = useTools,
                                               .disableGrounding = question.disableGrounding,
                                               .contextSize = question.server.contextSize});
  TRY(checkAccount(question));
  ChatTurn turn{.server = question.server,
                .request = {.model = question.model, .messages = std::move(messages)},
                .turnLimit = bridge_.config()->maxToolTurnsOrDefault()};
  if (useTools) turn.request.tools = openAIToolSchemas(toolbox_, context);
  turn.useTool = [this, &question](const Context& context, std::string_view name,
                                   const json::Raw& arguments) -> Result<json::Raw> {
    const SignedInAs asker(sessionOf(*bridge_.config()));
    TRY(checkAccount(question));
    auto result = toolbox_.invokeTool(context, name, arguments);
    TRY(checkAccount(question));
    return result;
  };
  return Asked{std::move(turn), std::move(sources)};
}

// The wiki and the tools are those of the signed-in user, and nobody else may learn from them.
Result<> LocalChat::checkAccount(const Question& question) const {
  if (accountOf(*bridge_.config()) == question.account) return {};
  return fail("somebody else has signed in");
}

}  // namespace pelora::chat
