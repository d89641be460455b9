/*
 * Finds the submodules that are checked out in a worktree and keeps their commits in the checkout
 * that the run's workspace belongs to. keepSubmoduleCommits goes through what submodulesIn lists
 * and stops at the first module that fails. hasSubmodules is a cautious question: in doubt it says
 * yes.
 */
#include "agents/runs/submodules.h"

#include "agents/managed/git_command.h"
#include "agents/runs/revisions.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

std::vector<fs::path> submodulesIn(const Context& context, const fs::path& worktree) {
  auto listed = gitRun(context, worktree, {"ls-files", "-z", "--stage"}).output;  // "160000 <commit> 0\t<path>"
  std::vector<fs::path> modules;
  // With -z git ends entries with a NUL and leaves paths unquoted. The view needs its length of 1,
  // as "\0" alone would make an empty one.
  for (auto entry : text::split(listed, std::string_view("\0", 1))) {
    if (!entry.starts_with("160000 ")) continue;
    fs::path path = entry.substr(entry.find('\t') + 1);
    if (isThere(worktree / path / ".git")) modules.push_back(std::move(path));
  }
  return modules;
}

bool hasSubmodules(const Context& context, const fs::path& worktree) {
  // If git answers with an absolute path, `/` drops the worktree before it.
  auto stored = gitAnswer(context, worktree, {"rev-parse", "--git-path", "modules"});
  return !stored || dirExists(worktree / *stored) || !submodulesIn(context, worktree).empty();
}

Result<> keepSubmoduleCommits(const Context& context, const RunRecord& run, const fs::path& worktree) {
  auto checkout = checkoutOf(context, run.workspace);
  for (const auto& module : submodulesIn(context, worktree)) {
    auto commit = TRY(commitOf(context, worktree / module, "HEAD"));
    auto keeper = isThere(checkout / module / ".git") ? checkout / module : checkout;
    if (commit.empty() || gitRun(context, keeper, {"cat-file", "-e", commit}).succeeded()) continue;
    // The ref protects the commits from git's garbage collection.
    TRY_IN("keep commits of " + module.string(),
           gitAnswer(context, keeper,
                     {"fetch", "--quiet", "--no-tags", "--no-write-fetch-head", "--no-recurse-submodules",
                      worktree / module, fmt::format("HEAD:refs/pelora-agent/kept/{}/{}", run.id, commit)}));
  }
  return {};
}

}  // namespace pelora::agents
