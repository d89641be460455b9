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
    auto name = entry->path().filename();
    bool isLink = entry->is_symlink(unreadable);
    if (name == ".git") {
      if (!below.empty()) found.repositories.push_back(below);
    } else if (text::isOneOf(name.native(), dependencyFolders) && (isLink || entry->is_directory(unreadable))) {
      found.dependencies.push_back(below / name);
    } else if (!isLink && entry->is_directory(unreadable)) {
      walk(root, below / name, found);
    }
  }
}

bool isThere(const fs::path& path) {
  std::error_code unreadable;
  return fs::exists(fs::symlink_status(path, unreadable));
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

// Between the base branch and the files as they are, or the last commit.
Result<std::string> changedManifests(const Context& context, const fs::path& folder, const std::string& base,
                                     std::string_view until = {}) {
  auto revisions = baseRevision(context, folder, base).append(until);
  std::vector<std::string> arguments{"diff", "--name-only", std::move(revisions), "--"};
  for (const auto* manifest : dependencyManifests) arguments.push_back(fmt::format(":(glob)**/{}", manifest));
  return gitAnswer(context, folder, std::move(arguments));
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

std::vector<std::string> linkIgnoredDeps(const Context& context, const fs::path& source, const fs::path& worktree) {
  auto missing = landmarksOf(source).dependencies;
  std::erase_if(missing, [&](const auto& folder) { return !dirExists(source / folder) || isThere(worktree / folder); });
  if (missing.empty()) return {};
  auto ignored = ignoredAmong(context, source, missing);
  std::vector<std::string> hidden;
  for (const auto& folder : missing) {
    bool isIgnored = text::isOneOf(folder.native(), ignored);
    if (!isIgnored && isTracked(context, source, folder)) continue;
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

Installation prepareWorktreeDependencies(const Context& context, const fs::path& source, const fs::path& worktree,
                                         const std::string& base) {
  if (worktree == source) return {};  // the user's own folder has its own
  auto changed = changedManifests(context, source, base);
  if (changed && changed->empty()) return {};
  for (const auto& link : borrowed(landmarksOf(worktree).dependencies, source, worktree)) {
    (void)files::remove(worktree / link);  // the installation will tell
  }
  auto command = installCommandFor(worktree);
  if (command.empty()) return {};
  auto [output, ok] = runShellCommand(context, worktree, command);
  return {std::move(command), std::move(output), ok};
}

bool manifestChangedOnBranch(const Context& context, const fs::path& worktree, const std::string& base) {
  auto changed = changedManifests(context, worktree, base, "...HEAD");
  return changed && !changed->empty();
}

}  // namespace pelora::agents
