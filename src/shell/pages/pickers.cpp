/*
 * Lets pages ask the user for files and folders. Each command turns its arguments into a
 * PathChoice, pickPaths() shows the dialog and keeps the usable paths, and the command answers
 * with the first or with all. awaitChoice() makes the dialog's callback into a plain wait, which
 * is why these commands run as tasks.
 */
#include "shell/pages/pickers.h"

#include "base/queue.h"

namespace pelora::shell {

namespace {

using platform::FileChoice;
using Paths = std::vector<std::string>;

const platform::FileFilter ggufFilter = {"GGUF model", "gguf"};

// `kind` is still the page's word here; pickPaths() checks it before any dialog opens.
struct PathChoice {
  std::string kind, title;
  bool onlyGGUF = false;
};

Result<Paths> pickPaths(platform::Dialogs& dialogs, const Call& call, const PathChoice& wanted) {
  static const std::map<std::string, FileChoice::Kind> kinds = {
      {"file", FileChoice::file}, {"files", FileChoice::files}, {"folder", FileChoice::folder}};
  auto found = kinds.find(wanted.kind);
  if (found == kinds.end()) return fail("path kind must be file, files or folder");
  FileChoice choice{.kind = found->second, .title = wanted.title};
  if (wanted.onlyGGUF) choice.filter = ggufFilter;
  Paths paths;
  for (auto& chosen : awaitChoice(call.context(), dialogs, std::move(choice))) {
    // Places that aren't local and paths that aren't valid text are left out without an error, so
    // the result may be shorter than the user's choice.
    if (chosen.local && text::isValid(chosen.path)) paths.push_back(std::move(chosen.path));
  }
  return paths;
}

// Null stands for a cancelled dialog as well as for a choice with no usable path. Of several files
// only the first is given.
Result<std::string> pickFirstPath(platform::Dialogs& dialogs, const Call& call, const PathChoice& wanted) {
  auto paths = TRY(pickPaths(dialogs, call, wanted));
  return paths.empty() ? nothing() : json::encode(paths.front());
}

Result<std::string> pickFolder(platform::Dialogs& dialogs, const Call& call) {
  auto title = TRY(call.maybeText("title")).value_or("Select a project folder");
  return pickFirstPath(dialogs, call, {"folder", title});
}

Result<std::string> pickModel(platform::Dialogs& dialogs, const Call& call) {
  auto title = TRY(call.maybeText("title")).value_or("Select a GGUF model file");
  return pickFirstPath(dialogs, call, {"file", title, true});
}

Result<std::string> pickPath(platform::Dialogs& dialogs, const Call& call) {
  auto kind = TRY(call.text("kind"));
  auto title = TRY(call.maybeText("title")).value_or("Select a path");
  auto filter = TRY(call.maybeText("filterId"));
  // "gguf" is the one filter there is, so below it is enough to know that a filter was given.
  if (filter && *filter != "gguf") return fail("unknown path filter");
  return pickFirstPath(dialogs, call, {kind, title, filter.has_value()});
}

Result<std::string> pickManyPaths(platform::Dialogs& dialogs, const Call& call) {
  auto kind = TRY(call.text("kind"));
  auto title = TRY(call.maybeText("title")).value_or("Select media");
  // Unlike the commands for one path, this gives an empty list when nothing was chosen.
  return json::encode(TRY(pickPaths(dialogs, call, {kind, title})));
}

}  // namespace

std::vector<platform::Chosen> awaitChoice(const Context& context, platform::Dialogs& dialogs,
                                          platform::FileChoice choice) {
  // Shared by the waiting task and the callback: if the context ends first, the dialog may still
  // answer later into a queue that exists. It has room for the one answer.
  auto answer = std::make_shared<Queue<std::vector<platform::Chosen>>>(1);
  dialogs.choose(std::move(choice), [answer](auto chosen) { answer->offer(std::move(chosen)); });
  // When the context ends the wait gives nothing, which callers see as an empty choice, like a
  // cancelled dialog.
  return answer->pop(context).value_or(std::vector<platform::Chosen>());
}

Commands pickerCommands(platform::Dialogs& dialogs) {
  // The dialogs are held by reference and must outlive the commands; `pick` is copied, as it is a
  // parameter of the outer lambda.
  auto with = [&dialogs](auto pick) { return [&dialogs, pick](const Call& call) { return pick(dialogs, call); }; };
  return {
      {"pick_workspace_folder_cmd", Runs::asTask, with(pickFolder)},
      {"pick_gguf_file_cmd", Runs::asTask, with(pickModel)},
      {"desktop_pick_path", Runs::asTask, with(pickPath)},
      {"desktop_pick_paths", Runs::asTask, with(pickManyPaths)},
  };
}

}  // namespace pelora::shell
