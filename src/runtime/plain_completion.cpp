#include "runtime/plain_completion.h"

#include "base/json_object.h"
#include "base/text.h"
#include "chat/completion.h"

namespace pelora::runtime {

namespace {

struct CloudAnswer {
  std::string content;
  void members(auto&& json) { json("Content", content); }
};

}  // namespace

bool cloudAuthReady(const Config& config) { return !text::isBlank(config.accessToken); }

Result<std::string> cloudComplete(const Context& context, const CloudSession& session, std::string_view system,
                                  std::string_view user) {
  if (text::isBlank(session.token)) {
    return fail("not signed in - the cloud planning model needs an authenticated session");
  }
  auto asked = json::encode(json::object("System", system, "User", user, "Feature", "general"));
  auto question = session.post("/chat/complete", std::move(asked), 120s);
  auto answer = session.fetch(context, question);
  if (!answer && answer.error().is(errors::signInExpired)) {
    return fail(errors::signInExpired, "session expired - sign in again in the web app");
  }
  if (!answer) return fail(answer.error());
  if (answer->status != 200) return fail("cloud completion {}", refusalText(*answer));
  auto completion = json::decode<CloudAnswer>(answer->body);
  if (!completion) return fail("malformed cloud completion response");
  return std::move(completion->content);
}

Result<std::string> localCompleteModel(const Context& context, models::Models& models, const std::string& model,
                                       std::string_view system, std::string_view user, bool onlyJSON) {
  auto server = TRY(startLocalModel(context, models, model));
  return completeLocalOpenAIChat(context, server, model, system, user, onlyJSON);
}

Result<std::string> completeLocalOpenAIChat(const Context& context, const models::Endpoint& server,
                                            const std::string& model, std::string_view system, std::string_view user,
                                            bool onlyJSON) {
  chat::CompletionRequest question{.model = model};
  chat::add(question.messages, {.role = "system", .content = std::string(system)});
  chat::add(question.messages, {.role = "user", .content = std::string(user)});
  if (onlyJSON) question.responseFormat = {chat::anyJSON};
  return chat::completeAtOnce(context, server, std::move(question));
}

std::string_view withoutFence(std::string_view answer) {
  constexpr std::string_view fence = "```";
  answer = text::trim(answer);
  if (!answer.starts_with(fence)) return answer;
  if (auto end = answer.find('\n'); end != answer.npos) answer.remove_prefix(end + 1);
  answer = text::trim(answer);
  if (answer.ends_with(fence)) answer.remove_suffix(fence.size());
  return text::trim(answer);
}

std::string_view jsonIn(std::string_view answer) {
  std::string_view found;
  for (std::size_t at = 0; (at = answer.find_first_of("{[", at)) != answer.npos; ++at) {
    auto inside = text::trim(answer.substr(at + 1, 100));
    bool isMeant = inside.starts_with('"') || (answer[at] == '[' && inside.starts_with('{'));  // unlike "[1]"
    if (!isMeant) continue;
    auto value = json::Reader(answer.substr(at)).skip();
    bool isPlain = !value.empty() && (found.empty() || found == value);
    if (!isPlain) return withoutFence(answer);
    found = value;
    at += value.size() - 1;
  }
  return found.empty() ? withoutFence(answer) : found;
}

Result<models::Endpoint> startLocalModel(const Context& context, models::Models& models, const std::string& model) {
  auto& bridge = models.bridge();
  auto installed = TRY(models::findInstalledModel(*bridge.config(), model));
  TRY(localModelsEnabled(*bridge.config()));
  return TRY_IN("start local model", models.chatServer(context, installed));
}

Result<> localModelsEnabled(const Config& config) {
  if (config.localModelsDisabled) return fail("local models are disabled on this device");
  return {};
}

Result<> localModelAvailable(models::Models& models) {
  auto& bridge = models.bridge();
  TRY(localModelsEnabled(*bridge.config()));
  auto model = models.preferredInstalledModel();
  if (!model && !model.error().is(errors::notFound)) {
    bridge.logf("[code-agent] list installed models failed, treating as no local model: {}", model.error().text());
  }
  if (!model) return fail(model.error());
  auto server = models::llamaServer();
  bool isThere = server.path(models::resolvedEngine(*bridge.config())).has_value();
  if (!isThere) return fail(models::binaryNotFound, "{}", server.remedy);
  return {};
}

std::string normalizePlanner(std::string_view requested) {
  constexpr std::string_view planners[] = {"cloud", "codex", "claude", "opencode"};
  auto planner = text::lower(text::trim(requested));
  return text::isOneOf(planner, planners) ? planner : "local";
}

std::string effectivePlanner(models::Models& models, std::string_view requested) {
  auto planner = normalizePlanner(requested);
  bool onlyCloud = planner == "local" && !localModelAvailable(models) && cloudAuthReady(*models.bridge().config());
  return onlyCloud ? "cloud" : planner;
}

}  // namespace pelora::runtime
