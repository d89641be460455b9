#include "agents/runs/dependencies.h"

#include <array>

#include "agents/managed/git_command.h"
#include "agents/runs/gate_commands.h"
#include "agents/runs/revisions.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::array dependencyFolders = {"node_modules", "vendor", "target", ".venv", "venv"};
constexpr std::array dependencyManifests = {"package.json",   "pnpm-lock.yaml",  "yarn.lock",  "package-lock.json",
                                            "go.mod",         "go.sum",          "Cargo.toml", "Cargo.lock",
                                            "pyproject.toml", "requirements.txt"};

void walk(const fs::path& root, const fs::path& below, Landmarks& found) {
  std::error_code unreadable;
  for (fs::directory_iterator entry(root / below, unreadable), end; entry != end; entry.increment(unreadable)) {
    std::string_view name = entry->path().native();  // taken apart by hand: there are many of these
    name.remove_prefix(name.rfind('/') + 1);
    bool isLink = entry->is_symlink(unreadable);
    if (name == ".git") {
      if (!below.empty()) found.repositories.push_back(below);
    } else if (!isLink && !entry->is_directory(unreadable)) {
      continue;
    } else if (text::isOneOf(name, dependencyFolders)) {
      found.dependencies.push_back(below / name);
    } else if (!isLink) {
      walk(root, below / name, found);
    }
  }
}

bool isThere(const fs::path& path) {
  std::error_code unreadable;
  return fs::exists(fs::symlink_status(path, unreadable));
}

// Whether an agent has put a link there that leads somewhere else.
bool leadsOut(const fs::path& worktree, const fs::path& below) {
  std::error_code unreadable;
  auto place = fs::weakly_canonical(worktree, unreadable) / below / "";
  return fs::weakly_canonical(worktree / below, unreadable) / "" != place.lexically_normal();
}

// Those of the user's own sources that only bear such a name must not be written to by way of a link.
bool isTracked(const Context& context, const fs::path& source, const fs::path& folder) {
  auto files = gitAnswer(context, source, {"ls-files", "--", folder});
  return files && !files->empty();
}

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

Landmarks landmarksOf(const fs::path& folder) {
  Landmarks found;
  walk(folder, {}, found);
  return found;
}

std::vector<LentFolder> ignoredDepsOf(const Context& context, const fs::path& source) {
  auto folders = landmarksOf(source).dependencies;
  std::erase_if(folders, [&](const auto& folder) { return !dirExists(source / folder); });
  if (folders.empty()) return {};
  auto ignored = ignoredAmong(context, source, folders);
  std::vector<LentFolder> lent;
  for (auto& folder : folders) {
    bool isIgnored = text::isOneOf(folder.native(), ignored);
    if (isIgnored || !isTracked(context, source, folder)) lent.push_back({std::move(folder), isIgnored});
  }
  return lent;
}

std::vector<std::string> linkIgnoredDeps(const std::vector<LentFolder>& dependencies, const fs::path& source,
                                         const fs::path& worktree) {
  std::vector<std::string> hidden;
  for (const auto& [folder, isIgnored] : dependencies) {
    if (isThere(worktree / folder) || leadsOut(worktree, folder.parent_path())) continue;
    std::error_code failed;  // then the agent installs what it needs
    fs::create_directories((worktree / folder).parent_path(), failed);
    fs::create_directory_symlink(source / folder, worktree / folder, failed);
    // "node_modules/" means folders, and a link is none.
    if (isIgnored && !failed) hidden.push_back("/" + folder.string());
  }
  return hidden;
}

std::vector<fs::path> borrowed(const std::vector<fs::path>& dependencies, const fs::path& source,
                               const fs::path& worktree) {
  std::vector<fs::path> links;
  for (const auto& folder : dependencies) {
    std::error_code isNoLink;
    if (fs::read_symlink(worktree / folder, isNoLink) == source / folder) links.push_back(folder);
  }
  return links;
}

bool dependencyManifestsDifferFromBase(const Context& context, const fs::path& source, const std::string& base) {
  return manifestsDiffer(context, source, base);
}

Installation prepareWorktreeDependencies(const Context& context, const fs::path& source, const fs::path& worktree) {
  for (const auto& link : borrowed(landmarksOf(worktree).dependencies, source, worktree)) {
    (void)files::remove(worktree / link);  // the installation will tell
  }
  auto command = installCommandFor(worktree);
  if (command.empty()) return {};
  auto [output, ok] = runShellCommand(context, worktree, command);
  return {std::move(command), std::move(output), ok};
}

bool manifestChangedOnBranch(const Context& context, const fs::path& worktree, const std::string& base) {
  return manifestsDiffer(context, worktree, base, "...HEAD");
}

}  // namespace pelora::agents
