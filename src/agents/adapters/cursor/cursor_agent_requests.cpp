// What Cursor asks the user in a turn, and the answers.
#include <set>

#include "agents/adapters/cursor/cursor_turn.h"
#include "base/json_at.h"
#include "base/json_value.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

runtime::AskedCall callOf(std::string_view tool, std::string_view kind, std::string_view title) {
  constexpr std::pair<std::string_view, std::string_view> names[] = {
      {"edit", "Write"}, {"move", "Write"}, {"delete", "Delete"}, {"read", "Read"}};
  if (kind == "execute") return {"Bash", {{"command", {json::encode(title)}}}};
  if (kind == "fetch") return {"WebFetch", {{"url", {json::encode(title)}}}};
  std::vector<std::string> paths;
  for (const auto& [place] : json::at<std::vector<json::Raw>>(tool, "locations")) {
    paths.push_back(json::at(place, "path"));
  }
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
  auto tool = json::at<json::Raw>(message.params.text, "toolCall").text;
  auto options = json::at<std::vector<CursorOption>>(message.params.text, "options");
  auto kind = text::lower(text::trimmed(json::at(tool, "kind")));
  std::string title(titleOf(json::at(tool, "title")));
  runtime::ApprovalEvent approval{
      .requestID = firstNonBlank({message.idText(), json::at(tool, "toolCallId")}),
      .action = firstNonBlank({text::cutBytes(runtime::sanitizeAsked(title), 8'000), sanitizeAgentText(kind),
                               "Cursor tool request"}),  // an event has no room for a long command twice
      .command = kind == "execute" ? runtime::sanitizeAsked(title) : "",
      .workingDirectory = runtime::approvalWorkingDirectory(folder_),
      .call = callOf(tool, kind, title)};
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
  auto questions = json::at<std::vector<json::Raw>>(message.params.text, "questions");
  if (questions.empty()) return false;
  auto group = std::make_shared<QuestionGroup>();
  group->open = questions.size();
  int number = 0;
  for (const auto& [asked] : questions) {
    auto id = firstNonBlank({json::at(asked, "id"), fmt::format("{}-{}", message.idText(), ++number)});
    auto options = json::at<std::vector<runtime::QuestionOption>>(asked, "options");
    runtime::QuestionEvent question{
        .prompt = firstNonBlank({runtime::sanitizeAsked(json::at(asked, "prompt")), "Cursor needs more information."}),
        .options = options};
    for (auto& option : question.options) option.label = runtime::sanitizeAsked(option.label);
    const Asked waiting{
        .id = message.id, .what = question.prompt, .questionID = id, .answers = std::move(options), .group = group};
    question.requestID = waiting_.addApart(id, message.id.text, Interaction::question, waiting);
    events.emit("question.requested", {.question = std::move(question)});
  }
  if (life.ended()) declineAll();
  return true;
}

bool CursorTurn::acceptPlan(const RPCMessage& message) {
  events.emit("plan.updated", {.summary = runtime::sanitizeAsked(json::at(message.params.text, "plan"))});
  return cursor_.respond(message.id, json::Value{{"accepted", true}}).has_value();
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
  emitAnswer(resolution.requestID, asked.what, words);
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
