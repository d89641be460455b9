// What Cursor asks the user in a turn, and the answers.
#include <set>

#include "agents/adapters/cursor/cursor_turn.h"
#include "base/json_value.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

struct PermissionRequest {
  struct Place {
    std::string path;

    void members(auto&& json) { json("path", path); }
  };
  struct Tool {
    std::string callID, title, kind;
    std::vector<Place> places;

    void members(auto&& json) {
      json("toolCallId", callID);
      json("title", title);
      json("kind", kind);
      json("locations", places);
    }
  };
  Tool tool;
  std::vector<CursorOption> options;

  void members(auto&& json) {
    json("toolCall", tool);
    json("options", options);
  }
};

struct Questions {
  struct Question {
    std::string id, prompt;
    std::vector<runtime::QuestionOption> options;

    void members(auto&& json) {
      json("id", id);
      json("prompt", prompt);
      json("options", options);
    }
  };
  std::vector<Question> questions;

  void members(auto&& json) { json("questions", questions); }
};

struct Proposal {
  std::string plan;

  void members(auto&& json) { json("plan", plan); }
};

runtime::AskedCall callOf(const PermissionRequest::Tool& tool, std::string_view title) {
  constexpr std::pair<std::string_view, std::string_view> names[] = {
      {"edit", "Write"}, {"move", "Write"}, {"delete", "Delete"}, {"read", "Read"}};
  auto kind = text::lower(text::trim(tool.kind));
  if (kind == "execute") return {"Bash", {{"command", {json::encode(title)}}}};
  if (kind == "fetch") return {"WebFetch", {{"url", {json::encode(title)}}}};
  std::vector<std::string> paths;
  for (const auto& place : tool.places) paths.push_back(place.path);
  for (const auto& [known, name] : names) {
    if (kind == known) return {std::string(name), {{"paths", {json::encode(paths)}}}};
  }
  return {fmt::format("Cursor: {}", firstNonBlank({title, kind, "tool request"})), {}};  // whatever the title says
}

// Of a command it is the command itself, perhaps as Markdown.
std::string_view titleOf(std::string_view title) {
  title = text::trim(title);
  bool isMarkdown = title.size() > 2 && title.starts_with('`') && title.find('`', 1) == title.size() - 1;
  return isMarkdown ? title.substr(1, title.size() - 2) : title;
}

}  // namespace

std::string chooseCursorOption(const std::vector<CursorOption>& options, std::string_view decision) {
  constexpr std::string_view allowing[] = {"allow", "accept", "approve", "approved"};
  constexpr std::string_view denying[] = {"deny", "reject", "decline"};
  bool allows = text::isOneOf(decision, allowing);
  if (!allows && !text::isOneOf(decision, denying)) return {};

  std::string second;
  for (const auto& [id, name, kind] : options) {
    auto label = text::lower(kind + " " + name);
    auto says = [&](auto... words) { return ((label.find(words) != label.npos) || ...); };
    if (says("reject", "deny") == allows) continue;
    if (says("once")) return id;
    // An answer for longer than this once is better than none.
    if (second.empty() && (!allows || says("allow"))) second = id;
  }
  return second;
}

// False when nobody can answer it.
bool CursorTurn::onRequest(const RPCMessage& message) {
  if (message.method == "session/request_permission") return askApproval(message);
  if (message.method == "cursor/ask_question") return !request.isStructured() && askQuestions(message);
  if (message.method == "cursor/create_plan") return acceptPlan(message);
  return false;
}

bool CursorTurn::askApproval(const RPCMessage& message) {
  auto asked = json::decode<PermissionRequest>(message.params.text);
  if (!asked) return false;
  auto& [tool, options] = *asked;
  auto title = titleOf(tool.title);
  bool isCommand = text::lower(text::trim(tool.kind)) == "execute";
  runtime::ApprovalEvent approval{
      .requestID = firstNonBlank({message.idText(), tool.callID}),
      .action = firstNonBlank({sanitizeAgentText(title), sanitizeAgentText(tool.kind), "Cursor tool request"}),
      .command = isCommand ? runtime::sanitizeApprovalCommand(title) : "",
      .workingDirectory = runtime::approvalWorkingDirectory(folder_),
      .call = callOf(tool, title)};
  auto decision = approvals_->decide(request, approval);
  if (decision.verdict != PermissionVerdict::ask && !life.ended()) {
    (void)choose(message.id, chooseCursorOption(options, nameOf(decision.verdict)));
    return true;
  }
  approval.requestID = waiting_.addApart(
      approval.requestID, message.id.text, Interaction::approval,
      {.id = message.id, .what = approval.action, .options = std::move(options), .call = approval.call});
  events.emit("approval.requested", {.approval = std::move(approval)});
  if (life.ended()) declineAll();
  return true;
}

bool CursorTurn::askQuestions(const RPCMessage& message) {
  auto asked = json::decode<Questions>(message.params.text);
  if (!asked || asked->questions.empty()) return false;
  auto group = std::make_shared<QuestionGroup>();
  group->open = asked->questions.size();
  int number = 0;
  for (auto& [id, prompt, options] : asked->questions) {
    id = firstNonBlank({id, fmt::format("{}-{}", message.idText(), ++number)});
    runtime::QuestionEvent question{
        .prompt = firstNonBlank({sanitizeAgentText(prompt), "Cursor needs more information."}), .options = options};
    for (auto& option : question.options) option.label = sanitizeAgentText(option.label);
    const Asked waiting{
        .id = message.id, .what = question.prompt, .questionID = id, .answers = std::move(options), .group = group};
    question.requestID = waiting_.addApart(id, message.id.text, Interaction::question, waiting);
    events.emit("question.requested", {.question = std::move(question)});
  }
  if (life.ended()) declineAll();
  return true;
}

bool CursorTurn::acceptPlan(const RPCMessage& message) {
  auto proposal = json::decode<Proposal>(message.params.text);
  if (!proposal) return false;
  events.emit("plan.updated", {.summary = sanitizeAgentText(proposal->plan)});
  (void)cursor_.respond(message.id, json::Value{{"accepted", true}});
  return true;
}

Result<> CursorTurn::resolveApproval(const Context&, const runtime::ApprovalResolution& resolution) {
  auto word = text::lower(text::trim(resolution.decision));
  std::string option;  // none when the user has stopped the turn instead
  auto asked = TRY(waiting_.resolve(resolution.requestID, Interaction::approval, [&](const Asked& waiting) -> Result<> {
    if (word != "cancel") option = chooseCursorOption(waiting.options, word);
    bool isOffered = word == "cancel" || !option.empty();
    return isOffered ? Result<>() : fail("Cursor approval decision is not offered by the provider");
  }));
  approvals_->remember(request, asked.call, resolution);
  // Before Cursor goes on, as its next events may follow at once.
  if (!option.empty()) emitDecision(asked.what, resolution);
  return choose(asked.id, option);
}

Result<> CursorTurn::resolveQuestion(const Context&, const runtime::QuestionResolution& resolution) {
  std::string answer(text::trim(resolution.answer));
  if (answer.empty()) return fail("Cursor question answer is required");
  const auto asked = TRY(waiting_.take(resolution.requestID, Interaction::question));
  auto words = firstNonBlank({wordsOf(answer, asked.answers), answer});  // some options have no text
  auto answers = json::Value::object();
  {
    auto& group = *asked.group;
    std::lock_guard lock(group.mutex);
    group.answers[asked.questionID] = answer;
    if (--group.open == 0) {
      for (const auto& [id, given] : group.answers) answers[id] = {{"answers", json::Value::array({given})}};
    }
  }
  events.emit("question.resolved",
              {.question = runtime::QuestionEvent{
                   .requestID = resolution.requestID, .prompt = asked.what, .answer = sanitizeAgentText(words)}});
  if (answers.empty()) return {};
  return cursor_.respond(asked.id, json::Value{{"answers", std::move(answers)}});
}

// An empty option tells that the user has stopped the turn instead of choosing.
Result<> CursorTurn::choose(const json::Raw& id, const std::string& option) {
  json::Value outcome{{"outcome", option.empty() ? "cancelled" : "selected"}};
  if (!option.empty()) outcome["optionId"] = option;
  return cursor_.respond(id, json::Value{{"outcome", std::move(outcome)}});
}

void CursorTurn::declineAll() {
  std::set<std::string> declined;
  for (const auto& asked : waiting_.takeAll()) {
    if (!declined.insert(asked.id.text).second) continue;
    asked.group ? (void)cursor_.refuse(asked.id, {.code = -32800, .message = "Request cancelled"})
                : (void)choose(asked.id, {});
  }
}

}  // namespace pelora::agents
