// What OpenCode asks the user in a turn, and the answers.
#include "agents/adapters/opencode/opencode_asked.h"
#include "agents/adapters/opencode/opencode_turn.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

runtime::QuestionEvent shown(const opencode::Question& question, std::string id) {
  runtime::QuestionEvent event{.requestID = std::move(id)};
  event.prompt = runtime::sanitizeAsked(firstNonBlank({question.question, question.prompt}));
  if (event.prompt.empty()) event.prompt = "OpenCode needs more information";
  for (std::size_t i = 0; i < question.options.size(); ++i) {
    auto label = runtime::sanitizeAsked(question.options[i].label);
    if (!label.empty()) event.options.push_back({fmt::format("option-{}", i + 1), question.options[i].label});
  }
  return event;
}

}  // namespace

void OpencodeTurn::onPermission(const Properties& event) {
  if (event.id.empty()) return;
  runtime::ApprovalEvent approval{
      .requestID = event.id,
      .action = sanitizeText(firstNonBlank({event.permission, event.type, "unknown"}), eventTextLimit),
      .reason = "OpenCode requested permission to continue",
      .command = runtime::sanitizeAsked(askedCommand(event)),
      .workingDirectory = runtime::approvalWorkingDirectory(request.workingDirectory),
      .call = askedCall(event)};
  Asked asked{event.id, event.sessionID, approval.action, approval.call};
  auto command = json::at(event.metadata.text, "command");
  if (!command.empty() && !event.tool.text.empty()) asked.command = event.tool.text + command;
  if (isDecided(asked, approval) || waiting_.add(event.id, Interaction::approval, std::move(asked))) return;
  events.emit("approval.requested", {.approval = std::move(approval)});
}

void OpencodeTurn::onQuestion(const Properties& event) {
  if (event.id.empty()) return;
  Asked asked{event.id, event.sessionID};
  for (const auto& question : askedQuestions(event)) {
    auto number = asked.questions.size() + 1;
    asked.questions.push_back(shown(question, number == 1 ? event.id : fmt::format("{}-{}", event.id, number)));
  }
  askNext(std::move(asked));
}

// Puts the first question to the user that has no answer yet.
void OpencodeTurn::askNext(Asked asked) {
  auto question = asked.questions[asked.answers.size()];
  if (waiting_.add(question.requestID, Interaction::question, std::move(asked))) return;
  emitQuestion("question.requested", std::move(question));
}

// Somebody else has answered, or the answer to another request was meant for this one, too.
void OpencodeTurn::onReplied(const Properties& event) {
  if (auto asked = waiting_.take(event.requestID, Interaction::approval)) {
    runtime::ApprovalEvent approval{.requestID = event.requestID, .action = asked->action};
    approval.decision = event.reply == "reject" ? "deny" : "allow";
    approval.scope = event.reply == "always" ? "session" : "once";
    events.emit("approval.resolved", {.approval = std::move(approval)});
  }
  if (auto asked = waiting_.take(event.requestID, Interaction::question)) {
    emitQuestion("question.resolved", std::move(asked->questions.front()));
  }
}

void OpencodeTurn::emitQuestion(std::string_view kind, runtime::QuestionEvent question) {
  for (auto& option : question.options) option.label = runtime::sanitizeAsked(option.label);
  question.answer = runtime::sanitizeAsked(question.answer);
  events.emit(std::string(kind), {.question = std::move(question)});
}

// Whether it needs no word of the user's. Else the approval is ready to be shown.
bool OpencodeTurn::isDecided(const Asked& asked, runtime::ApprovalEvent& approval) const {
  auto decision = approvals_->decide(request, approval);
  if (decision.verdict == PermissionVerdict::ask) {
    // OpenCode asks for the folders that a command uses, and then for the command itself. Both show all of it.
    std::lock_guard lock(mutex_);
    if (!allowedCommands_.contains(asked.command)) return false;
    decision = {.verdict = PermissionVerdict::allow};
  }
  return client_.replyPermission(life, asked.sessionID, asked.requestID, decision.allowed(), decision.reason)
      .has_value();
}

Result<> OpencodeTurn::resolveApproval(const Context& context, const runtime::ApprovalResolution& resolution) {
  auto allows = resolution.allows();
  if (!allows) return fail("OpenCode approval decision is unsupported");
  auto asked = TRY(waiting_.resolve(resolution.requestID, Interaction::approval, [&](const Asked& waiting) {
    if (*allows && !waiting.command.empty()) {
      std::lock_guard lock(mutex_);
      allowedCommands_.insert(waiting.command);
    }
    return sanitized(client_.replyPermission(context, waiting.sessionID, waiting.requestID, *allows));
  }));
  approvals_->remember(request, asked.call, resolution);
  emitDecision(asked.action, resolution);
  return {};
}

Result<> OpencodeTurn::resolveQuestion(const Context& context, const runtime::QuestionResolution& resolution) {
  if (text::isBlank(resolution.answer)) return fail("OpenCode question answer is required");
  runtime::QuestionEvent question;
  std::vector<std::string> answers;
  auto asked = TRY(waiting_.resolve(resolution.requestID, Interaction::question, [&](const Asked& waiting) -> Result<> {
    answers = waiting.answers;
    question = waiting.questions[answers.size()];
    question.answer = wordsOf(resolution.answer, question.options);
    answers.push_back(question.answer);
    if (answers.size() < waiting.questions.size()) return {};
    return sanitized(client_.replyQuestion(context, waiting.requestID, answers));
  }));
  emitQuestion("question.resolved", std::move(question));
  asked.answers = std::move(answers);
  if (asked.answers.size() < asked.questions.size()) askNext(std::move(asked));
  return {};
}

}  // namespace pelora::agents
