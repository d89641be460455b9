#include "agents/adapters/claude/claude_turn.h"

#include "agents/adapters/claude/claude_words.h"
#include "base/json_value.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

std::string clean(std::string_view text) { return sanitizeText(text, eventTextLimit); }

std::string answerOf(const ClaudeEvent& event, const runtime::ExecutionRequest& request) {
  auto structured = json::decode<json::Value>(event.structured.text);
  bool hasStructured = structured && !structured->is_null();
  return sanitizeTextForWorkspace(hasStructured ? event.structured.text : event.text, request);
}

Failure isOver() { return fail("Claude execution segment is not active"); }

Result<> unlessOver(const Result<>& done) {
  if (!done && done.error().is(errors::closed)) return isOver();
  return claude::sanitized(done);
}

runtime::UsageEvent usageOf(const ClaudeUsage& usage) {
  auto split = usage.cacheSplit;
  bool fits = split && split->readTokens >= 0 && split->writeTokens >= 0 &&
              split->readTokens + split->writeTokens == usage.cachedTokens;
  bool knowsContext = usage.contextInputTokens > 0;
  return {.inputTokens = usage.inputTokens,
          .outputTokens = usage.outputTokens,
          .cachedTokens = usage.cachedTokens,
          .costMicros = usage.costMicros,
          .currency = "USD",
          .cacheSplit = fits ? split : std::nullopt,
          .contextInputTokens =
              knowsContext ? usage.contextInputTokens : usage.inputTokens + usage.outputTokens + usage.cachedTokens,
          .contextCachedTokens = knowsContext ? usage.contextCachedTokens : usage.cachedTokens,
          .contextMaxTokens = usage.contextMaxTokens};
}

}  // namespace

ClaudeTurn::ClaudeTurn(const Context& context, ClaudeHelper& helper, const runtime::ExecutionRequest& asked,
                       std::shared_ptr<Approvals> approvals)
    : ProviderTurn(context, asked, {}, AgentEventStream::numberedIn(asked.segmentID), std::move(approvals)),
      helper_(helper) {}

void ClaudeTurn::onEvent(const ClaudeEvent& event) {
  auto status = std::string(claude::canonicalStatus(event.type == "error" ? "failed" : event.status));
  if (event.type == "error") {
    events.emit("error", {.message = std::string(claude::providerError(event.code, clean(event.text))),
                          .code = claude::safeCode(event.code)});
  }
  if (event.isLast()) {
    events.emitOutcome(status);
    over.set();
  } else if (event.type == "status") {
    events.emit("status.changed", {.status = status});
  } else {
    translate(event);
  }
}

void ClaudeTurn::translate(const ClaudeEvent& event) {
  const auto& type = event.type;
  if (type == "text.delta") {
    events.emitDelta(event.text);
  } else if (type == "message.completed") {
    events.emit(type, {.text = answerOf(event, request)});
  } else if (type == "progress") {
    events.emit("progress.updated", {.summary = clean(event.summary)});
  } else if (type == "plan.updated") {
    events.emit(type, {.summary = runtime::sanitizeAsked(event.summary)});
  } else if (type == "reasoning.summary") {
    events.emit(type, {.summary = clean(event.summary)});
  } else if (type.starts_with("tool.") && event.tool) {
    const auto& [id, name, status, command] = *event.tool;
    events.emit(type, {.tool = runtime::ToolEvent{.callID = clean(id),
                                                  .name = clean(name),
                                                  .summary = claude::safeStatus(status),
                                                  .result = type == "tool.started" ? "" : type.substr(5),
                                                  .command = runtime::sanitizeAsked(command)}});
  } else if (type == "usage" && event.usage) {
    events.emit("usage.updated", {.usage = usageOf(*event.usage)});
  } else if (type == "permission.requested" && event.permission) {
    askApproval(*event.permission, event.sessionID);
  } else if (type == "question.requested" && event.question) {
    askQuestion(*event.question);
  }
}

bool ClaudeTurn::isNew(const std::string& requestID, Interaction kind, Asked asked) {
  if (text::isBlank(requestID)) return false;
  auto other = waiting_.add(requestID, kind, std::move(asked));
  if (other && *other != kind) {
    events.emit("error", {.message = "Claude interaction request conflicted", .code = "interaction_conflict"});
  }
  return !other;
}

void ClaudeTurn::askApproval(const ClaudePermission& permission, const std::string& sessionID) {
  auto folder = firstNonBlank({permission.workingDirectory, request.workingDirectory});
  auto input = json::decode<std::map<std::string, json::Raw>>(permission.arguments.text);
  bool isOfServer = permission.action.starts_with("mcp__");
  const auto& subject = isOfServer ? permission.arguments.text : permission.reason;
  runtime::ApprovalEvent approval{.requestID = permission.requestID,
                                  .action = firstNonBlank({clean(permission.action), "tool use"}),
                                  .reason = runtime::sanitizeAsked(subject),
                                  .command = runtime::sanitizeAsked(permission.command),
                                  .workingDirectory = runtime::approvalWorkingDirectory(folder),
                                  .call = {permission.action, input.value_or(std::map<std::string, json::Raw>())}};
  auto decision = approvals_->decide(request, approval);
  if (decision.verdict != PermissionVerdict::ask) {
    return helper_.decidePermission(sessionID, permission.requestID, decision.allowed(), decision.reason);
  }
  Asked asked{.what = approval.action, .call = approval.call};
  if (!isNew(permission.requestID, Interaction::approval, std::move(asked))) return;
  events.emit("approval.requested", {.approval = std::move(approval)});
}

void ClaudeTurn::askQuestion(const ClaudeQuestion& question) {
  auto prompt = firstNonBlank({runtime::sanitizeAsked(question.prompt), "Claude needs more information."});
  runtime::QuestionEvent shown{.requestID = question.requestID, .prompt = prompt};
  Asked asked{prompt};
  for (std::size_t i = 0; i < question.options.size(); ++i) {
    auto label = runtime::sanitizeAsked(question.options[i]);
    if (label.empty()) continue;
    shown.options.push_back({.id = fmt::format("option-{}", i + 1), .label = label});
    asked.options.push_back({.id = shown.options.back().id, .label = question.options[i]});
  }
  if (!isNew(question.requestID, Interaction::question, std::move(asked))) return;
  events.emit("question.requested", {.question = std::move(shown)});
}

Result<> ClaudeTurn::steer(const Context& context, const std::string& input) {
  if (over.isSet()) return isOver();
  if (text::isBlank(input)) return fail("Claude steer message is required");
  return unlessOver(helper_.steer(context, sessionID, input));
}

Result<> ClaudeTurn::interrupt(const Context& context) {
  if (over.isSet()) return isOver();
  return unlessOver(helper_.interrupt(context, sessionID));
}

Result<> ClaudeTurn::stop(const Context& context) {
  life.cancel();
  if (!closed.await(context)) return fail(context.cause());
  return {};
}

Result<> ClaudeTurn::resolveApproval(const Context& context, const runtime::ApprovalResolution& resolution) {
  auto asked = TRY(waiting_.resolve(resolution.requestID, Interaction::approval, [&](const Asked&) -> Result<> {
    auto allows = resolution.allows();
    if (!allows) return fail("Claude approval decision is unsupported");
    return claude::sanitized(helper_.resolvePermission(context, sessionID, resolution.requestID, *allows));
  }));
  approvals_->remember(request, asked.call, resolution);
  emitDecision(asked.what, resolution);
  return {};
}

Result<> ClaudeTurn::resolveQuestion(const Context& context, const runtime::QuestionResolution& resolution) {
  const auto& requestID = resolution.requestID;
  std::string answer;
  auto asked = TRY(waiting_.resolve(requestID, Interaction::question, [&](const Asked& question) -> Result<> {
    answer = wordsOf(resolution.answer, question.options);
    if (text::isBlank(answer)) return fail("Claude question answer is required");
    return claude::sanitized(helper_.resolveQuestion(context, sessionID, requestID, answer));
  }));
  emitAnswer(requestID, asked.what, answer);
  return {};
}

}  // namespace pelora::agents
