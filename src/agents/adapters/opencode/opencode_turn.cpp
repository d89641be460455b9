#include "agents/adapters/opencode/opencode_turn.h"

#include "agents/adapters/opencode/opencode_exchange.h"
#include "base/secrets.h"
#include "base/tasks.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr Duration answerTime = 10s;  // for everything but a prompt
constexpr Duration farewellTime = 3s;

Result<> isOver() { return fail("OpenCode session is not active"); }

}  // namespace

OpencodeTurn::OpencodeTurn(const Context& context, runtime::ExecutionRequest request, OpencodeClient client,
                           std::string sessionID, std::shared_ptr<Approvals> approvals, Duration longestSilence)
    : request_(std::move(request)),
      client_(std::move(client)),
      sessionID_(std::move(sessionID)),
      approvals_(std::move(approvals)),
      context_(context.child()),
      stream_(context_, request_, [this](auto sequence) { return fmt::format("{}:{}", request_.segmentID, sequence); }),
      watch_({.idle = longestSilence, .whole = 24h}),  // whoever started the turn ends it earlier
      events_(stream_, request_, sessionID_, watch_,
              [this](auto& asked, auto& approval) { return settle(asked, approval); }) {}

bool OpencodeTurn::settle(const OpencodeAsked& asked, runtime::ApprovalEvent& approval) const {
  auto settled = approvals_->settle(request_, approval);
  if (settled.verdict == "ask" && isAllowed(asked)) settled = {.verdict = "allow"};
  if (settled.verdict == "ask") return false;
  auto [response, reason] = settled.allowed() ? std::pair("once", "") : std::pair("reject", settled.reason.c_str());
  return client_.replyPermission(context_.within(answerTime), asked.sessionID, asked.requestID, response, reason)
      .has_value();
}

// OpenCode asks for the folders that a command uses, and then for the command itself. Both show all of it.
bool OpencodeTurn::isAllowed(const OpencodeAsked& asked) const {
  std::lock_guard lock(mutex_);
  return allowedCommands_.contains(asked.command);
}

void OpencodeTurn::run(const LoadFile& loadFile) {
  events_.begin();
  auto files = loadFiles(loadFile);
  if (!files) return context_.ended() ? stream_.emitOutcome("cancelled") : events_.fail(files.error());
  bool instructed = !text::isBlank(request_.instructions);
  auto prompt = promptWith(instructed ? request_.instructions + "\n\n" + request_.input : request_.input);
  prompt.files = std::move(*files);
  auto working = context_.child();
  auto hear = [&](const OpencodeEvent& event) {
    events_.translate(event);
    if (events_.hopeless()) working.cancel(*events_.hopeless());
    if (stream_.isEndless()) working.cancel();
  };
  Tasks watching(working);
  watch_.progress();
  auto watch = [&](const Context& own) {
    if (watch_.await(own)) working.cancel(Error("The model has fallen silent", errors::timedOut));
  };
  (void)watching.start("opencode watch", watch);  // it does without when there is no thread left
  auto reply =
      promptOpencode(working, client_, sessionID_, prompt, {.heard = hear, .answered = [this] { answered_ = true; }});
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
  OpencodePrompt prompt{.text = std::move(text), .variant = request_.reasoningEffort};
  // They could tell it how to judge what lies there.
  if (!request_.isStructured()) prompt.system = opencodeInstructions(text::trim(request_.workingDirectory));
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
    auto file = TRY(loadFile(context_, request_, attachment));
    auto url = fmt::format("data:{};base64,{}", file.mediaType, toBase64(file.bytes));
    files.push_back({file.mediaType, file.path.filename(), std::move(url)});
  }
  return files;
}

Result<> OpencodeTurn::interrupt(const Context& context) { return context_.ended() ? isOver() : stop(context); }

Result<> OpencodeTurn::stop(const Context& context) {
  if (context_.ended()) return {};
  auto aborted = client_.abort(context.within(answerTime), sessionID_);
  if (!aborted && isRefusal(aborted.error())) return aborted;
  context_.cancel();
  return {};
}

Result<> OpencodeTurn::steer(const Context& context, const std::string& input) {
  if (answered_ || context_.ended()) return isOver();
  if (text::isBlank(input)) return fail("OpenCode steer message is required");
  auto sent = client_.promptAsync(context.within(answerTime), sessionID_, promptWith(input));
  if (!sent) return fail(opencodeError(sent.error()));
  return {};
}

Result<OpencodeAsked> OpencodeTurn::takeAsked(const std::string& id, Interaction kind) {
  auto asked = context_.ended() ? std::nullopt : events_.requests().take(id, kind);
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
    events_.requests().add(resolution.requestID, Interaction::approval, std::move(asked));
    return fail(opencodeError(sent.error()));
  }
  approvals_->keep(request_, asked.call, resolution);
  stream_.emit("approval.resolved", {.approval = runtime::ApprovalEvent{.requestID = resolution.requestID,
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
    events_.requests().add(resolution.requestID, Interaction::question, std::move(asked));
    return fail(opencodeError(sent.error()));
  }
  events_.tellQuestion("question.resolved", std::move(question));
  if (!last) events_.ask(std::move(asked));
  return {};
}

Error opencodeError(const Error& error) {
  bool plain = isRefusal(error) || error.is(errors::cancelled) || error.is(errors::timedOut);
  return plain ? error : Error("OpenCode request failed", error.kind());
}

}  // namespace pelora::agents
