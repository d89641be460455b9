#include "agents/access/permission_tools.h"

#include "agents/access/broker.h"
#include "base/json_object.h"
#include "bridge/daemon_calls.h"
#include "bridge/process_context.h"

namespace pelora::agents {

namespace {

constexpr std::string_view requestPermissionSchema =
    R"({"type":"object","properties":{)"
    R"("tool_name":{"type":"string","description":"The tool awaiting permission."},)"
    R"("tool_input":{"type":"object","description":"The proposed tool input."}},"required":["tool_name"]})";

constexpr std::string_view askUserSchema =
    R"({"type":"object","properties":{)"
    R"("question":{"type":"string","description":"The question to ask the user."},)"
    R"("options":{"type":"array","items":{"type":"string"},"description":"Optional quick-pick answers."}},)"
    R"("required":["question"]})";

// Agents differ in the name of the second, and add others.
struct RequestPermission {
  json::Raw toolName, toolInput, input;

  void members(auto&& json) {
    json("tool_name", toolName);
    json("tool_input", toolInput);
    json("input", input);
  }
};

struct AskUser {
  json::Raw question, options;

  void members(auto&& json) {
    json("question", question);
    json("options", options);
  }
};

// Arguments of another type count as left out.
template <class T>
T valueOf(const json::Raw& argument) {
  return json::decode<T>(argument.text).value_or(T());
}

// Waits as long as the user does. Whatever fails is a no.
PermissionDecision askDaemon(Bridge& bridge, const Context& context, PermissionRequestBody body) {
  auto own = toolContextFromEnv();
  body.runID = own.runID;
  body.conversationID = own.conversationID;
  auto reply = callDaemon(bridge, context, "/internal/permission-request", json::encode(body));
  if (!reply) {
    return {.reason = reply.error().is(noDaemon) ? "permission broker unavailable" : "permission broker unreachable"};
  }
  if (reply->status == 403) return {.reason = nobodyIsAsked};  // this process works for an agent of the user's own
  if (reply->status != 200) return {.reason = fmt::format("permission broker error ({})", reply->status)};
  auto decision = json::decode<PermissionDecision>(reply->body);
  return decision ? *decision : PermissionDecision{.reason = "invalid permission response"};
}

Result<json::Raw> requestPermission(Bridge& bridge, const Context& context, const json::Raw& arguments) {
  auto call = valueOf<RequestPermission>(arguments);
  auto input = valueOf<ToolInput>(call.toolInput.text.empty() ? call.input : call.toolInput);
  auto decision =
      askDaemon(bridge, context,
                {.kind = "permission", .toolName = valueOf<std::string>(call.toolName), .toolInput = std::move(input)});
  if (!decision.allowed()) {
    auto reason = decision.reason.empty() ? "Denied by the user." : decision.reason;
    return textResult(json::encode(json::object("behavior", "deny", "message", reason)));
  }
  // Agents that call it "input" may take an answer without it for a refusal.
  auto updated = decision.updatedInput.empty() ? call.input : json::Raw{json::encode(decision.updatedInput)};
  return textResult(json::encode(json::object("behavior", "allow", "updatedInput", updated, json::OmitEmpty)));
}

Result<json::Raw> askUser(Bridge& bridge, const Context& context, const json::Raw& arguments) {
  auto call = valueOf<AskUser>(arguments);
  auto question = valueOf<std::string>(call.question);
  if (text::isBlank(question)) return fail("question is required");
  std::vector<std::string> options;
  for (const auto& option : valueOf<std::vector<json::Raw>>(call.options)) {
    if (auto text = json::decode<std::string>(option.text); text && option.text != "null") options.push_back(*text);
  }
  auto decision = askDaemon(bridge, context,
                            {.kind = "clarification", .question = std::move(question), .options = std::move(options)});
  auto answer = text::trim(decision.answer);
  if (answer.empty()) answer = "(the user did not provide an answer; proceed using your best judgement)";
  return textResult(std::string(answer));
}

}  // namespace

std::vector<Tool> tools(Bridge& bridge) {
  auto with = [&](Result<json::Raw> (*run)(Bridge&, const Context&, const json::Raw&)) {
    return
        [run, &bridge](const Context& context, const json::Raw& arguments) { return run(bridge, context, arguments); };
  };
  std::vector<Tool> tools = {
      {.group = ToolGroup::permission,
       .name = "request_permission",
       .description = "Permission prompt tool. The harness calls this before a gated tool runs and it returns the "
                      "user's allow or deny decision. Not for direct use.",
       .inputSchema = {std::string(requestPermissionSchema)},
       .run = with(requestPermission)},
      {.group = ToolGroup::permission,
       .name = "ask_user",
       .description = "Ask the operator a clarifying question and wait for their answer. Use only when you are "
                      "genuinely blocked by an ambiguity you cannot resolve from the repo or the task; otherwise "
                      "proceed with your best judgement.",
       .inputSchema = {std::string(askUserSchema)},
       .run = with(askUser)}};
  if (!toolContextFromEnv().isWatched) tools.pop_back();  // nobody would see the question
  return tools;
}

}  // namespace pelora::agents
