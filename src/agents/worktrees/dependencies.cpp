#include "agents/worktrees/dependencies.h"

#include <fcntl.h>

#include <array>
#include <functional>

#include "agents/repositories/git_command.h"
#include "agents/repositories/revisions.h"
#include "agents/worktrees/python_environment.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr auto buildFolder = "target";
constexpr std::array dependencyFolders = {"node_modules", "vendor", buildFolder, ".venv", "venv"};
constexpr std::array madeByTools = {"build",         "dist",        "out",    "coverage", "__pycache__",
                                    ".pytest_cache", ".mypy_cache", ".cache", ".gradle",  ".next",
                                    ".nuxt",         ".ruff_cache", ".tox",   ".turbo"};
constexpr auto hidingFile = ".gitignore";  // hides a folder from git, and itself, when it says "*"
constexpr std::array dependencyManifests = {"package.json",   "pnpm-lock.yaml",  "yarn.lock",  "package-lock.json",
                                            "go.mod",         "go.sum",          "Cargo.toml", "Cargo.lock",
                                            "pyproject.toml", "requirements.txt"};

// Shows `look` the folders and links below `root`, and what git goes by. Enters folders if it says so.
using Look = std::function<bool(const fs::path& parent, std::string_view name)>;
void walk(const fs::path& root, const Look& look, const fs::path& parent = {}) {
  std::error_code unreadable;
  for (fs::directory_iterator entry(root / parent, unreadable), end; entry != end; entry.increment(unreadable)) {
    std::string_view name = entry->path().native();  // taken apart by hand: there are many of these
    name.remove_prefix(name.rfind('/') + 1);
    bool isLink = entry->is_symlink(unreadable);
    bool isFolder = !isLink && entry->is_directory(unreadable);
    if (!isLink && !isFolder && !name.starts_with(".git")) continue;
    if (look(parent, name) && isFolder) walk(root, look, parent / name);
  }
}

// Submodules are not entered: where one isn't checked out, git wants its place empty.
std::vector<fs::path> dependenciesIn(const fs::path& folder) {
  std::vector<fs::path> found;
  walk(folder, [&](const fs::path& parent, std::string_view name) {
    bool isDependency = text::isOneOf(name, dependencyFolders);
    if (isDependency) found.push_back(parent / name);
    return !isDependency && name != ".git" && !isThere(folder / parent / name / ".git");
  });
  return found;
}

// Whether an agent has put a link there that leads somewhere else.
bool leadsOut(const fs::path& worktree, const fs::path& below) {
  std::error_code unreadable;
  auto place = fs::weakly_canonical(worktree, unreadable) / below / "";
  return fs::weakly_canonical(worktree / below, unreadable) / "" != place.lexically_normal();
}

// A folder of the user's checkout and the one in its place in the worktree.
struct Pair {
  const fs::path& checkout;
  fs::path original, own;

  Pair operator/(const fs::path& name) const { return {checkout, original / name, own / name}; }
};

// Whether installations put packages and programs into the folder, beside those that are there.
bool isShelf(const fs::directory_entry& folder) {
  const auto& path = folder.path().native();
  auto name = std::string_view(path).substr(path.rfind('/') + 1);
  std::error_code unreadable;
  bool isNamedSo = name == ".bin" || name.starts_with('@') || folder.path().parent_path().filename() == "vendor";
  return isNamedSo && !folder.is_symlink(unreadable) && folder.is_directory(unreadable);
}

// Where the worktree's link for something of the user's leads: there, but for links within the project. A workspace has
// those for its packages, and the agent's tests are to run what the agent writes.
fs::path linkFor(const Pair& entry) {
  constexpr auto store = "/node_modules/.";  // of all packages, to which links lead from where they are used
  std::error_code isNone;
  auto target = fs::read_symlink(entry.original, isNone);
  if (isNone) return entry.original;
  auto place = (entry.original.parent_path() / target).lexically_normal();
  bool isWithin = place.native().starts_with(entry.checkout.native() + "/") &&
                  place.native().find(store, entry.checkout.native().size()) == std::string::npos;
  return isWithin ? place.lexically_relative(entry.original.parent_path()) : entry.original;
}

// Small files are copied: some tell by their own place where the project is. Programs are many, and don't.
bool isCopied(const fs::path& file) {
  constexpr std::size_t largest = 1 << 20;
  std::error_code unreadable;
  return file.parent_path().filename() != ".bin" && fs::is_regular_file(fs::symlink_status(file, unreadable)) &&
         fs::file_size(file, unreadable) <= largest;
}

bool isBorrowed(const Pair& entry) {
  std::error_code isNone;
  auto target = fs::read_symlink(entry.own, isNone);
  if (!isNone) return target == linkFor(entry);
  return isCopied(entry.original) && isCopied(entry.own) &&
         files::read(entry.original).value_or("") == files::read(entry.own).value_or("");
}

// What the worktree's folder has from the user's.
std::vector<fs::path> borrowed(const Pair& folder) {
  std::vector<fs::path> found;
  std::error_code unreadable;
  if (!fs::is_directory(fs::symlink_status(folder.own, unreadable))) return found;
  for (fs::directory_iterator entry(folder.own, unreadable), end; entry != end; entry.increment(unreadable)) {
    auto below = folder / entry->path().filename();
    if (isShelf(*entry)) {
      auto more = borrowed(below);
      found.insert(found.end(), more.begin(), more.end());
    } else if (isBorrowed(below)) {
      found.push_back(below.own);
    }
  }
  return found;
}

// An installation of the agent's has the same files and links within the project, but none to the user's packages.
bool isBorrower(const Pair& folder) {
  std::error_code unreadable;
  if (!fs::is_directory(fs::symlink_status(folder.own, unreadable))) return false;
  for (fs::directory_iterator entry(folder.own, unreadable), end; entry != end; entry.increment(unreadable)) {
    auto below = folder / entry->path().filename();
    if (isShelf(*entry) && isBorrower(below)) return true;
    if (entry->is_symlink(unreadable) && fs::read_symlink(below.own, unreadable) == below.original) return true;
  }
  return false;
}

void fill(const Pair& folder) {
  std::error_code failed;  // then the agent installs what it needs
  fs::create_directory(folder.own, failed);
  if (!fs::is_directory(fs::symlink_status(folder.own, failed))) return;  // a link may lead to the user's
  for (fs::directory_iterator entry(folder.original, failed), end; entry != end; entry.increment(failed)) {
    auto below = folder / entry->path().filename();
    if (isShelf(*entry)) {
      fill(below);
    } else if (below.own.filename().native().starts_with('.') || isThere(below.own)) {
      continue;  // the books, stores and caches of those who install
    } else if (entry->is_regular_file(failed) && isCopied(below.original)) {
      fs::copy_file(below.original, below.own, failed);
    } else {
      fs::create_symlink(linkFor(below), below.own, failed);
    }
  }
}

void borrow(const Pair& folder) {
  std::error_code failed;
  fs::create_directories(folder.own, failed);
  Descriptor hiding(::open((folder.own / hidingFile).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
  bool isHidden = hiding ? bool(files::writeAll(hiding.number(), "*\n")) : errno == EEXIST;
  // What an agent builds would take the place of what the user has built, and pass for it.
  if (isHidden && folder.own.filename() != buildFolder) fill(folder);
}

void giveBack(const Pair& folder) {
  auto found = borrowed(folder);
  if (found.empty()) return;
  std::error_code failed;  // the installation will tell
  for (const auto& path : found) {
    fs::remove(path, failed);
    for (auto shelf = path.parent_path(); shelf != folder.own && fs::remove(shelf, failed);)
      shelf = shelf.parent_path();
  }
  bool isEmpty = std::distance(fs::directory_iterator(folder.own, failed), {}) == 1;
  if (isEmpty && fs::remove(folder.own / hidingFile, failed)) fs::remove(folder.own, failed);
}

// None of those is among them in which git knows a file.
std::vector<std::string> ignoredAmong(const Context& context, const fs::path& source,
                                      const std::vector<fs::path>& folders) {
  std::string input;
  for (const auto& folder : folders) input += folder.native() + '\0';
  auto ignored = gitRun(context, source, {"check-ignore", "-z", "--stdin"}, {}, input).output;
  auto names = listedNames(ignored);
  return {names.begin(), names.end()};
}

// Nothing when git can't tell.
std::optional<bool> manifestsDiffer(const Context& context, const GitFolder& folder, std::string revisions) {
  std::vector<std::string> arguments{"diff", "--name-only", "-z", "--ignore-submodules", std::move(revisions), "--"};
  // Git compares such patterns several times as fast as exact ones.
  for (const auto* manifest : dependencyManifests) arguments.push_back(fmt::format("*{}", manifest));
  auto changed = gitRun(context, folder, std::move(arguments));
  if (!changed.succeeded()) return {};
  auto files = listedNames(changed.output);
  return std::any_of(files.begin(), files.end(),
                     [](auto file) { return text::isOneOf(file.substr(file.rfind('/') + 1), dependencyManifests); });
}

std::string commandIn(const fs::path& folder) {
  auto has = [&](const char* name) { return fileExists(folder / name); };
  if (has("package.json")) return fmt::format("{} install", detectNodePM(folder));
  if (has("go.mod")) return "go mod download";
  if (has("Cargo.toml")) return "cargo fetch";
  return has("requirements.txt") ? "pip install -r requirements.txt" : "";
}

}  // namespace

bool hasIgnoredWork(const Context& context, const fs::path& worktree) {
  auto listed =
      gitRun(context, worktree, {"ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--directory"});
  // Hooks that git ignores are an installation's.
  auto hooks = gitAnswer(context, worktree, {"config", "--get", "core.hooksPath"}).value_or("") + "/";
  auto isMadeAgain = [&](std::string_view path) {
    if (hooks.starts_with(path) || path.starts_with(hooks)) return true;
    auto names = text::split(path, "/");
    return std::any_of(names.begin(), names.end(), [](auto name) {
      return text::isOneOf(name, dependencyFolders) || text::isOneOf(name, madeByTools);
    });
  };
  auto ignored = listedNames(listed.output);
  return !listed.succeeded() || !std::all_of(ignored.begin(), ignored.end(), isMadeAgain);
}

GitFiles gitFilesIn(const fs::path& folder) {
  GitFiles found;
  walk(folder, [&](const fs::path& parent, std::string_view name) {
    std::error_code unreadable;
    bool isPipe = name.starts_with(".git") && fs::is_fifo(fs::symlink_status(folder / parent / name, unreadable));
    if (isPipe) found.pipes.push_back(parent / name);
    if (!isPipe && name == ".git" && !parent.empty()) found.repositories.push_back(parent);
    return name != ".git";
  });
  return found;
}

fs::path projectIn(const Context& context, const fs::path& workspace, const fs::path& worktree) {
  std::error_code unreadable;
  auto part = fs::relative(workspace, checkoutOf(context, workspace), unreadable);
  if (unreadable || part.empty() || *part.begin() == "." || *part.begin() == "..") return worktree;
  return fs::is_directory(fs::symlink_status(worktree / part, unreadable)) ? worktree / part : worktree;
}

LentFolders ignoredDepsOf(const Context& context, const fs::path& workspace) {
  LentFolders lent{checkoutOf(context, workspace), {}};
  auto folders = dependenciesIn(lent.checkout);
  std::erase_if(folders, [&](const auto& folder) { return !dirExists(lent.checkout / folder); });
  if (folders.empty()) return lent;
  for (auto& folder : ignoredAmong(context, lent.checkout, folders)) lent.folders.emplace_back(std::move(folder));
  return lent;
}

void linkIgnoredDeps(const LentFolders& lent, const fs::path& worktree) {
  for (const auto& folder : lent.folders) {
    Pair pair{lent.checkout, lent.checkout / folder, worktree / folder};
    if (leadsOut(worktree, folder.parent_path())) continue;
    if (isPythonEnvironment(pair.original)) {
      if (!isThere(pair.own)) lendPythonEnvironment(lent.checkout, worktree, folder);
    } else if (!isThere(pair.own) || isBorrower(pair)) {
      borrow(pair);
    }
  }
}

bool dependencyManifestsDifferFromBase(const Context& context, const fs::path& source, const std::string& base) {
  return manifestsDiffer(context, openFolder(context, source), baseRevision(context, source, base)).value_or(true);
}

InstallCommand installCommandFor(const Context& context, const fs::path& source, const fs::path& worktree) {
  auto project = projectIn(context, source, worktree);
  auto line = commandIn(project);
  if (!line.empty() || project == worktree) return {std::move(line), std::move(project)};
  return {commandIn(worktree), worktree};
}

ShellOutcome prepareWorktreeDependencies(const Context& context, const fs::path& source, const fs::path& worktree,
                                         const InstallCommand& command) {
  auto checkout = checkoutOf(context, source);
  for (const auto& folder : dependenciesIn(worktree)) {
    if (!isPythonEnvironment(worktree / folder)) giveBack({checkout, checkout / folder, worktree / folder});
  }
  return runShellCommand(context, command.folder, command.line);
}

bool manifestChangedOnBranch(const Context& context, const fs::path& worktree, const std::string& base) {
  return manifestsDiffer(context, {worktree}, base + "...HEAD").value_or(false);
}

}  // namespace pelora::agents
