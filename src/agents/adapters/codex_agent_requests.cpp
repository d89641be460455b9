// What codex asks the user in a turn, and the answers.
#include "agents/adapters/codex_call.h"
#include "agents/adapters/codex_command.h"
#include "agents/adapters/codex_turn.h"
#include "base/json_value.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

struct Asked {
  struct Option {
    std::string label;

    void members(auto&& json) { json("label", label); }
  };
  struct Question {
    std::string id, question, header;
    std::vector<Option> options;

    void members(auto&& json) {
      json("id", id);
      json("question", question);
      json("header", header);
      json("options", options);
    }
  };
  std::string requestID, approvalID, callID, itemID, reason, workingDirectory;
  json::Raw command, permissions;
  std::vector<json::Raw> decisions;  // texts, and objects for what nobody can choose here
  std::vector<Question> questions;

  void members(auto&& json) {
    json("requestId", requestID);
    json("approvalId", approvalID);
    json("callId", callID);
    json("itemId", itemID);
    json("reason", reason);
    json("command", command);
    json("cwd", workingDirectory);
    json("permissions", permissions);
    json("availableDecisions", decisions);
    json("questions", questions);
  }
};

std::string_view actionOf(std::string_view method) {
  constexpr std::pair<std::string_view, std::string_view> actions[] = {
      {"item/commandExecution/requestApproval", "command execution"},
      {"item/fileRead/requestApproval", "file read"},
      {"item/fileChange/requestApproval", "file change"},
      {"item/permissions/requestApproval", "permission grant"},
      {"execCommandApproval", "command execution"},
      {"applyPatchApproval", "file change"}};
  for (const auto& [name, action] : actions) {
    if (name == method) return action;
  }
  return {};
}

bool supportsSession(const std::vector<json::Raw>& decisions) {
  constexpr std::string_view forSession[] = {"acceptforsession", "approveforsession", "alwaysallow"};
  for (const auto& decision : decisions) {
    auto word = text::lower(json::decode<std::string>(decision.text).value_or(""));
    std::erase_if(word, [](char c) { return c == '_' || c == '-' || c == ' '; });
    if (text::isOneOf(word, forSession)) return true;
  }
  return decisions.empty();
}

// Only the first question counts; its own id is that of the answer, too.
runtime::QuestionEvent questionOf(const Asked& asked, const std::string& requestID) {
  constexpr std::string_view usual = "Codex needs more information.";
  if (asked.questions.empty()) return {.requestID = requestID, .prompt = std::string(usual)};
  const auto& first = asked.questions.front();
  runtime::QuestionEvent question{.requestID = firstNonBlank({first.id, requestID}),
                                  .prompt = sanitizeAgentText(firstNonBlank({first.question, first.header, usual}))};
  for (const auto& option : first.options) {
    question.options.push_back({std::to_string(question.options.size()), sanitizeAgentText(option.label)});
  }
  return question;
}

bool isAllowed(const runtime::ApprovalResolution& resolution) {
  return resolution.decision == "allow" || resolution.decision == "accept";
}

Failure notPending() { return fail("Codex interaction request is not pending"); }

}  // namespace

void CodexTurn::hearRequest(const RPCMessage& message) {
  auto asked = json::decode<Asked>(message.params.text);
  auto action = actionOf(message.method);
  bool isQuestion = message.method == "item/tool/requestUserInput" || message.method == "tool/requestUserInput";
  if (!asked || (action.empty() && !isQuestion)) {
    (void)codex_.refuse(message.id, unsupportedRequest);
    return;
  }
  auto id = firstNonBlank({asked->requestID, asked->approvalID, asked->callID,
                           json::decode<std::string>(message.id.text).value_or(message.id.text), asked->itemID});
  // Codex and its sub-agents may choose the same ids.
  auto keep = [&](const std::string& wanted, Interaction kind, const Request& request) {
    return waiting_.keep(wanted, message.id.text, kind, request);
  };
  if (isQuestion) {
    auto question = questionOf(*asked, id);
    question.requestID = keep(question.requestID, Interaction::question, {message.id, {}, question.requestID});
    return events.emit("question.requested", {.question = std::move(question)});
  }
  if (asked->permissions.text == "null") asked->permissions.text.clear();
  auto reason = firstNonBlank({asked->reason, changedFiles_[asked->itemID]});
  runtime::ApprovalEvent approval{.requestID = keep(id, Interaction::approval, {message.id, asked->permissions, {}}),
                                  .action = std::string(action),
                                  .reason = sanitizeAgentText(reason),
                                  .command = codexCommand(asked->command),
                                  .workingDirectory = runtime::approvalWorkingDirectory(asked->workingDirectory),
                                  .supportsSession = supportsSession(asked->decisions)};
  events.emit("approval.requested", {.approval = std::move(approval)});
}

Result<> CodexTurn::resolveApproval(const runtime::ApprovalResolution& resolution) {
  auto request = waiting_.take(resolution.requestID, Interaction::approval);
  if (!request) return notPending();
  bool allowed = isAllowed(resolution), forSession = resolution.scope == "session";
  Result<> answered;
  if (request->permissions.text.empty()) {
    auto decision = allowed ? (forSession ? "acceptForSession" : "accept")
                            : (resolution.decision == "cancel" ? "cancel" : "decline");
    answered = codex_.respond(request->id, json::Value{{"decision", decision}});
  } else {
    auto granted = json::Value::object();
    if (allowed) granted = json::Value::parse(request->permissions.text, nullptr, false);
    bool valid = granted.is_object();
    if (!valid) granted = json::Value::object();
    auto scope = forSession && !granted.empty() ? "session" : "turn";
    answered = codex_.respond(request->id, json::Value{{"permissions", granted}, {"scope", scope}});
    if (!valid) return fail("Codex returned an invalid permission request");
  }
  if (!answered) return fail(sanitizeCodexError(answered.error()));
  return {};
}

Result<> CodexTurn::resolveQuestion(const runtime::QuestionResolution& resolution) {
  auto request = waiting_.take(resolution.requestID, Interaction::question);
  if (!request) return notPending();
  json::Value answers = {{request->questionID, {{"answers", json::Value::array({resolution.answer})}}}};
  auto answered = codex_.respond(request->id, json::Value{{"answers", std::move(answers)}});
  if (!answered) return fail(sanitizeCodexError(answered.error()));
  return {};
}

}  // namespace pelora::agents
