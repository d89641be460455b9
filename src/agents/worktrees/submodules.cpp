#include "agents/worktrees/submodules.h"

#include "agents/repositories/git_command.h"
#include "agents/repositories/revisions.h"
#include "base/paths.h"

namespace pelora::agents {

std::vector<fs::path> submodulesIn(const Context& context, const fs::path& worktree) {
  auto listed = gitRun(context, worktree, {"ls-files", "-z", "--stage"}).output;  // "160000 <commit> 0\t<path>"
  std::vector<fs::path> modules;
  for (auto entry : listedNames(listed)) {
    if (!entry.starts_with("160000 ")) continue;
    fs::path path = entry.substr(entry.find('\t') + 1);
    if (isThere(worktree / path / ".git")) modules.push_back(std::move(path));
  }
  return modules;
}

bool hasSubmodules(const Context& context, const fs::path& worktree) {
  auto stored = gitAnswer(context, worktree, {"rev-parse", "--git-path", "modules"});
  return !stored || dirExists(worktree / *stored) || !submodulesIn(context, worktree).empty();
}

Result<> keepSubmoduleCommits(const Context& context, const RunRecord& run, const fs::path& worktree) {
  auto checkout = checkoutOf(context, run.workspace);
  for (const auto& module : submodulesIn(context, worktree)) {
    auto commit = commitOf(context, worktree / module, "HEAD");
    if (!commit && context.ended()) return fail(commit.error());
    if (!commit || commit->empty()) continue;  // what an agent has broken has none
    bool isOwn = isThere(checkout / module / ".git");
    auto keeper = isOwn ? checkout / module : checkout;
    if (gitRun(context, keeper, {"cat-file", "-e", *commit}).succeeded()) continue;
    std::vector<std::string> fetch{"fetch", "--quiet", "--no-tags", "--no-write-fetch-head", "--no-recurse-submodules"};
    if (!isOwn) fetch.push_back("--update-shallow");  // it may have its last commits only
    fetch.insert(fetch.end(), {worktree / module, fmt::format("HEAD:refs/pelora-agent/kept/{}/{}", run.id, *commit)});
    TRY_IN("keep commits of " + module.string(), gitAnswer(context, keeper, std::move(fetch)));
  }
  return {};
}

}  // namespace pelora::agents
