#include "agents/chat/chat_turn.h"

#include <cerrno>
#include <cstring>

#include "agents/access/lent_service.h"
#include "agents/chat/chat_frames.h"
#include "agents/cli/cli_errors.h"
#include "agents/turns/agent_command_line.h"
#include "agents/turns/agent_listener.h"
#include "agents/turns/agent_program.h"
#include "agents/turns/run_tool_context.h"
#include "agents/turns/turn_folder.h"
#include "base/secrets.h"
#include "chat/answer_underway.h"
#include "chat/builder_context.h"

namespace pelora::agents {

namespace {

using text::quote;

constexpr ErrorKind badImage{"bad image"};

std::size_t sizeOf(const std::vector<ChatImage>& images) {
  std::size_t bytes = 0;
  for (const auto& image : images) bytes += image.data.size();
  return bytes;
}

}  // namespace

// What the program works with. It goes with this.
struct ChatTurn::Provisions {
  TemporaryFolder folder;
  std::vector<fs::path> images;
  LentService lent;
  TurnTools tools;
};

struct ChatTurn::Ending {
  std::string_view result = "success";  // or "error", "stalled", "cancelled", "timed_out"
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
  bool isClaude = request.access.cli == "claude";
  auto key = sessionKey();
  auto resumed = key ? ground_.sessions.find(*key, saidByUser(request.messages)) : std::nullopt;
  auto prompt = promptFor(ground_.wiki, context_, request, resumed.has_value());
  logPrompt(prompt.diagnostics, resumed.has_value());
  auto provisions = provide(resumed.has_value());
  if (!provisions) return couldNotStart(provisions.error());

  CLITurn turn{.agent = request.access.cli,
               .access = request.isCompletionMode() ? CLIAccess::none : CLIAccess::ask,
               .prompt = std::move(prompt.text),
               .model = request.access.model,
               .reasoningEffort = request.access.reasoningEffort,
               .openRouter = provisions->lent.service,
               .session = resumed.value_or(key && isClaude ? newUUID() : ""),
               .resume = resumed.has_value(),
               .images = provisions->images,
               .tools = provisions->tools.command};
  auto program = context_.child();
  AgentListener listener(turn.agent, program,
                         {.text = [&](std::string_view text) { generation_->recordText({std::string(text)}); },
                          .progress = [&](std::string_view what) { recordStatus(*generation_, what); },
                          .onlyAnswers = true});
  auto ending = runProgram(program, turn, listener);
  if (key && ending.result != "cancelled") {
    AgentSessions::Session session{turn.session.empty() ? listener.session() : turn.session,
                                   std::string(latestCLIChatUserMessage(request.messages))};
    ground_.sessions.settle(*key, std::move(session), ending.result == "success",
                            listener.hasSpoken() && !ending.isNoAnswer);
  }
  return ending;
}

// The pictures that the program hasn't seen, the way to its model, and the bridge as its tool server.
Result<ChatTurn::Provisions> ChatTurn::provide(bool resumed) {
  const auto& request = order_.request;
  Provisions provisions{.folder = TRY(makeTurnFolder())};
  auto images = std::move(order_.request.images);  // they may be large
  if (resumed) std::erase_if(images, [](const ChatImage& image) { return image.historical; });
  auto written = writeImages(provisions.folder.path(), images);
  if (!written) return fail(badImage, "could not prepare Codex image input: {}", written.error().text());
  provisions.images = std::move(*written);
  if (!images.empty()) {
    ground_.bridge.diagf("cli_chat_images_ready conversation={} count={}", quote(order_.conversationID), images.size());
  }
  const auto& cli = request.access.cli;
  auto mode = ground_.launcher.resolveCLILaunch(context_, cli);
  provisions.lent.service = order_.service;
  if (!mode.viaWSL) provisions.lent = TRY(lendService(ground_.bridge, ground_.gateway, cli, order_.service));
  if (request.isCompletionMode()) return provisions;
  auto told = newMCPProcessContext(order_.conversationID, toolNonce_, request.scope);
  provisions.tools =
      TRY_IN("could not prepare Pelora MCP context", toolServer(ground_.bridge, mode, provisions.folder.path(), told));
  return provisions;
}

ChatTurn::Ending ChatTurn::couldNotStart(const Error& error) const {
  bool isFull = error.text().find(std::strerror(ENOSPC)) != std::string::npos;
  auto hint = isFull               ? "Make room on the disk and try again."
              : error.is(badImage) ? "Check that each image is PNG, JPEG, WebP, or GIF and no larger than 5 MB."
                                   : "Restart the Pelora desktop app and try again.";
  generation_->record(chatErrorFrameDetailed(noResponse, "input", hint, error.text()));
  return {.result = "error", .code = "input", .error = error};
}

ChatTurn::Ending ChatTurn::runProgram(const Context& program, const CLITurn& turn, AgentListener& listener) const {
  auto waitsForUser = [this] { return !ground_.broker.pendingFor(order_.conversationID).empty(); };
  std::optional<TurnWatch> watch(std::in_place, context_, *generation_, turn.agent, waitsForUser, ground_.times.watch);
  auto heard = [&](void (AgentListener::*hear)(std::string_view line)) {
    return [&, hear](std::string_view line) {
      watch->heard();
      (listener.*hear)(line);
    };
  };
  auto ran = runAgentProgram(ground_.launcher, program,
                             {.agent = turn.agent,
                              .folder = order_.folder,
                              .invocation = cliInvocation(turn),
                              .variables = variables(),
                              .key = order_.service.apiKey,
                              .output = heard(&AgentListener::hear),
                              .errorOutput = heard(&AgentListener::hearError),
                              .caughtUp = [&] { listener.passOn(); }});
  bool stalled = watch->stalled();
  watch.reset();  // it has nothing more to tell
  auto error = ran ? std::nullopt : std::optional(ran.error());
  bool lostSession = error && turn.resume && listener.session().empty();
  return judge(error, stalled, lostSession, listener.ofTheProgram());
}

// Tells the user when there is no answer, and why. An agent that isn't signed in, or no longer knows the session, may
// have said so where its answer should be.
ChatTurn::Ending ChatTurn::judge(const std::optional<Error>& error, bool stalled, bool lostSession,
                                 const std::string& said) const {
  auto why = classifyCLIError(said, error);
  auto message = chatRunOutcome(context_, stalled, generation_->contentString());
  bool isNoAnswer = error && !context_.ended() && (lostSession || why.code == "cli_auth" || error->is(endlessAnswer));
  if (isNoAnswer) message = noResponse;
  if (!message.empty()) {
    if (error) ground_.bridge.logf("[code-agent] cli chat run ended with no usable output: {}", error->text());
    generation_->record(chatErrorFrameDetailed(message, why.code, why.hint, chatErrorDetail(said, error)));
  }
  Ending ending{.error = error, .isNoAnswer = isNoAnswer};
  if (context_.ended()) {
    ending.result = stalled ? "stalled" : context_.cause().is(errors::timedOut) ? "timed_out" : "cancelled";
  } else if (error || !message.empty()) {
    ending.result = "error";
  }
  if (!message.empty() || ending.result == "error") ending.code = why.code;
  return ending;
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

// None when the agent can't go on with the conversation later.
std::optional<AgentSessions::Key> ChatTurn::sessionKey() const {
  const auto& [request, account, conversationID, folder, service, subscription] = order_;
  if (request.isCompletionMode() || !isCloudConversationID(conversationID)) return {};
  if (!subscription.variables.empty()) return {};  // the session would lie with that sign-in, and go with it
  const auto& access = request.access;
  auto key = text::join({conversationID, request.scope.feature, access.cli, access.model, access.reasoningEffort},
                        std::string_view("\0", 1));
  return AgentSessions::Key(account, std::move(key));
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
