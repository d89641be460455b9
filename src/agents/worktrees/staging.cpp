#include "agents/worktrees/staging.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <set>

#include "agents/repositories/git_command.h"
#include "agents/repositories/revisions.h"
#include "agents/worktrees/dependencies.h"
#include "agents/worktrees/submodules.h"
#include "agents/worktrees/worktrees.h"
#include "base/paths.h"
#include "base/tasks.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// A file in the worktree's git folder that lists what stays out of commits, each path followed by "\0".
constexpr auto leftOutNote = "pelora-built";

// The files that git doesn't know, nor ignores.
std::string listOthers(const Context& context, const fs::path& folder) {
  return gitRun(context, folder, {"ls-files", "-z", "--others", "--exclude-standard"}).output;
}

Result<> updateIndex(const Context& context, const fs::path& worktree, std::vector<std::string> arguments,
                     std::string_view input = {}) {
  arguments.insert(arguments.begin(), {"-c", "core.safecrlf=false", "update-index"});
  TRY(gitAnswer(context, worktree, std::move(arguments), {}, input));
  return {};
}

// Whether it is one in the base, or the agent has added it to .gitmodules.
bool isSubmodule(const Context& context, const RunRecord& run, const fs::path& worktree, const fs::path& repository) {
  auto base = baseOf(context, worktree, run);
  if (gitAnswer(context, worktree, {"ls-tree", base, "--", repository}).value_or("").starts_with("160000")) return true;
  const auto modules =
      gitAnswer(context, worktree, {"config", "--file", ".gitmodules", "--get-regexp", "path$"}).value_or("");
  auto lines = text::split(modules, "\n");
  return std::any_of(lines.begin(), lines.end(), [&](auto line) { return line.ends_with(" " + repository.string()); });
}

// Makes git add the files of a nested repository, as project generators create one, instead of its last commit's
// number. Git does that once the index has a file there, even one that doesn't exist.
Result<> adoptRepository(const Context& context, const fs::path& worktree, const fs::path& repository) {
  if (gitRun(context, worktree, {"check-ignore", "--quiet", "--", repository}).succeeded()) return {};
  TRY(updateIndex(context, worktree, {"--force-remove", "--", repository}));
  auto empty = TRY(gitAnswer(context, worktree, {"hash-object", "/dev/null"}));
  auto file = fmt::format("100644,{},{}/.pelora-agent", empty, repository.string());
  return updateIndex(context, worktree, {"--add", "--cacheinfo", std::move(file)});
}

// Whether the file was built: a program, an object file or the like or, by the project's commands, anything binary. A
// library may be what the agent was asked for.
bool isBuilt(const fs::path& file, Workers workers) {
  if (workers == Workers::guesses) return true;
  constexpr std::string_view beginnings[] = {"\177ELF", "\xca\xfe\xba\xbe", "MZ\x90"};
  const auto name = file.filename().string();
  Descriptor opened(::open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  std::array<char, 8000> bytes;  // in which git, too, looks for a zero
  const std::string_view content(bytes.data(),
                                 std::max<ssize_t>(0, ::read(opened.number(), bytes.data(), bytes.size())));
  auto isLoneReturn = [](char a, char b) { return a == '\r' && b != '\n'; };  // as progress bars leave them
  if (workers == Workers::commands)
    return content.find('\0') != content.npos || std::ranges::adjacent_find(content, isLoneReturn) != content.end();
  auto isNamed = [&](auto part) { return name.find(part) != name.npos; };
  bool isLibrary = std::ranges::any_of(std::array{".so", ".dll", ".dylib"}, isNamed);
  auto begins = [&](auto beginning) { return content.starts_with(beginning); };
  return name.ends_with(".pyc") || (!isLibrary && std::ranges::any_of(beginnings, begins));
}

// Whether it is another worktree or a clone of the user's repository, as agents make them for their helpers.
bool isOtherCopy(const Context& context, const RunRecord& run, const LeftFiles& left, const fs::path& folder) {
  const auto place = (left.folder.path / folder / "").parent_path();
  const Variables here{{"GIT_CEILING_DIRECTORIES", place.parent_path()}};  // else git looks above it, too
  return gitRun(context, place, {"cat-file", "-e", run.startCommit}, here).succeeded().has_value();
}

// Notes the new files that stay out of commits until git gets to know them: other copies, those that were built, and
// those that the user's checkout has and ignores, whatever an agent has made of `.gitignore`, also links in the place
// of such folders. Merged into the checkout, these would replace what is there: git doesn't spare what it ignores.
void noteLeftOut(const Context& context, const RunRecord& run, const LeftFiles& left, Workers workers,
                 std::string_view listed) {
  const auto before = leftOutOf(left.folder.path);
  if (listed.empty() && before.empty()) return;
  const auto checkout = checkoutOf(context, run.workspace);
  const auto others = listedNames(listed), known = listedNames(before);
  std::set<std::string_view> leftOut(known.begin(), known.end());
  std::string users;
  for (auto name : others) {
    bool isLeftOut = name.ends_with('/') ? isOtherCopy(context, run, left, name)
                                         : run.isBuild() && isBuilt(left.folder.path / name, workers);
    if (isLeftOut) leftOut.insert(name);
    if (!isThere(checkout / name) || leadsOut(checkout, fs::path(name).parent_path())) continue;  // git would give up
    users.append(name).append(dirExists(checkout / name) && !name.ends_with('/') ? "/" : "").push_back('\0');
  }
  std::string ignored;
  if (!users.empty()) ignored = gitRun(context, checkout, {"check-ignore", "-z", "--stdin"}, {}, users).output;
  for (auto name : listedNames(ignored)) leftOut.insert({name, name.substr(0, name.find_last_not_of('/') + 1)});
  std::string noted;
  for (auto name : others) {
    if (leftOut.contains(name)) noted.append(name).push_back('\0');
  }
  if (noted == before) return;
  orLog("leave out", files::replace(left.head.ownFolder / leftOutNote, noted, 0600, files::Links::replace));
}

// Gives what package managers, CMake and other tools keep a `.gitignore` of its own, as some of them do themselves.
// They leave a mark there, and git knows no file of it. Whether there were any.
bool hideToolFolders(const Context& context, const fs::path& worktree, std::string_view listed) {
  bool hasHidden = false;
  for (const fs::path file : listedNames(listed)) {
    // Where CMake was ended before it had written its cache, only this folder tells.
    const auto ofCMake = file.native().find("/CMakeFiles/");
    const bool isCMakes = ofCMake != std::string::npos;
    const fs::path folder = isCMakes ? fs::path(file.native().substr(0, ofCMake)) : file.parent_path();
    const auto name = file.filename();
    bool isMark = name == "CACHEDIR.TAG" ||
                  (name == "pyvenv.cfg" && folder.filename().native().find("env") != std::string::npos) ||
                  (isCMakes && !fileExists(worktree / folder / "CMakeLists.txt")) ||
                  (folder.filename() == "node_modules" && name.native().starts_with('.'));
    if (!isMark || folder.empty() || fileExists(worktree / folder / ".gitignore")) continue;
    auto known = gitAnswer(context, worktree, {"ls-files", "--", folder}, {{"GIT_LITERAL_PATHSPECS", "1"}});
    if (!known || !known->empty()) continue;
    orLog("a .gitignore", files::replace(worktree / folder / ".gitignore", "*\n", 0644, files::Links::replace));
    hasHidden = true;
  }
  return hasHidden;
}

// New files in the user's checkout, each followed by "\0". Older ones appear when a `.gitignore` changes, and may be
// secrets: they don't count, unless git knows their content. Moving a folder keeps the times of its files.
std::string newFiles(const Context& context, const RunRecord& run, const fs::path& checkout) {
  const auto listed = listOthers(context, checkout);
  std::string found, earlier;
  for (auto name : listedNames(listed)) {
    const auto changed = changeTime(checkout / name);
    if (!changed || name.ends_with('/')) continue;
    bool isNew = changed >= run.startedAt;
    (isNew ? found : earlier).append(name).push_back(isNew ? '\0' : '\n');
  }
  if (earlier.empty()) return found;
  auto contents = gitRun(context, checkout, {"hash-object", "--stdin-paths"}, {}, earlier).output;
  auto known = gitRun(context, checkout, {"cat-file", "--batch-check=%(objecttype)"}, {}, contents).output;
  auto names = text::split(earlier, "\n"), types = text::split(known, "\n");
  for (std::size_t i = 0; i < std::min(names.size(), types.size()); ++i) {
    if (types[i] == "blob") found.append(names[i]).push_back('\0');
  }
  return found;
}

// Paths for `git add`: everything but what is left out. There may be too many for a command line.
struct Paths {
  std::string listed = ":/";

  void leaveOut(std::string_view path) { (listed += '\0').append(":(exclude,literal)").append(path); }
};

// Stages nested repositories, and excludes submodules from `others`: only their commit is staged. For more, git would
// start programs that their settings name.
Result<> stageRepositories(const Context& context, const RunRecord& run, const LeftFiles& left,
                           const RepositoryBefore& before, Paths& others) {
  const auto& checkout = left.folder.path;
  Result<> staged;
  fs::path module;  // the last one that was found
  for (const auto& repository : left.repositories) {
    if (!module.empty() && isWithin(repository, module)) continue;
    bool isModule = isSubmodule(context, run, checkout, repository);
    if (isModule) {
      module = repository;
      others.leaveOut(repository.native());
    }
    // The user may have left it at this commit before the run, though the checkout names another one.
    auto moved = before.movedSubmodules.find(repository);
    bool isAsBefore = moved != before.movedSubmodules.end() &&
                      moved->second == commitOf(context, checkout / repository, "HEAD").value_or("");
    if (isAsBefore) continue;
    auto step = isModule ? updateIndex(context, checkout, {"--add", "--", repository})
                         : adoptRepository(context, checkout, repository);
    if (staged) staged = std::move(step);
  }
  return staged;
}

// `which` is "--all", or "--update" for tracked files only.
Result<> addFiles(const Context& context, const LeftFiles& left, const char* which, const Paths& paths) {
  return successOf(gitRun(context, left.folder,
                          {"-c", "core.safecrlf=false", "add", which, "--sparse", "--ignore-errors",
                           "--pathspec-from-file=-", "--pathspec-file-nul"},
                          {}, paths.listed));
}

// These two go on after an error, to stage as much as possible.
Result<> stageAll(const Context& context, const RunRecord& run, const LeftFiles& left) {
  Paths paths;
  const auto note = leftOutOf(left.folder.path);
  auto others = left;
  for (auto name : listedNames(note)) {
    paths.leaveOut(name);
    if (!name.ends_with('/')) continue;  // as repositories are listed
    std::erase_if(others.repositories, [&](const fs::path& found) { return (found / "").native().starts_with(name); });
  }
  auto repositories = stageRepositories(context, run, others, {}, paths);
  auto files = addFiles(context, left, "--all", paths);
  return repositories ? files : repositories;
}

Result<> stageNew(const Context& context, const RunRecord& run, const LeftFiles& left, const RepositoryBefore& before) {
  const auto& checkout = left.folder.path;
  Paths paths;
  auto repositories = stageRepositories(context, run, left, before, paths);
  auto changed = addFiles(context, left, "--update", paths);
  auto added = updateIndex(context, checkout, {"--add", "-z", "--stdin"}, newFiles(context, run, checkout));
  if (!repositories) return repositories;
  return changed ? added : changed;
}

// Clears the flags by which git overlooks changes.
void showHidden(const Context& context, const LeftFiles& left) {
  if (left.hidden.empty()) return;
  for (const auto* flag : {"--no-assume-unchanged", "--no-skip-worktree"}) {
    orLog(context, "git update-index", updateIndex(context, left.folder.path, {flag, "-z", "--stdin"}, left.hidden));
  }
}

// Whether there are files in the folder of a submodule that isn't checked out. Git can't add those.
bool hasStrayFiles(const fs::path& folder) {
  std::error_code unreadable;
  return !isThere(folder / ".git") && fs::is_directory(fs::symlink_status(folder, unreadable)) &&
         !fs::is_empty(folder, unreadable);
}

// Reads entries of `git ls-files -v --stage`: "H 100644 <hash> 0\t<path>".
void readIndex(std::vector<std::string_view> entries, LeftFiles& left) {
  const auto& worktree = left.folder.path;
  for (auto& entry : entries) {
    auto flag = entry.front();
    entry.remove_prefix(std::min<std::size_t>(2, entry.size()));
    auto tab = std::min(entry.find('\t'), entry.size());
    if (!entry.substr(0, tab).ends_with(" 0")) left.hasConflicts = true;
    auto path = entry.substr(std::min(tab + 1, entry.size()));
    // Files outside of a sparse checkout have the flag, too, but aren't there.
    bool isHidden = (flag >= 'a' && flag <= 'z') || (flag == 'S' && isThere(worktree / path));
    if (isHidden) left.hidden.append(path).push_back('\0');
  }
  for (auto& module : submodulesAmong(entries)) {
    if (hasStrayFiles(worktree / module)) left.strayFiles = module;
    if (isThere(worktree / module / ".git")) left.repositories.insert(std::move(module));
  }
}

// For a deleted file, that of its folder.
Time lastChange(fs::path path) {
  while (!changeTime(path) && path.has_relative_path()) path = path.parent_path();
  return changeTime(path);
}

bool isOpen(const fs::path& file) {
  std::error_code unreadable;
  for (const auto& process : fs::directory_iterator("/proc", unreadable)) {
    for (const auto& descriptor : fs::directory_iterator(process.path() / "fd", unreadable)) {
      if (fs::read_symlink(descriptor.path(), unreadable) == file) return true;
    }
  }
  return false;
}

// Removes the locks of a git command that was killed with its agent: in the worktree, and for its branch in the user's
// repository, where one would block `git gc`. Git keeps a lock open while it writes, except for a last moment.
bool dropLocks(const Context& context, const LeftFiles& left) {
  const auto& [own, common, branch, isInRebase] = left.head;
  bool dropped = false;
  for (const auto& name : {own / "index.lock", own / "HEAD.lock", common / "refs/heads" / (branch + ".lock")}) {
    std::error_code none;
    auto lock = fs::canonical(name.parent_path(), none) / name.filename();  // no link decides what goes
    if (isThere(lock) && context.sleep(1s) && !isOpen(lock) && files::remove(lock)) dropped = true;
  }
  return dropped;
}

}  // namespace

Result<LeftFiles> readLeftFiles(const Context& context, const fs::path& checkout) {
  LeftFiles left{.folder = openFolder(context, checkout)};
  left.head = TRY(headOf(context, checkout));
  GitFiles found;
  Tasks beside(context);  // both take their time in a large repository
  TRY(beside.start("git's files", [&](const Context&) { found = gitFilesIn(checkout); }));
  const auto index = gitRun(context, checkout, {"ls-files", "-z", "-v", "--stage"});
  if (!beside.finish(context)) return fail(context.cause());
  TRY(successOf(index));
  left.repositories.insert(found.repositories.begin(), found.repositories.end());
  left.pipes = std::move(found.pipes);
  readIndex(listedNames(index.output), left);
  return left;
}

Result<> stageInWorktree(const Context& context, const RunRecord& run, const LeftFiles& left, Workers workers) {
  const auto& worktree = left.folder.path;
  for (const auto& pipe : left.pipes) orLog("a pipe among the files", files::remove(worktree / pipe));
  dropLocks(context, left);
  showHidden(context, left);
  for (const auto& repository : left.repositories) {  // the agent may have added it
    if (!isOtherCopy(context, run, left, repository)) continue;
    orLog(context, "git update-index", updateIndex(context, worktree, {"--force-remove", "--", repository}));
  }
  auto others = listOthers(context, worktree);
  if (hideToolFolders(context, worktree, others)) others = listOthers(context, worktree);
  noteLeftOut(context, run, left, workers, others);
  auto staged = stageAll(context, run, left);
  // A process that has outlived its agent may have left another lock meanwhile.
  if (!staged && dropLocks(context, left)) staged = stageAll(context, run, left);
  if (!staged || left.strayFiles.empty()) return staged;
  return fail(unfinished, "the files in {0} belong to nothing: that submodule isn't checked out in the worktree",
              left.strayFiles.string());
}

std::string leftOutOf(const fs::path& worktree) {
  const auto own = gitFolderOf(worktree);
  return own ? files::read(*own / leftOutNote).value_or("") : "";
}

bool hasUncommittedFiles(const Context& context, const fs::path& worktree) {
  const auto listed = gitRun(context, worktree, {"status", "--porcelain", "-z", "--untracked-files=all"});
  if (!listed.succeeded()) return true;
  const auto note = leftOutOf(worktree);
  const auto built = listedNames(note), changes = listedNames(listed.output);  // "?? path"
  return !std::ranges::all_of(changes, [&](std::string_view change) {
    return change.starts_with("?? ") && text::isOneOf(change.substr(3), built);
  });
}

Result<> stageInCheckout(const Context& context, const RunRecord& run, const LeftFiles& left,
                         const RepositoryBefore& before) {
  auto staged = stageNew(context, run, left, before);
  if (!staged && context.sleep(1s)) staged = stageNew(context, run, left, before);  // git serves one at a time
  return staged;
}

bool hasChangedSince(const Context& context, const fs::path& checkout, Time time) {
  auto changes = gitRun(context, checkout, {"status", "--porcelain", "-z", "--no-renames", "--untracked-files=all"});
  auto names = listedNames(changes.output);  // each behind two letters and a space
  return !changes.succeeded() || std::any_of(names.begin(), names.end(), [&](auto name) {
    return lastChange(checkout / name.substr(std::min(name.size(), std::size_t(3)))) > time;
  });
}

Time changeTime(const fs::path& file) {
  struct stat status {};
  return ::lstat(file.c_str(), &status) == 0 ? Time::at(status.st_ctim.tv_sec, status.st_ctim.tv_nsec) : Time();
}

bool isMerging(const LeftFiles& left) {
  constexpr std::array signs = {"MERGE_HEAD", "CHERRY_PICK_HEAD", "REVERT_HEAD"};
  return left.hasConflicts ||
         std::any_of(signs.begin(), signs.end(), [&](auto sign) { return fileExists(left.head.ownFolder / sign); });
}

}  // namespace pelora::agents
