#include "agents/adapters/opencode_turn.h"

#include "base/files.h"
#include "base/tasks.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr Duration answerTime = 10s;  // for everything but a prompt
constexpr Duration farewellTime = 3s;
constexpr Duration longestSilence = 30s;  // the server gives a sign every 10 s

// Empty for a decision that there isn't.
std::string_view responseTo(std::string_view decision) {
  constexpr std::string_view yes[] = {"allow", "approve", "approved"}, no[] = {"deny", "reject", "rejected"};
  auto word = text::lower(text::trim(decision));
  return text::isOneOf(word, yes) ? "once" : text::isOneOf(word, no) ? "reject" : "";
}

// What a repository tells every agent. The server leaves its files alone, since the settings among them could run
// commands and send the user's keys elsewhere.
std::string instructionsFor(fs::path folder) {
  constexpr std::size_t longest = 256 << 10;
  for (; folder.has_relative_path(); folder = folder.parent_path()) {
    for (const auto* name : {"AGENTS.md", "CLAUDE.md"}) {
      if (auto text = files::read(folder / name, longest)) return fmt::format("Instructions from {}:\n{}", name, *text);
    }
    std::error_code error;
    if (fs::exists(folder / ".git", error)) break;
  }
  return {};
}

// The server has answered.
bool isRefusal(const Error& error) { return error.is(opencodeRefused) || error.is(errors::notFound); }

}  // namespace

OpencodeTurn::OpencodeTurn(const Context& context, runtime::ExecutionRequest request, OpencodeClient client,
                           std::string sessionID, std::shared_ptr<OpencodeAllowances> allowed, std::string folder)
    : request_(std::move(request)),
      client_(std::move(client)),
      sessionID_(std::move(sessionID)),
      allowed_(std::move(allowed)),
      context_(context.child()),
      stream_(context_, request_, [this](auto sequence) { return fmt::format("{}:{}", request_.segmentID, sequence); }),
      events_(stream_, request_, std::move(folder), sessionID_, [this](const OpencodeAsked& asked) {
        return allowed_->cover(asked) &&
               client_.replyPermission(context_.within(answerTime), asked.sessionID, asked.requestID, "once");
      }) {}

void OpencodeTurn::run(const LoadFile& loadFile) {
  events_.begin();
  auto files = loadFiles(loadFile);
  if (!files) return context_.ended() ? stream_.emitOutcome("cancelled") : events_.fail(files.error());
  bool instructed = !text::isBlank(request_.instructions);
  auto prompt = promptWith(instructed ? request_.instructions + "\n\n" + request_.input : request_.input);
  prompt.files = std::move(*files);
  auto reply = ask(prompt);
  if (reply) return events_.finish(*reply);
  // The server goes on when nobody waits any more.
  (void)client_.abort(Context().within(farewellTime), sessionID_);
  if (context_.ended()) return stream_.emitOutcome("cancelled");
  events_.fail(opencodeError(reply.error()));
}

void OpencodeTurn::close() {
  context_.cancel();
  stream_.close();
  closed_.cancel();
}

OpencodePrompt OpencodeTurn::promptWith(std::string text) const {
  OpencodePrompt prompt{.text = std::move(text),
                        .variant = request_.reasoningEffort,
                        .system = instructionsFor(text::trim(request_.workingDirectory))};
  auto model = text::trim(request_.modelID);
  if (auto slash = model.find('/'); slash != model.npos) {
    prompt.providerID = model.substr(0, slash);
    prompt.modelID = model.substr(slash + 1);
  }
  return prompt;
}

Result<std::vector<OpencodeFile>> OpencodeTurn::loadFiles(const LoadFile& loadFile) const {
  std::vector<OpencodeFile> files;
  for (const auto& attachment : request_.attachments) {
    if (!loadFile) return fail("OpenCode attachments are unavailable");
    auto file = TRY(loadFile(context_, attachment));
    if (!file.url.starts_with("data:" + file.mime + ";base64,")) {
      return fail("OpenCode attachment encoding is invalid");
    }
    files.push_back(std::move(file));
  }
  return files;
}

Result<std::string> OpencodeTurn::ask(const OpencodePrompt& prompt) {
  constexpr Duration openingTime = 1s, settlingTime = 100ms, quietTime = 10ms;
  Context opened;
  Waiter heard(context_);
  Tasks listening(asking_);
  TRY(listening.start("opencode events", [&](const Context& context) {
    listen(
        context, [&] { opened.cancel(); }, [&] { heard.wake(); });
  }));
  // What the agent asks before anybody listens is never heard. A server without events can still answer.
  (void)opened.awaitEnd(context_.within(openingTime));
  auto reply = TRY(client_.prompt(asking_, sessionID_, prompt));
  answered_ = true;
  // The last events may come after the answer.
  auto settling = context_.within(settlingTime);
  while (heard.waitAtMost(quietTime) && !settling.ended()) {
  }
  return reply;
}

void OpencodeTurn::listen(const Context& context, const std::function<void()>& opened,
                          const std::function<void()>& heard) {
  bool again = false;
  do {
    bool open = false;
    OpencodeListener listener;
    listener.opened = [&] {
      open = true;
      opened();
      if (std::exchange(again, true)) catchUp(context);
    };
    listener.heard = [&](const OpencodeEvent& event) {
      events_.translate(event);
      heard();
    };
    listener.longestSilence = longestSilence;
    auto ended = client_.events(context, listener);
    if (open) continue;
    bool refused = !ended && isRefusal(ended.error());
    if (!refused) asking_.cancel(Error("OpenCode doesn't answer any more", errors::timedOut));
    return;
  } while (context.sleep(250ms));
}

// What was asked while nobody listened.
void OpencodeTurn::catchUp(const Context& context) {
  for (auto [path, type] : {std::pair("/permission", "permission.asked"), std::pair("/question", "question.asked")}) {
    auto page = client_.get(context.within(answerTime), path);
    if (!page) continue;
    for (auto& asked : json::decode<std::vector<json::Raw>>(*page).value_or(std::vector<json::Raw>())) {
      events_.translate({type, std::move(asked)});
    }
  }
}

Result<> OpencodeTurn::interrupt(const Context& context) {
  auto aborted = client_.abort(context.within(answerTime), sessionID_);
  if (!aborted && isRefusal(aborted.error())) return aborted;
  context_.cancel();
  return {};
}

Result<> OpencodeTurn::steer(const Context& context, const std::string& input) {
  if (answered_) return fail(opencodeNotActive);
  if (text::isBlank(input)) return fail("OpenCode steer message is required");
  auto sent = client_.promptAsync(context.within(answerTime), sessionID_, promptWith(input));
  if (!sent) return fail(opencodeError(sent.error()));
  return {};
}

Result<> OpencodeTurn::resolveApproval(const Context& context, const runtime::ApprovalResolution& resolution) {
  auto response = responseTo(resolution.decision);
  if (response.empty()) return fail("OpenCode approval decision is unsupported");
  auto asked = events_.requests().take(resolution.requestID, Interaction::approval);
  if (!asked) return fail(opencodeNotPending);
  // Without a reason the agent would end its turn at once, in the middle of its work.
  auto reason = response == "reject" ? "The user doesn't want this. Go on without it." : "";
  auto sent = client_.replyPermission(context.within(answerTime), asked->sessionID, asked->requestID, response, reason);
  if (!sent) {
    events_.requests().add(resolution.requestID, Interaction::approval, std::move(*asked));
    return fail(opencodeError(sent.error()));
  }
  if (response == "once" && (resolution.scope == "session" || resolution.scope == "always")) allowed_->add(*asked);
  stream_.emit("approval.resolved", {.approval = runtime::ApprovalEvent{.requestID = resolution.requestID,
                                                                        .action = asked->action,
                                                                        .decision = resolution.decision,
                                                                        .scope = resolution.scope}});
  return {};
}

Result<> OpencodeTurn::resolveQuestion(const Context& context, const runtime::QuestionResolution& resolution) {
  if (text::isBlank(resolution.answer)) return fail("OpenCode question answer is required");
  auto asked = events_.requests().take(resolution.requestID, Interaction::question);
  if (!asked) return fail(opencodeNotPending);
  auto question = asked->questions[asked->answers.size()];
  question.answer = resolution.answer;
  for (const auto& option : question.options) {
    if (option.id == question.answer) question.answer = option.label;
  }
  asked->answers.push_back(question.answer);
  bool last = asked->answers.size() == asked->questions.size();
  auto sent = last ? client_.replyQuestion(context.within(answerTime), asked->requestID, asked->answers) : Result<>();
  if (!sent) {
    asked->answers.pop_back();
    events_.requests().add(resolution.requestID, Interaction::question, std::move(*asked));
    return fail(opencodeError(sent.error()));
  }
  question.answer = sanitizeText(question.answer, {.characters = 8000});
  stream_.emit("question.resolved", {.question = std::move(question)});
  if (!last) events_.ask(std::move(*asked));
  return {};
}

Error opencodeError(const Error& error) {
  bool plain = isRefusal(error) || error.is(errors::cancelled) || error.is(errors::timedOut);
  return plain ? error : Error("OpenCode request failed", error.kind());
}

}  // namespace pelora::agents
