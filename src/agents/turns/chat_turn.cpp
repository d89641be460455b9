#include "agents/turns/chat_turn.h"

#include "agents/managed/cli_errors.h"
#include "agents/managed/output_tail.h"
#include "agents/managed/run_tool_context.h"
#include "agents/runs/agent_command_line.h"
#include "agents/runs/agent_output.h"
#include "agents/runs/agent_program.h"
#include "agents/runs/turn_folder.h"
#include "agents/turns/chat_frames.h"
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

// Hears what an agent's program says and passes on what is for the user: all that claude says, and from codex how far
// it is.
class ChatTurn::Listener {
 public:
  Listener(const std::string& agent, Generation& generation)
      : isClaude_(agent == "claude"), output_(agent), generation_(generation) {}

  void hear(std::string_view line) {
    auto said = output_.read(line);
    if (!said.progress.empty()) recordStatus(generation_, said.progress);
    if (!said.session.empty()) session_ = said.session;
    if (said.ofTheProgram) tail_.add(said.text);
    if (isClaude_ && !said.text.empty()) generation_.recordText({said.text});
  }

  void hearError(std::string_view line) {
    auto text = std::string(line) + "\n";
    tail_.add(text);
    if (isClaude_) generation_.recordText({text});
  }

  // What codex says in the end.
  void hearAnswer(const fs::path& file) {
    auto answer = files::read(file);
    if (!answer && answer.error().is(errors::notFound)) return;
    if (!answer) return tail_.add("could not read Codex final response: " + answer.error().text());
    if (!text::isBlank(*answer)) generation_.recordText({std::string(text::trim(*answer))});
  }

  const std::string& session() const { return session_; }
  std::string tail() const { return tail_.text(); }

 private:
  const bool isClaude_;
  AgentOutput output_;
  Generation& generation_;
  std::string session_;
  OutputTail tail_;
};

// What the program finds on the disk. It goes with this.
struct ChatTurn::Provisions {
  TemporaryFolder folder;
  std::vector<fs::path> images;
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
  auto resumed = key ? ground_.sessions.find(*key, request.messages) : std::nullopt;
  auto prompt = promptFor(ground_.wiki, context_, request, resumed.has_value());
  logPrompt(prompt.diagnostics, resumed.has_value());
  auto provisions = provide(resumed.has_value());
  if (!provisions) return couldNotStart(provisions.error());

  CLITurn turn{.agent = request.access.cli,
               .access = request.isCompletionMode() ? CLIAccess::none : CLIAccess::ask,
               .prompt = std::move(prompt.text),
               .promptAsInput = !isClaude,
               .model = request.access.model,
               .reasoningEffort = request.access.reasoningEffort,
               .openRouter = order_.service,
               .session = resumed.value_or(key && isClaude ? newUUID() : ""),
               .resume = resumed.has_value(),
               .images = provisions->images,
               .tools = provisions->tools.command};
  if (!isClaude) turn.lastMessage = provisions->folder.path() / "answer.md";
  Listener listener(turn.agent, *generation_);
  auto ending = runProgram(turn, listener);

  auto session = turn.session.empty() ? listener.session() : turn.session;
  if (key && ending.result == "success" && !session.empty()) {
    ground_.sessions.keep(*key, {session, std::string(latestCLIChatUserMessage(request.messages))});
  } else if (key && ending.result != "cancelled") {
    ground_.sessions.drop(*key, session);
  }
  return ending;
}

// The pictures that the program hasn't seen, and the bridge as its tool server.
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
  if (request.isCompletionMode()) return provisions;
  auto mode = ground_.launcher.resolveCLILaunch(context_, request.access.cli);
  auto told = newMCPProcessContext(order_.conversationID, toolNonce_, request.scope);
  provisions.tools =
      TRY_IN("could not prepare Pelora MCP context", toolServer(ground_.bridge, mode, provisions.folder.path(), told));
  return provisions;
}

ChatTurn::Ending ChatTurn::couldNotStart(const Error& error) const {
  auto hint = error.is(badImage) ? "Check that each image is PNG, JPEG, WebP, or GIF and no larger than 5 MB."
                                 : "Restart the Pelora desktop app and try again.";
  generation_->record(chatErrorFrameDetailed(noResponse, "input", hint, error.text()));
  return {.result = "error", .code = "input", .error = error};
}

ChatTurn::Ending ChatTurn::runProgram(const CLITurn& turn, Listener& listener) const {
  auto waitsForUser = [this] { return !ground_.broker.pendingFor(order_.conversationID).empty(); };
  std::optional<TurnWatch> watch(std::in_place, context_, *generation_, turn.agent, waitsForUser, ground_.times.watch);
  auto heard = [&](void (Listener::*hear)(std::string_view line)) {
    return [&, hear](std::string_view line) {
      watch->heard();
      (listener.*hear)(line);
    };
  };
  auto ran = runAgentProgram(ground_.launcher, context_,
                             {.agent = turn.agent,
                              .folder = order_.folder,
                              .invocation = cliInvocation(turn),
                              .variables = variables(),
                              .output = heard(&Listener::hear),
                              .errorOutput = heard(&Listener::hearError)});
  bool stalled = watch->stalled();
  watch.reset();  // it has nothing more to tell
  if (!turn.lastMessage.empty()) listener.hearAnswer(turn.lastMessage);
  auto error = ran ? std::nullopt : std::optional(ran.error());
  bool lostSession = error && turn.resume && listener.session().empty();
  return judge(error, stalled, lostSession, listener.tail());
}

// Tells the user when there is no answer, and why. An agent that isn't signed in, or no longer knows the session, may
// have said so where its answer should be.
ChatTurn::Ending ChatTurn::judge(const std::optional<Error>& error, bool stalled, bool lostSession,
                                 const std::string& said) const {
  auto why = classifyCLIError(said, error);
  auto message = chatRunOutcome(context_, stalled, generation_->contentString());
  bool isNoAnswer = error && !context_.ended() && (lostSession || why.code == "cli_auth");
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
