#include "agents/adapters/opencode/opencode_asked.h"

#include "agents/adapters/agent_text_cleaner.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// The patterns of a permission to edit begin at the top of the repository, wherever the agent works, and leave out
// where a file is moved to.
std::vector<std::string> editedFiles(const opencode::Properties& permission) {
  std::vector<std::string> names;
  for (const auto& [file] : json::at<std::vector<json::Raw>>(permission.metadata.text, "files")) {
    for (const auto* place : {"filePath", "movePath"}) names.push_back(json::at(file, place));
  }
  if (names.empty()) names.push_back(json::at(permission.metadata.text, "filepath"));
  std::erase(names, "");
  return names.empty() ? permission.patterns : names;
}

}  // namespace

std::string askedCommand(const opencode::Properties& permission) {
  // The patterns of a command leave out where it writes to.
  return firstNonBlank(
      {json::at(permission.metadata.text, "command"), permission.title, text::join(permission.patterns, "\n")});
}

runtime::AskedCall askedCall(const opencode::Properties& permission) {
  using Arguments = std::map<std::string, json::Raw>;
  constexpr std::string_view editing[] = {"edit", "patch", "write"},
                             fetching[] = {"fetch", "webfetch", "websearch", "web_search"};
  const auto& name = permission.permission.empty() ? permission.type : permission.permission;
  auto type = text::lower(text::trim(name));
  runtime::AskedCall call{name, opencode::read<Arguments>(permission.metadata)};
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

}  // namespace pelora::agents
