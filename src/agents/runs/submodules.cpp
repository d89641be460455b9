#include "agents/runs/submodules.h"

#include "agents/managed/git_command.h"
#include "agents/runs/dependencies.h"
#include "agents/runs/revisions.h"
#include "base/paths.h"

namespace pelora::agents {

namespace {

// Those that are checked out, by their paths.
std::vector<fs::path> submodulesIn(const Context& context, const fs::path& worktree) {
  auto modules = repositoriesIn(worktree);
  std::erase_if(modules, [&](const fs::path& repository) {
    return !gitAnswer(context, worktree, {"ls-tree", "HEAD", "--", repository}).value_or("").starts_with("160000");
  });
  return modules;
}

}  // namespace

bool hasSubmodules(const Context& context, const fs::path& worktree) {
  auto stored = gitAnswer(context, worktree, {"rev-parse", "--git-path", "modules"});
  return !stored || dirExists(worktree / *stored) || !submodulesIn(context, worktree).empty();
}

Result<> keepSubmoduleCommits(const Context& context, const RunRecord& run, const fs::path& worktree) {
  auto checkout = checkoutOf(context, run.workspace);
  for (const auto& module : submodulesIn(context, worktree)) {
    auto commit = TRY(commitOf(context, worktree / module, "HEAD"));
    auto keeper = fs::exists(checkout / module / ".git") ? checkout / module : checkout;
    if (commit.empty() || gitRun(context, keeper, {"cat-file", "-e", commit}).succeeded()) continue;
    TRY_IN("keep commits of " + module.string(),
           gitAnswer(context, keeper,
                     {"fetch", "--quiet", "--no-tags", "--no-write-fetch-head", "--no-recurse-submodules",
                      worktree / module, fmt::format("HEAD:refs/pelora-agent/kept/{}/{}", run.id, commit)}));
  }
  return {};
}

}  // namespace pelora::agents
