#include "agents/runs/dependencies.h"

#include <fcntl.h>

#include <array>
#include <functional>

#include "agents/managed/git_command.h"
#include "agents/runs/gate_commands.h"
#include "agents/runs/revisions.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::array dependencyFolders = {"node_modules", "vendor", "target", ".venv", "venv"};
constexpr auto hidingFile = ".gitignore";  // hides a folder from git, and itself, when it says "*"
constexpr std::array dependencyManifests = {"package.json",   "pnpm-lock.yaml",  "yarn.lock",  "package-lock.json",
                                            "go.mod",         "go.sum",          "Cargo.toml", "Cargo.lock",
                                            "pyproject.toml", "requirements.txt"};

// Shows `look` the folders and links below `root`, and whatever is called ".git". Enters folders if it says so.
using Look = std::function<bool(const fs::path& parent, std::string_view name)>;
void walk(const fs::path& root, const Look& look, const fs::path& parent = {}) {
  std::error_code unreadable;
  for (fs::directory_iterator entry(root / parent, unreadable), end; entry != end; entry.increment(unreadable)) {
    std::string_view name = entry->path().native();  // taken apart by hand: there are many of these
    name.remove_prefix(name.rfind('/') + 1);
    bool isLink = entry->is_symlink(unreadable);
    if (!isLink && name != ".git" && !entry->is_directory(unreadable)) continue;
    if (look(parent, name) && !isLink) walk(root, look, parent / name);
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

// The folder's links to what the user's has under the same names.
std::vector<fs::path> borrowed(const fs::path& folder, const fs::path& original) {
  std::vector<fs::path> links;
  std::error_code unreadable;
  if (!fs::is_directory(fs::symlink_status(folder, unreadable))) return links;
  for (fs::directory_iterator entry(folder, unreadable), end; entry != end; entry.increment(unreadable)) {
    auto target = fs::read_symlink(entry->path(), unreadable);
    if (!unreadable && target == original / entry->path().filename()) links.push_back(entry->path());
    unreadable.clear();
  }
  return links;
}

void borrow(const fs::path& original, const fs::path& folder) {
  std::error_code failed;  // then the agent installs what it needs
  fs::create_directories(folder, failed);
  Descriptor hiding(::open((folder / hidingFile).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
  if (hiding ? !files::writeAll(hiding.number(), "*\n") : errno != EEXIST) return;
  for (fs::directory_iterator entry(original, failed), end; entry != end; entry.increment(failed)) {
    auto name = entry->path().filename();
    // Hidden files are the books of those who install, and would be written by way of a link.
    bool isBook = name.native().starts_with('.') && !entry->is_directory(failed);
    if (!isBook) fs::create_symlink(entry->path(), folder / name, failed);
  }
}

void giveBack(const fs::path& folder, const fs::path& original) {
  auto links = borrowed(folder, original);
  if (links.empty()) return;
  std::error_code failed;  // the installation will tell
  for (const auto& link : links) fs::remove(link, failed);
  bool isEmpty = std::distance(fs::directory_iterator(folder, failed), {}) == 1;
  if (isEmpty && fs::remove(folder / hidingFile, failed)) fs::remove(folder, failed);
}

// None of those is among them in which git knows a file.
std::vector<std::string> ignoredAmong(const Context& context, const fs::path& source,
                                      const std::vector<fs::path>& folders) {
  std::string input;
  for (const auto& folder : folders) input += folder.native() + '\0';
  auto ignored = gitRun(context, source, {"check-ignore", "-z", "--stdin"}, {}, input).output;
  std::vector<std::string> names;
  for (auto name : text::split(ignored, std::string_view("\0", 1))) names.emplace_back(name);
  return names;
}

// Between the base branch and the files as they are, or the last commit. When git can't tell, the first counts as a
// difference and the second as none.
bool manifestsDiffer(const Context& context, const fs::path& folder, const std::string& base,
                     std::string_view until = {}) {
  auto revisions = baseRevision(context, folder, base).append(until);
  std::vector<std::string> arguments{"diff", "--name-only", "-z", "--ignore-submodules", std::move(revisions), "--"};
  // Git compares such patterns several times as fast as exact ones.
  for (const auto* manifest : dependencyManifests) arguments.push_back(fmt::format("*{}", manifest));
  auto changed = gitAnswer(context, folder, std::move(arguments));
  if (!changed) return until.empty();
  auto files = text::split(*changed, std::string_view("\0", 1));
  return std::any_of(files.begin(), files.end(),
                     [](auto file) { return text::isOneOf(file.substr(file.rfind('/') + 1), dependencyManifests); });
}

std::string installCommandFor(const fs::path& worktree) {
  auto has = [&](const char* name) { return fileExists(worktree / name); };
  if (has("package.json")) return fmt::format("{} install", detectNodePM(worktree));
  if (has("go.mod")) return "go mod download";
  if (has("Cargo.toml")) return "cargo fetch";
  return has("requirements.txt") ? "pip install -r requirements.txt" : "";
}

}  // namespace

std::vector<fs::path> repositoriesIn(const fs::path& folder) {
  std::vector<fs::path> found;
  walk(folder, [&](const fs::path& parent, std::string_view name) {
    if (name == ".git" && !parent.empty()) found.push_back(parent);
    return name != ".git";
  });
  return found;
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
    auto original = lent.checkout / folder, own = worktree / folder;
    if (leadsOut(worktree, folder.parent_path()) || (isThere(own) && borrowed(own, original).empty())) continue;
    borrow(original, own);
  }
}

bool dependencyManifestsDifferFromBase(const Context& context, const fs::path& source, const std::string& base) {
  return manifestsDiffer(context, source, base);
}

Installation prepareWorktreeDependencies(const Context& context, const fs::path& source, const fs::path& worktree) {
  auto checkout = checkoutOf(context, source);
  for (const auto& folder : dependenciesIn(worktree)) giveBack(worktree / folder, checkout / folder);
  auto command = installCommandFor(worktree);
  if (command.empty()) return {};
  auto [output, ok] = runShellCommand(context, worktree, command);
  return {std::move(command), std::move(output), ok};
}

bool manifestChangedOnBranch(const Context& context, const fs::path& worktree, const std::string& base) {
  return manifestsDiffer(context, worktree, base, "...HEAD");
}

}  // namespace pelora::agents
