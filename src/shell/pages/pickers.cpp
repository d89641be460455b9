#include "shell/pages/pickers.h"

#include "base/queue.h"
#include "shell/shell.h"

namespace pelora::shell {

namespace {

using platform::FileChoice;
using Paths = std::vector<std::string>;

const platform::FileFilter ggufFilter = {"GGUF model", {"gguf"}};

Result<Paths> pickPaths(Shell& shell, const std::string& kind, const std::optional<std::string>& title, bool onlyGGUF) {
  static const std::map<std::string, FileChoice::Kind> kinds = {
      {"file", FileChoice::file}, {"files", FileChoice::files}, {"folder", FileChoice::folder}};
  auto found = kinds.find(kind);
  if (found == kinds.end()) return fail("path kind must be file, files or folder");
  FileChoice choice{.kind = found->second, .title = title.value_or("Select a path"), .suggestedName = {}, .filter = {}};
  if (onlyGGUF) choice.filter = ggufFilter;
  Paths paths;
  for (auto& chosen : awaitChoice(shell, std::move(choice))) {
    if (chosen.local && text::isValid(chosen.path)) paths.push_back(std::move(chosen.path));
  }
  return paths;
}

Result<std::string> pickFirstPath(Shell& shell, const std::string& kind, const std::optional<std::string>& title,
                                  bool onlyGGUF) {
  auto paths = TRY(pickPaths(shell, kind, title, onlyGGUF));
  return paths.empty() ? nothing() : json::encode(paths.front());
}

Result<std::string> pickPath(Shell& shell, const Arguments& arguments) {
  auto kind = TRY(arguments.text("kind"));
  auto title = TRY(arguments.maybeText("title")), filter = TRY(arguments.maybeText("filterId"));
  if (filter && *filter != "gguf") return fail("unknown path filter");
  return pickFirstPath(shell, kind, title, filter.has_value());
}

Result<std::string> pickManyPaths(Shell& shell, const Arguments& arguments) {
  auto kind = TRY(arguments.text("kind"));
  auto title = TRY(arguments.maybeText("title")).value_or("Select media");
  return json::encode(TRY(pickPaths(shell, kind, title, false)));
}

}  // namespace

std::vector<platform::Chosen> awaitChoice(Shell& shell, platform::FileChoice choice) {
  auto answer = std::make_shared<Queue<std::vector<platform::Chosen>>>(1);
  shell.platform().dialogs.choose(std::move(choice), [answer](auto chosen) { answer->offer(std::move(chosen)); });
  return *answer->pop(Context());
}

Commands pickerCommands() {
  return {
      {"pick_workspace_folder_cmd", Runs::asTask,
       [](Shell& shell, const Arguments& arguments) -> Result<std::string> {
         auto title = TRY(arguments.maybeText("title")).value_or("Select a project folder");
         return pickFirstPath(shell, "folder", title, false);
       }},
      {"pick_gguf_file_cmd", Runs::asTask,
       [](Shell& shell, const Arguments& arguments) -> Result<std::string> {
         auto title = TRY(arguments.maybeText("title")).value_or("Select a GGUF model file");
         return pickFirstPath(shell, "file", title, true);
       }},
      {"desktop_pick_path", Runs::asTask, pickPath},
      {"desktop_pick_paths", Runs::asTask, pickManyPaths},
  };
}

}  // namespace pelora::shell
