// What codex asks the user in a turn, and the answers.
#include "agents/adapters/codex/codex_command.h"
#include "agents/adapters/codex/codex_diagnostics.h"
#include "agents/adapters/codex/codex_turn.h"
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
  std::string requestID, approvalID, callID, itemID, reason, workingDirectory, grantRoot;
  json::Raw command, permissions;
  std::vector<Question> questions;

  void members(auto&& json) {
    json("requestId", requestID);
    json("approvalId", approvalID);
    json("callId", callID);
    json("itemId", itemID);
    json("reason", reason);
    json("command", command);
    json("cwd", workingDirectory);
    json("grantRoot", grantRoot);
    json("permissions", permissions);
    json("questions", questions);
  }
};

// What a tool server asks, or codex itself before it has the server run a tool.
struct Elicitation {
  struct Form {
    std::map<std::string, json::Raw> properties;

    void members(auto&& json) { json("properties", properties); }
  };
  struct About {
    json::Raw parameters;

    void members(auto&& json) { json("tool_params", parameters); }
  };
  std::string server, message;
  std::optional<Form> form;
  About about;

  void members(auto&& json) {
    json("serverName", server);
    json("message", message);
    json("requestedSchema", form);
    json("_meta", about);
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

// With their positions as ids. An answer may be an id or a label, so where labels are numbers the ids are none.
std::vector<runtime::QuestionOption> optionsOf(const Asked::Question& question) {
  std::vector<runtime::QuestionOption> options;
  for (const auto& option : question.options) options.push_back({std::to_string(options.size()), option.label});
  bool areNumbers = std::any_of(options.begin(), options.end(), [](const auto& option) {
    return text::toNumber<int>(text::trim(option.label)).has_value();
  });
  for (auto& option : options) {
    if (areNumbers) option.id.insert(0, "option ");
  }
  return options;
}

json::Raw presentIn(const json::Raw& value) { return value.text == "null" ? json::Raw() : value; }

std::string idOf(const Asked& asked, const RPCMessage& message) {
  return firstNonBlank({asked.requestID, asked.approvalID, asked.callID, message.idText(), asked.itemID});
}

using Arguments = std::map<std::string, json::Raw>;

runtime::AskedCall callOf(const Asked& asked, std::string_view action, std::vector<std::string> files, bool deletes) {
  if (auto command = wholeCodexCommand(asked.command); !command.empty()) {
    return {"Bash", {{"command", {json::encode(command)}}, {"cwd", {json::encode(asked.workingDirectory)}}}, true};
  }
  if (action != "file change") {
    return {std::string(action), json::decode<Arguments>(asked.permissions.text).value_or(Arguments())};
  }
  if (!asked.grantRoot.empty()) files.push_back(asked.grantRoot);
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
  bool asked = !ended_ && !request.isStructured() &&
               (isQuestion                                  ? askQuestion(message)
                : method == "mcpServer/elicitation/request" ? askForToolServer(message)
                                                            : askApproval(message));
  if (!asked) (void)codex_.refuse(message.id);
}

// Only the first question counts; its own id is that of the answer, too.
bool CodexTurn::askQuestion(const RPCMessage& message) {
  constexpr std::string_view usual = "Codex needs more information.";
  auto asked = json::decode<Asked>(message.params.text);
  if (!asked) return false;
  const auto first = asked->questions.empty() ? Asked::Question() : asked->questions.front();
  auto id = firstNonBlank({first.id, idOf(*asked, message)});
  runtime::QuestionEvent question{.prompt = sanitizeAgentText(firstNonBlank({first.question, first.header, usual})),
                                  .options = optionsOf(first)};
  question.requestID = waiting_.addApart(id, message.id.text, Interaction::question,
                                         {.id = message.id, .questionID = id, .options = question.options});
  for (auto& option : question.options) option.label = sanitizeAgentText(option.label);
  events.emit("question.requested", {.question = std::move(question)});
  return true;
}

bool CodexTurn::askApproval(const RPCMessage& message) {
  auto asked = json::decode<Asked>(message.params.text);
  auto action = actionOf(message.method);
  if (!asked || action.empty()) return false;
  const auto& patch = patches_[asked->itemID];
  std::vector<std::string> shown;
  for (const auto& file : patch.files) {
    shown.push_back(runtime::repositoryPathDisplay(file, {request.workingDirectory}));
  }
  ask(message, {.id = message.id, .permissions = presentIn(asked->permissions)},
      {.requestID = idOf(*asked, message),
       .action = std::string(action),
       .reason = sanitizeAgentText(firstNonBlank({asked->reason, text::join(shown, ", ")})),
       .command = codexCommand(asked->command),
       .workingDirectory = runtime::approvalWorkingDirectory(asked->workingDirectory),
       .call = callOf(*asked, action, patch.files, patch.deletes)});
  return true;
}

// Only a plain yes or no can be asked for here, no form to fill in and no page to open.
bool CodexTurn::askForToolServer(const RPCMessage& message) {
  auto asked = json::decode<Elicitation>(message.params.text);
  bool wantsOnlyAYes = asked && asked->form && asked->form->properties.empty();
  bool isOurs = asked && asked->server == "pelora";
  if (!wantsOnlyAYes || (!isOurs && request.workspaceAccess == "read-only")) return false;
  auto arguments = presentIn(asked->about.parameters);
  auto action = "mcp__" + asked->server;  // as permission rules name it
  for (const auto& [id, call] : serverCalls_) {
    bool isMeant = call.server == asked->server && asked->message.find('"' + call.tool + '"') != std::string::npos;
    if (isMeant) action = fmt::format("mcp__{}__{}", call.server, call.tool);
  }
  ask(message, {.id = message.id, .ofToolServer = true},
      {.requestID = message.idText(),
       .action = action,
       .reason = std::string(
           text::trim(sanitizeAgentText(asked->message) + "\n" + runtime::sanitizeApprovalArguments(arguments.text))),
       .call = {action, json::decode<Arguments>(arguments.text).value_or(Arguments())}});
  return true;
}

void CodexTurn::ask(const RPCMessage& message, Request asked, runtime::ApprovalEvent approval) {
  auto decision = approvals_->decide(request, approval);
  if (decision.verdict != PermissionVerdict::ask) return void(answer(asked, decision.allowed() ? "accept" : "decline"));
  asked.call = approval.call;
  // Codex and its sub-agents may choose the same ids.
  approval.requestID = waiting_.addApart(approval.requestID, message.id.text, Interaction::approval, asked);
  diagnostic_(codexApprovalLine(message, approval));
  events.emit("approval.requested", {.approval = std::move(approval)});
}

Result<> CodexTurn::resolveApproval(const Context&, const runtime::ApprovalResolution& resolution) {
  const auto asked = TRY(waiting_.take(resolution.requestID, Interaction::approval));
  approvals_->remember(request, asked.call, resolution);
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
  if (allowed) granted = json::decode<json::Value>(asked.permissions.text).value_or(json::Value());
  bool valid = granted.is_object();
  if (!valid) granted = json::Value::object();
  TRY(codex_.respond(asked.id, json::Value{{"permissions", granted}, {"scope", "turn"}}));
  if (!valid) return fail("Codex returned an invalid permission request");
  return {};
}

Result<> CodexTurn::resolveQuestion(const Context&, const runtime::QuestionResolution& resolution) {
  const auto request = TRY(waiting_.take(resolution.requestID, Interaction::question));
  auto answer = json::Value::array({wordsOf(resolution.answer, request.options)});
  return codex_.respond(request.id, json::Value{{"answers", {{request.questionID, {{"answers", std::move(answer)}}}}}});
}

}  // namespace pelora::agents
