// What codex asks the user in a turn, and the answers.
#include "agents/adapters/codex/codex_command.h"
#include "agents/adapters/codex/codex_diagnostics.h"
#include "agents/adapters/codex/codex_turn.h"
#include "base/json_at.h"
#include "base/json_value.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

using Arguments = std::map<std::string, json::Raw>;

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

// With their positions as ids. An answer may be an id or a label, so where labels are numbers the ids are none.
std::vector<runtime::QuestionOption> optionsOf(std::string_view question) {
  std::vector<runtime::QuestionOption> options;
  for (const auto& [option] : json::at<std::vector<json::Raw>>(question, "options")) {
    options.push_back({std::to_string(options.size()), json::at(option, "label")});
  }
  bool areNumbers = std::any_of(options.begin(), options.end(), [](const auto& option) {
    return text::toNumber<int>(text::trim(option.label)).has_value();
  });
  for (auto& option : options) {
    if (areNumbers) option.id.insert(0, "option ");
  }
  return options;
}

std::string idOf(const RPCMessage& message) {
  auto named = [&](auto member) { return json::at(message.params.text, member); };
  return firstNonBlank({named("requestId"), named("approvalId"), named("callId"), message.idText(), named("itemId")});
}

runtime::AskedCall callOf(std::string_view asked, std::string_view action, std::vector<std::string> files,
                          bool deletes) {
  if (auto command = wholeCodexCommand(json::at<json::Raw>(asked, "command")); !command.empty()) {
    return {"Bash", {{"command", {json::encode(command)}}, {"cwd", {json::encode(json::at(asked, "cwd"))}}}, true};
  }
  if (action != "file change") return {std::string(action), json::at<Arguments>(asked, "permissions")};
  if (auto root = json::at(asked, "grantRoot"); !root.empty()) files.push_back(std::move(root));
  return {deletes ? "Delete" : "Write", {{"paths", {json::encode(files)}}}};
}

// In the words of codex.
std::string_view decisionOf(const runtime::ApprovalResolution& resolution) {
  if (resolution.decision == "allow" || resolution.decision == "accept") return "accept";
  return resolution.decision == "cancel" ? "cancel" : "decline";
}

}  // namespace

void CodexTurn::onRequest(const RPCMessage& message) {
  const auto& method = message.method;
  bool isQuestion = method == "item/tool/requestUserInput" || method == "tool/requestUserInput";
  bool canAsk = !ended_ && !request.isStructured();
  if (canAsk && isQuestion) return askQuestion(message);
  bool isOfServer = method == "mcpServer/elicitation/request";
  bool asked = canAsk && (isOfServer ? askForToolServer(message) : askApproval(message));
  if (!asked) (void)codex_.refuse(message.id);
}

// Only the first question counts; its own id is that of the answer, too.
void CodexTurn::askQuestion(const RPCMessage& message) {
  constexpr auto usual = "Codex needs more information.";
  auto questions = json::at<std::vector<json::Raw>>(message.params.text, "questions");
  const auto first = questions.empty() ? "" : questions.front().text;
  auto id = firstNonBlank({json::at(first, "id"), idOf(message)});
  auto prompt = firstNonBlank({json::at(first, "question"), json::at(first, "header"), usual});
  runtime::QuestionEvent question{.prompt = runtime::sanitizeAsked(prompt), .options = optionsOf(first)};
  question.requestID =
      waiting_.addApart(id, message.id.text, Interaction::question,
                        {.id = message.id, .what = question.prompt, .questionID = id, .options = question.options});
  for (auto& option : question.options) option.label = runtime::sanitizeAsked(option.label);
  events.emit("question.requested", {.question = std::move(question)});
}

bool CodexTurn::askApproval(const RPCMessage& message) {
  const auto& asked = message.params.text;
  auto action = actionOf(message.method);
  if (action.empty()) return false;
  const auto& patch = patches_[json::at(asked, "itemId")];
  std::vector<std::string> shown;
  for (const auto& file : patch.files) {
    shown.push_back(firstNonBlank({runtime::safeRepositoryRelativePath(request.workingDirectory, file), file}));
  }
  ask(message, {.id = message.id, .permissions = json::at<json::Raw>(asked, "permissions")},
      {.requestID = idOf(message),
       .action = std::string(action),
       .reason = runtime::sanitizeAsked(firstNonBlank({json::at(asked, "reason"), text::join(shown, ", ")})),
       .command = codexCommand(json::at<json::Raw>(asked, "command")),
       .workingDirectory = runtime::approvalWorkingDirectory(json::at(asked, "cwd")),
       .call = callOf(asked, action, patch.files, patch.deletes)});
  return true;
}

// Only a plain yes or no can be asked for here, no form to fill in and no page to open.
bool CodexTurn::askForToolServer(const RPCMessage& message) {
  const auto& asked = message.params.text;
  auto server = json::at(asked, "serverName"), question = json::at(asked, "message");
  auto form = json::at<json::Raw>(asked, "requestedSchema").text;
  bool wantsOnlyAYes = !form.empty() && json::at<Arguments>(form, "properties").empty();
  if (!wantsOnlyAYes || (server != "pelora" && request.workspaceAccess == "read-only")) return false;
  auto arguments = json::at<json::Raw>(asked, "_meta", "tool_params");
  auto action = "mcp__" + server;  // as permission rules name it
  for (const auto& [id, call] : serverCalls_) {
    bool isMeant = call.server == server && question.find('"' + call.tool + '"') != std::string::npos;
    if (isMeant) action = fmt::format("mcp__{}__{}", call.server, call.tool);
  }
  ask(message, {.id = message.id, .ofToolServer = true},
      {.requestID = message.idText(),
       .action = action,
       .reason = runtime::sanitizeAsked(question + "\n" + arguments.text),
       .call = {action, json::at<Arguments>(arguments.text)}});
  return true;
}

void CodexTurn::ask(const RPCMessage& message, Request asked, runtime::ApprovalEvent approval) {
  auto decision = approvals_->decide(request, approval);
  if (decision.verdict != PermissionVerdict::ask) return void(answer(asked, decision.allowed() ? "accept" : "decline"));
  asked.what = approval.action;
  asked.call = approval.call;
  // Codex and its sub-agents may choose the same ids.
  approval.requestID = waiting_.addApart(approval.requestID, message.id.text, Interaction::approval, asked);
  diagnostic_(codexApprovalLine(message, approval));
  events.emit("approval.requested", {.approval = std::move(approval)});
}

Result<> CodexTurn::resolveApproval(const Context&, const runtime::ApprovalResolution& resolution) {
  const auto asked = TRY(waiting_.take(resolution.requestID, Interaction::approval));
  approvals_->remember(request, asked.call, resolution);
  emitDecision(asked.what, resolution);  // before codex goes on, as its next events follow at once
  return answer(asked, decisionOf(resolution));
}

// Allows it once, or for this turn where codex knows nothing shorter.
Result<> CodexTurn::answer(const Request& asked, std::string_view decision) {
  bool allowed = decision == "accept";
  if (asked.ofToolServer) {
    return codex_.respond(
        asked.id, json::Value{{"action", decision}, {"content", allowed ? json::Value::object() : json::Value()}});
  }
  if (asked.permissions.text.empty()) return codex_.respond(asked.id, json::Value{{"decision", decision}});
  auto granted = json::Value::object();
  if (allowed) granted = json::at<json::Value>(asked.permissions.text);
  bool valid = granted.is_object();
  if (!valid) granted = json::Value::object();
  TRY(codex_.respond(asked.id, json::Value{{"permissions", granted}, {"scope", "turn"}}));
  if (!valid) return fail("Codex returned an invalid permission request");
  return {};
}

Result<> CodexTurn::resolveQuestion(const Context&, const runtime::QuestionResolution& resolution) {
  const auto asked = TRY(waiting_.take(resolution.requestID, Interaction::question));
  auto answer = wordsOf(resolution.answer, asked.options);
  emitAnswer(resolution.requestID, asked.what, answer);
  auto answers = json::Value::array({std::move(answer)});
  return codex_.respond(asked.id, json::Value{{"answers", {{asked.questionID, {{"answers", std::move(answers)}}}}}});
}

}  // namespace pelora::agents
