#include "agents/adapters/opencode/opencode_hearing.h"

#include <algorithm>

#include "agents/adapters/agent_text_cleaner.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// What parts a new message from a text before it.
std::string_view emptyLineAfter(std::string_view text) {
  if (text.empty() || text.ends_with("\n\n")) return {};
  return text.ends_with('\n') ? "\n" : "\n\n";
}

}  // namespace

OpencodeHearing::Speaker OpencodeHearing::speakerOf(const OpencodeEvent& event, const opencode::Properties& told) {
  auto named = [this](const std::string& session) {
    if (session.empty()) return Speaker::unnamed;
    if (session == sessionID_) return Speaker::agent;
    return subagents_.contains(session) ? Speaker::subagent : Speaker::other;
  };
  auto isOurs = [](Speaker speaker) { return speaker == Speaker::agent || speaker == Speaker::subagent; };
  if (told.info.mode == "compaction" && !told.info.id.empty()) aside_.insert(told.info.id);
  if (told.part.type == "reasoning" && !told.part.id.empty()) aside_.insert(told.part.id);
  auto session = firstNonBlank({told.sessionID, told.part.sessionID, told.info.sessionID});
  if (event.type == "session.created" && isOurs(named(told.info.parentID))) subagents_.insert(session);
  auto speaker = named(session);
  const auto& helper = told.part.state.metadata.sessionID;
  if (isOurs(speaker) && !helper.empty()) subagents_.insert(helper);
  if (isOurs(speaker)) follow(told);
  return speaker;
}

void OpencodeHearing::follow(const opencode::Properties& told) {
  const auto& [name, data] = told.error;
  if (!name.empty() && !told.error.isAbort()) {
    ++refusals_;
    refusal_ =
        firstNonBlank({json::decode<opencode::TroubleData>(data.text).value_or(opencode::TroubleData()).message, name});
  }
  const auto& part = told.part;
  bool isTool = part.type == "tool", runs = isTool && part.state.status == "running" && part.tool != "task";
  runs ? void(tools_.insert(part.id)) : void(tools_.erase(part.id));
  if (isTool || !textIn(told).empty()) refusals_ = 0;
}

std::string OpencodeHearing::hopeless() const {
  constexpr int most = 3;  // after the first ones it makes room in the conversation, which may help
  return refusals_ < most ? "" : "The model provider refuses this conversation: " + refusal_;
}

std::string_view OpencodeHearing::textIn(const opencode::Properties& told) const {
  bool isText = told.field == "text" || !told.part.type.empty();
  const std::string* origins[] = {&told.messageID, &told.partID, &told.part.messageID, &told.part.id};
  bool isAside = std::any_of(std::begin(origins), std::end(origins), [this](auto* id) { return aside_.contains(*id); });
  return isText && !isAside ? told.delta : std::string_view();
}

std::string OpencodeHearing::answerIn(const opencode::Properties& told) {
  auto text = textIn(told);
  if (text.empty()) return {};
  const auto& messageID = told.part.type.empty() ? told.messageID : told.part.messageID;
  std::string added;
  if (messageID != messageID_) {
    earlier_ += std::exchange(message_, {});
    messageID_ = messageID;
    added = emptyLineAfter(earlier_);
    earlier_ += added;
  }
  message_ += text;
  return added.append(text);
}

std::string OpencodeHearing::wholeAnswer(const opencode::Reply& last) const {
  bool isOther = !messageID_.empty() && !last.info.id.empty() && last.info.id != messageID_;
  auto answer = isOther ? earlier_ + message_ : earlier_;
  auto text = textOf(last);
  if (!text.empty()) answer += emptyLineAfter(answer);
  return answer + text;
}

std::string askedCommand(const opencode::Properties& permission) {
  // The patterns of a command leave out where it writes to.
  auto input = json::decode<opencode::ToolInput>(permission.metadata.text).value_or(opencode::ToolInput());
  return firstNonBlank({input.command, permission.title, text::join(permission.patterns, "\n")});
}

std::vector<std::string> editedFiles(const opencode::Properties& permission) {
  auto edit = json::decode<opencode::Edit>(permission.metadata.text).value_or(opencode::Edit());
  std::vector<std::string> names;
  for (auto& [from, to] : edit.files) {
    for (auto* name : {&from, &to}) {
      if (!name->empty()) names.push_back(std::move(*name));
    }
  }
  if (names.empty() && !edit.filepath.empty()) names.push_back(std::move(edit.filepath));
  return names.empty() ? permission.patterns : names;
}

runtime::AskedCall askedCall(const opencode::Properties& permission) {
  using Arguments = std::map<std::string, json::Raw>;
  constexpr std::string_view editing[] = {"edit", "patch", "write"},
                             fetching[] = {"fetch", "webfetch", "websearch", "web_search"};
  const auto& name = permission.permission.empty() ? permission.type : permission.permission;
  auto type = text::lower(text::trim(name));
  runtime::AskedCall call{name, json::decode<Arguments>(permission.metadata.text).value_or(Arguments())};
  if (type == "bash") {
    call.tool = "Bash";
    call.input["command"] = {json::encode(askedCommand(permission))};
  } else if (text::isOneOf(type, fetching)) {
    call.tool = "WebFetch";
  } else {
    bool edits = text::isOneOf(type, editing);
    if (edits) call.tool = "Edit";
    call.input.erase("filepath");  // which is among them
    auto paths = edits ? editedFiles(permission) : permission.patterns;
    if (!paths.empty()) call.input.try_emplace("paths", json::Raw{json::encode(paths)});
  }
  return call;
}

std::vector<opencode::Question> askedQuestions(const opencode::Properties& asked) {
  auto questions = asked.questions;
  if (questions.empty()) questions.emplace_back();
  auto& first = questions.front();
  first.question = firstNonBlank({first.question, first.prompt, asked.question.question, asked.question.prompt});
  return questions;
}

std::string textOf(const opencode::Reply& reply) {
  std::string text;
  for (const auto& part : reply.parts) {
    if (part.type == "text") text += part.text;
  }
  return text;
}

std::string_view whyBrokenOff(std::string_view finish) {
  if (finish == "length") return "The answer broke off at the model's length limit";
  return finish == "unknown" ? "The answer broke off when the model's connection broke" : "";
}

}  // namespace pelora::agents
