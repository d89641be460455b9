#include "agents/adapters/opencode/opencode_turn.h"

#include "agents/adapters/opencode/opencode_exchange.h"
#include "base/secrets.h"
#include "base/tasks.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr Duration answerTime = 10s;  // for everything but a prompt
constexpr Duration farewellTime = 3s;

Failure notActive() { return fail("OpenCode session is not active"); }

}  // namespace

OpencodeTurn::OpencodeTurn(const Context& context, const runtime::ExecutionRequest& asked, OpencodeClient client,
                           std::string session, std::shared_ptr<Approvals> approvals, Duration longestSilence)
    : ProviderTurn(context, asked, std::move(session), AgentEventStream::numberedIn(asked.segmentID),
                   std::move(approvals)),
      client_(std::move(client)),
      watch_({.idle = longestSilence, .whole = 24h}),  // whoever started the turn ends it earlier
      translation_(events, request, sessionID, watch_,
                   [this](auto& asked, auto& approval) { return settle(asked, approval); }) {}

bool OpencodeTurn::settle(const OpencodeAsked& asked, runtime::ApprovalEvent& approval) const {
  auto settled = approvals_->settle(request, approval);
  if (settled.verdict == "ask" && isAllowed(asked)) settled = {.verdict = "allow"};
  if (settled.verdict == "ask") return false;
  auto [response, reason] = settled.allowed() ? std::pair("once", "") : std::pair("reject", settled.reason.c_str());
  return client_.replyPermission(life.within(answerTime), asked.sessionID, asked.requestID, response, reason)
      .has_value();
}

// OpenCode asks for the folders that a command uses, and then for the command itself. Both show all of it.
bool OpencodeTurn::isAllowed(const OpencodeAsked& asked) const {
  std::lock_guard lock(mutex_);
  return allowedCommands_.contains(asked.command);
}

void OpencodeTurn::run(const LoadFile& loadFile) {
  translation_.begin();
  auto files = loadFiles(loadFile);
  if (!files) return life.ended() ? events.emitOutcome("cancelled") : translation_.fail(files.error());
  bool instructed = !text::isBlank(request.instructions);
  auto prompt = promptWith(instructed ? request.instructions + "\n\n" + request.input : request.input);
  prompt.files = std::move(*files);
  auto working = life.child();
  auto hear = [&](const OpencodeEvent& event) {
    translation_.translate(event);
    if (translation_.hopeless()) working.cancel(*translation_.hopeless());
    if (events.isEndless()) working.cancel();
  };
  Tasks watching(working);
  watch_.progress();
  auto watch = [&](const Context& own) {
    if (watch_.await(own)) working.cancel(Error("The model has fallen silent", errors::timedOut));
  };
  (void)watching.start("opencode watch", watch);  // it does without when there is no thread left
  auto reply =
      promptOpencode(working, client_, sessionID, prompt, {.heard = hear, .answered = [this] { over.cancel(); }});
  if (reply) return translation_.finish(*reply);
  // The server goes on when nobody waits any more.
  (void)client_.abort(Context().within(farewellTime), sessionID);
  if (life.ended()) return events.emitOutcome("cancelled");
  translation_.fail(opencodeError(reply.error()));
}

OpencodePrompt OpencodeTurn::promptWith(std::string text) const {
  OpencodePrompt prompt{.text = std::move(text), .variant = request.reasoningEffort};
  // They could tell it how to judge what lies there.
  if (!request.isStructured()) prompt.system = opencodeInstructions(text::trim(request.workingDirectory));
  auto model = text::trim(request.modelID);
  if (auto slash = model.find('/'); slash != model.npos) {
    prompt.providerID = model.substr(0, slash);
    prompt.modelID = model.substr(slash + 1);
  }
  return prompt;
}

Result<std::vector<OpencodeFile>> OpencodeTurn::loadFiles(const LoadFile& loadFile) const {
  std::vector<OpencodeFile> files;
  for (const auto& attachment : request.attachments) {
    if (!loadFile) return fail("OpenCode attachments are unavailable");
    auto file = TRY(loadFile(life, request, attachment));
    auto url = fmt::format("data:{};base64,{}", file.mediaType, toBase64(file.bytes));
    files.push_back({file.mediaType, file.path.filename(), std::move(url)});
  }
  return files;
}

Result<> OpencodeTurn::interrupt(const Context& context) {
  if (isOver()) return notActive();
  return stop(context);
}

Result<> OpencodeTurn::stop(const Context& context) {
  if (isOver()) return {};
  auto aborted = client_.abort(context.within(answerTime), sessionID);
  if (!aborted && isRefusal(aborted.error())) return aborted;
  life.cancel();
  return {};
}

Result<> OpencodeTurn::steer(const Context& context, const std::string& input) {
  if (isOver()) return notActive();
  if (text::isBlank(input)) return fail("OpenCode steer message is required");
  auto sent = client_.promptAsync(context.within(answerTime), sessionID, promptWith(input));
  if (!sent) return fail(opencodeError(sent.error()));
  return {};
}

Result<OpencodeAsked> OpencodeTurn::takeAsked(const std::string& id, Interaction kind) {
  auto asked = isOver() ? std::nullopt : translation_.requests().take(id, kind);
  if (!asked) return fail("OpenCode request is not pending for this session");
  return std::move(*asked);
}

Result<> OpencodeTurn::resolveApproval(const Context& context, const runtime::ApprovalResolution& resolution) {
  auto allows = resolution.allows();
  if (!allows) return fail("OpenCode approval decision is unsupported");
  auto asked = TRY(takeAsked(resolution.requestID, Interaction::approval));
  if (*allows && !asked.command.empty()) {
    std::lock_guard lock(mutex_);
    allowedCommands_.insert(asked.command);
  }
  auto [response, reason] = *allows ? std::pair("once", "") : std::pair("reject", opencodeRejection);
  auto sent = client_.replyPermission(context.within(answerTime), asked.sessionID, asked.requestID, response, reason);
  if (!sent) {
    translation_.requests().add(resolution.requestID, Interaction::approval, std::move(asked));
    return fail(opencodeError(sent.error()));
  }
  approvals_->keep(request, asked.call, resolution);
  events.emit("approval.resolved", {.approval = runtime::ApprovalEvent{.requestID = resolution.requestID,
                                                                       .action = asked.action,
                                                                       .decision = resolution.decision,
                                                                       .scope = resolution.scope}});
  return {};
}

Result<> OpencodeTurn::resolveQuestion(const Context& context, const runtime::QuestionResolution& resolution) {
  if (text::isBlank(resolution.answer)) return fail("OpenCode question answer is required");
  auto asked = TRY(takeAsked(resolution.requestID, Interaction::question));
  auto question = asked.questions[asked.answers.size()];
  question.answer = wordsOf(resolution.answer, question.options);
  asked.answers.push_back(question.answer);
  bool last = asked.answers.size() == asked.questions.size();
  auto sent = last ? client_.replyQuestion(context.within(answerTime), asked.requestID, asked.answers) : Result<>();
  if (!sent) {
    asked.answers.pop_back();
    translation_.requests().add(resolution.requestID, Interaction::question, std::move(asked));
    return fail(opencodeError(sent.error()));
  }
  translation_.tellQuestion("question.resolved", std::move(question));
  if (!last) translation_.ask(std::move(asked));
  return {};
}

Error opencodeError(const Error& error) {
  bool plain = isRefusal(error) || error.is(errors::cancelled) || error.is(errors::timedOut);
  return plain ? error : Error("OpenCode request failed", error.kind());
}

}  // namespace pelora::agents
