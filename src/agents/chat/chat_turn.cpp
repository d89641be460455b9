#include "agents/chat/chat_turn.h"

#include <cerrno>
#include <cstring>

#include "agents/access/agent_facts.h"
#include "agents/access/turn_folder.h"
#include "agents/chat/chat_frames.h"
#include "agents/cli/cli_errors.h"
#include "agents/turns/agent_driver.h"
#include "agents/turns/agent_program.h"
#include "base/crypto.h"
#include "base/secrets.h"
#include "chat/answer_underway.h"
#include "chat/builder_context.h"

namespace pelora::agents {

namespace {

using text::quote;

constexpr ErrorKind badImage{"bad image"};

// In bytes. A few larger ones would fill the agent's memory, so it begins anew when one has changed.
constexpr std::size_t largestNewContext = 50'000;

// A hash by which a session is known: of who answers, and of what the user has `said`.
std::string heardBy(const AgentChatRequest& request, const std::vector<std::string_view>& said) {
  const auto& access = request.access;
  std::vector<std::string> all{request.scope.feature, access.cli, access.model, access.reasoningEffort};
  all.insert(all.end(), said.begin(), said.end());
  return sha256(text::join(all, std::string_view("\0", 1)));
}

std::size_t sizeOf(const std::vector<ChatImage>& images) {
  std::size_t bytes = 0;
  for (const auto& image : images) bytes += image.data.size();
  return bytes;
}

}  // namespace

struct ChatTurn::Ending {
  std::string_view result;  // of chatRunResult()
  std::string_view code;
  std::optional<Error> error;
  bool isNoAnswer = false;  // what was said isn't one
};

void ChatTurn::run() {
  const auto& [request, account, conversationID, folder, service, subscription] = order_;
  const auto& scope = request.scope;
  auto start = Clock::now();
  auto about = fmt::format("conversation={} feature={} site_id={} design_system_id={} cli={}", quote(conversationID),
                           quote(scope.feature), scope.siteID, scope.designSystemID, quote(request.access.cli));
  ground_.bridge.diagf("cli_chat_start {} model={} images={} image_bytes={} tools_enabled={}", about,
                       quote(request.access.model), request.images.size(), sizeOf(request.images),
                       !request.isCompletionMode());

  auto stored = isCloudConversationID(conversationID) ? conversationID : "";
  chat::AnswerUnderway answer(ground_.answers, {account, stored, "cli:" + request.access.cli}, *generation_);
  if (chat::isBuilding(scope)) toolNonce_ = ground_.builder.newLocalToolNonce(conversationID);
  auto ending = askAgent();
  if (!toolNonce_.empty()) ground_.builder.releaseLocalToolNonce(conversationID, toolNonce_);
  answer.end(Context(), ending.error, ending.isNoAnswer);

  auto state = !context_.ended() ? "completed" : ending.result == "timed_out" ? "deadline_exceeded" : "cancelled";
  auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
  ground_.bridge.diagf("cli_chat_finish {} result={} code={} context={} stalled={} output_bytes={} elapsed_ms={}",
                       about, quote(ending.result), quote(ending.code), quote(state), ending.result == "stalled",
                       generation_->contentString().size(), elapsed);
}

ChatTurn::Ending ChatTurn::askAgent() {
  const auto& request = order_.request;
  const auto& access = request.access;
  auto known = takeUpSession();
  bool resumed = known != Known::nothing;
  auto prompt = promptFor(ground_.wiki, context_, request, known);
  logPrompt(prompt.diagnostics, resumed);
  auto pictures = writePictures(resumed);
  if (!pictures) return couldNotStart(pictures.error());

  if (!resumed && remembers() && factsOf(access.cli).takesSessionID) session_.id = newUUID();
  ProgramCall call{.turn = {.agent = access.cli,
                            .access = request.isCompletionMode() ? CLIAccess::none : CLIAccess::ask,
                            .prompt = std::move(prompt.text),
                            .model = access.model,
                            .reasoningEffort = access.reasoningEffort,
                            .service = order_.service,
                            .session = session_.id,
                            .resume = resumed,
                            .skills = session_.skills,
                            .images = std::move(*pictures)},
                   .folder = order_.folder,
                   .variables = variables()};
  if (!request.isCompletionMode()) {
    call.tools = newMCPProcessContext(order_.account, order_.conversationID, toolNonce_, request.scope);
  }
  return carryOut(call);
}

// Lets the agent go on with the session of the turn before, if that has heard all but the latest message.
Known ChatTurn::takeUpSession() {
  const auto& request = order_.request;
  auto said = saidBy("user", request.messages);
  auto context = contextIn(request.messages);
  session_ = {.heard = heardBy(request, said), .context = sha256(context)};
  said.pop_back();
  auto last = ground_.sessions.take({order_.account, order_.conversationID});
  if (!last || !remembers() || last->heard != heardBy(request, said)) return Known::nothing;
  bool knowsContext = last->context == session_.context;
  if (!knowsContext && context.size() > largestNewContext) return Known::nothing;
  session_.id = last->id;
  session_.skills = last->skills;
  return knowsContext ? Known::context : Known::conversation;
}

// Those that the program hasn't seen.
Result<std::vector<fs::path>> ChatTurn::writePictures(bool resumed) {
  auto images = std::move(order_.request.images);  // they may be large
  if (resumed) std::erase_if(images, [](const ChatImage& image) { return image.historical; });
  if (images.empty()) return {};
  pictures_.emplace(TRY(makeToolFolder(*ground_.bridge.config())));
  auto written = writeImages(pictures_->path(), images);
  if (!written) return fail(badImage, "could not prepare Codex image input: {}", written.error().text());
  ground_.bridge.diagf("cli_chat_images_ready conversation={} count={}", quote(order_.conversationID), images.size());
  return written;
}

ChatTurn::Ending ChatTurn::couldNotStart(const Error& error) const {
  bool isFull = error.text().find(std::strerror(ENOSPC)) != std::string::npos;
  auto hint = isFull               ? "Make room on the disk and try again."
              : error.is(badImage) ? "Check that each image is PNG, JPEG, WebP, or GIF and no larger than 5 MB."
                                   : "Restart the Pelora desktop app and try again.";
  generation_->record(chatErrorFrameDetailed(noResponse, "input", hint, error.text()));
  return {.result = "error", .code = "input", .error = error};
}

ChatTurn::Ending ChatTurn::carryOut(ProgramCall& call) {
  const auto& turn = call.turn;
  auto waitsForUser = [this] { return ground_.broker.isAsking(order_.conversationID); };
  std::optional<TurnWatch> watch(std::in_place, context_, *generation_, turn.agent, waitsForUser, ground_.times);
  AgentListener listener(context_, turn.agent,
                         {.text = [&](std::string_view text) { generation_->recordText({std::string(text)}); },
                          .progress = [&](std::string_view what) { recordStatus(*generation_, what); },
                          .anyLine = [&] { watch->progress(); },
                          .onlyAnswers = true});
  auto ran = callAgentProgram(ground_.launcher, ground_.gateway, call, listener);
  bool stalled = watch->stalled();
  watch.reset();  // no status messages from here on
  if (!ran && ran.error().is(notBegun)) return couldNotStart(ran.error());

  auto error = ran ? std::nullopt : std::optional(ran.error());
  bool lostSession = error && turn.resume && listener.session().empty();
  auto ending = judge(error, stalled, lostSession, listener);
  if (session_.id.empty()) session_.id = listener.session();
  session_.skills = turn.skills;
  bool goesOn = remembers() && ending.result == "success" && !session_.id.empty();
  if (goesOn) ground_.sessions.keep({order_.account, order_.conversationID}, session_);
  return ending;
}

// Shows the user why there is no answer, or only a part of one. A program that fails may have said so where
// the answer should be: "Credit balance is too low".
ChatTurn::Ending ChatTurn::judge(const std::optional<Error>& error, bool stalled, bool lostSession,
                                 const AgentListener& agent) const {
  auto said = agent.messages();
  auto why = classifyCLIError(said, error);
  auto message = chatRunOutcome(context_, stalled, generation_->contentString());
  bool hasFailed = error && !context_.ended() && !stalled;
  bool isNoAnswer = hasFailed && (lostSession || !agent.hasAnswered() || error->is(endlessAnswer));
  if (hasFailed) message = isNoAnswer ? noResponse : brokenOff;
  if (!message.empty()) {
    if (error) ground_.bridge.logf("[code-agent] cli chat run ended with no usable output: {}", error->text());
    generation_->record(chatErrorFrameDetailed(message, why.code, why.hint, chatErrorDetail(said, error)));
  }
  auto result = chatRunResult(context_, stalled, error || !message.empty());
  bool isExplained = !message.empty() || result == "error";
  return {.result = result, .code = isExplained ? why.code : "", .error = error, .isNoAnswer = isNoAnswer};
}

Variables ChatTurn::variables() const {
  const auto& [request, account, conversationID, folder, service, subscription] = order_;
  auto variables = subscription.variables;
  if (isCloudConversationID(conversationID)) variables["PELORA_CONVERSATION_ID"] = conversationID;
  for (auto& [name, value] : chat::localBuilderContextEnv(conversationID, request.scope, toolNonce_)) {
    variables.insert_or_assign(std::move(name), std::move(value));
  }
  return variables;
}

// Whether the agent can go on with the conversation later. With a sign-in that was lent for the turn, its session goes.
bool ChatTurn::remembers() const {
  const auto& request = order_.request;
  bool isLent = !order_.subscription.variables.empty();
  return !request.isCompletionMode() && isCloudConversationID(order_.conversationID) && !isLent;
}

void ChatTurn::logPrompt(const CLIChatPromptDiagnostics& prompt, bool resumed) const {
  const auto& [request, account, conversationID, folder, service, subscription] = order_;
  const auto& images = request.images;
  auto historical = std::count_if(images.begin(), images.end(), [](const auto& image) { return image.historical; });
  ground_.bridge.logf(
      "[code-agent] cli chat prompt: {} model={} reasoning={} resumed={} images={} current_images={} "
      "historical_images={} image_base64_bytes={}",
      formatCLIChatPromptDiagnostics(request.access.cli, text::onOneLine(conversationID), prompt, ground_.skills),
      quote(request.access.model), quote(request.access.reasoningEffort), resumed, images.size(),
      images.size() - historical, historical, sizeOf(images));
}

}  // namespace pelora::agents
