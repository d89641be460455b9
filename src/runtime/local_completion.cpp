/*
 * Answers requests with a model installed on this machine, run by a local server. complete settles
 * the model and its controls, starts the server and streams the reply through the say and think
 * callbacks. The messages are rebuilt by messagesWithin for each amount of room that
 * askWithinContext offers. The adapter describes itself anew at each call, so its list of models
 * and its health follow what is installed.
 */
#include "base/text.h"
#include "bridge/diagnostic_text.h"
#include "chat/completion.h"
#include "chat/model_context.h"
#include "models/inference_engine.h"
#include "runtime/built_in_adapters.h"
#include "runtime/completion_adapter.h"
#include "runtime/plain_completion.h"
#include "runtime/turn_request.h"

namespace pelora::runtime {

namespace {

using Say = CompletionAdapter::Say;

ProviderInstance describe(models::Models& models) {
  auto now = Time::now();
  ProviderInstance instance{.id = "local-desktop",
                            .provider = "local",
                            .adapterID = "local",
                            .transport = "local-http",
                            .label = "Local model",
                            .runnerID = runnerIDOf(models.bridge()),
                            .location = "desktop",
                            .capabilities = CompletionAdapter::capabilities,
                            .health = {.state = "ready", .checkedAt = now}};
  instance.capabilities.structuredOutput = true;
  auto contextSize = models.bridge().config()->localModelCtxSize;
  for (const auto& model : models.chatModels().value_or(std::vector<models::Installed>())) {
    instance.models.push_back(
        {.id = model.id, .label = model.id, .contextWindow = models::chooseContextSize(model.sizeBytes, contextSize)});
  }
  auto usable = localModelAvailable(models);
  if (usable) {
    instance.catalogue = {.known = true, .lastSuccessfulAt = now, .lastAttemptAt = now};
  } else {
    // The instance stays listed with its reason, but its catalogue isn't marked as known.
    instance.health.state = "unavailable";
    instance.health.message = sanitizeManagedDiagnostic(usable.error().text());
  }
  return instance;
}

chat::Messages messagesWithin(std::size_t room, const ExecutionRequest& request) {
  chat::Messages messages;
  const auto& instructions = request.instructions;
  if (!text::isBlank(instructions)) chat::add(messages, {.role = "system", .content = instructions});
  // Instructions can take at most half the room from the input. With room 1000, instructions of
  // 200 leave 800 for the input, and instructions of 900 still leave 500.
  auto roomForInput = room - std::min(room / 2, instructions.size());
  chat::add(messages, {.role = "user", .content = inputWithin(roomForInput, request)});
  chat::fitInto(room, messages);
  return messages;
}

Result<std::optional<UsageEvent>> complete(const Context& context, const ExecutionRequest& asked,
                                           models::Models& models, const Say& say, const Say& think) {
  auto request = TRY(resolveModelControls(asked, describe(models)));
  std::string model(text::trim(request.modelID));
  if (model.empty()) model = TRY(models.preferredInstalledModel()).id;
  auto server = TRY(startLocalModel(context, models, model));
  // Lives outside the callback below, so a response format that was dropped once stays dropped
  // when the question is asked again with other room.
  chat::CompletionRequest question{.model = std::move(model)};
  const auto& [format, schema] = request.response;
  if (format == "json") {
    // Without a schema any JSON will do. The schema {"type":"object"} gives
    // {"type":"json_object","schema":{"type":"object"}}; the doubled braces are fmt's escape for
    // single ones.
    question.responseFormat = {
        schema.text.empty() ? chat::anyJSON : fmt::format(R"({{"type":"json_object","schema":{}}})", schema.text)};
  }
  auto sayTogether = [&](const std::vector<std::string>& pieces) { say(text::join(pieces, "")); };
  TRY(chat::askWithinContext(server.contextSize, [&](std::size_t room) -> Result<> {
    question.messages = messagesWithin(room, request);
    auto ask = [&] { return chat::streamTurn(context, server, question, sayTogether, think); };
    auto said = ask();
    // Only a refusal with a format set is worth a second try; other errors, and a refusal without
    // one, go back to askWithinContext.
    bool isForFormat = !said && said.error().is(chat::refused) && !question.responseFormat.text.empty();
    if (isForFormat) {  // llama-server can't hold each model to a schema
      question.responseFormat = {};
      said = ask();
    }
    TRY(said);
    return {};
  }));
  return std::nullopt;
}

}  // namespace

std::shared_ptr<Adapter> newLocalLlamaAdapter(models::Models& models) {
  return std::make_shared<CompletionAdapter>(
      [&models] { return describe(models); },
      [&models](const Context& context, const ExecutionRequest& request, const Say& say, const Say& think) {
        return complete(context, request, models, say, think);
      });
}

}  // namespace pelora::runtime
