/*
 * Resolves and checks the names of branches and commits by asking git, and keeps commits alive
 * through references of its own. Branch names are expanded to full reference names, so that git
 * can't take them for a shorthand or an option. checkBranchName and commitOf tell git's "no", exit
 * status 1, from a git that failed, while isAncestor and isReferenced answer false for both.
 * keepDetachedCommits finds the commit of a detached HEAD and has keepCommit write the reference.
 */
#include "agents/repositories/revisions.h"

#include "agents/repositories/branch_names.h"
#include "agents/repositories/git_command.h"
#include "base/text.h"
#include "base/times.h"
#include "bridge/logs.h"

namespace pelora::agents {

Result<> checkBranchName(const Context& context, const fs::path& repository, std::string_view branch) {
  if (text::isBlank(branch)) return fail("a thread worktree needs a branch name");
  // With the full name, since git takes "@{-1}" for the previous branch.
  auto checked = gitRun(context, repository, {"check-ref-format", fmt::format("refs/heads/{}", branch)});
  // Status 1 is git's verdict on the name. Any other failure goes on to successOf, so that a
  // broken git isn't reported as a bad name.
  bool isRefused = checked.status && checked.status->code == 1;
  // Beside a branch "refs/heads/main", "main" would be ambiguous.
  if (isRefused || !isRevisionName(branch) || branch.starts_with("refs/"))
    return fail("branch name {} is not valid", text::quote(branch));
  return successOf(checked);
}

Result<std::string> commitOf(const Context& context, const fs::path& repository, const std::string& name) {
  // "^{commit}" leads from an annotated tag to its commit, and finds nothing for objects such as a
  // file's contents.
  auto found = gitRun(context, repository, {"rev-parse", "--verify", "--quiet", name + "^{commit}"});
  return found.status && found.status->code == 1 ? "" : answerOf(found);
}

Result<std::string> resolveStartPoint(const Context& context, const fs::path& repository, const std::string& base) {
  auto name = text::trimmed(base);
  if (name.empty()) return fail("a thread worktree needs a base branch");
  const std::array places = {"refs/heads/" + name, "refs/remotes/origin/" + name};
  auto found = gitAnswer(context, repository, {"for-each-ref", "--format=%(refname)", places[0], places[1]});
  // Goes by the order of `places`, not that of git's answer: a local "main" wins over the one of
  // origin.
  for (const auto& place : places) {
    // The answer has those below it, too: "refs/heads/main/…".
    if (found && text::isOneOf(place, text::split(*found, "\n"))) return place;
  }
  return fail("base branch {} was not found locally or on origin", text::quote(name));
}

std::string baseRevision(const Context& context, const fs::path& repository, const std::string& base) {
  auto branch = resolveStartPoint(context, repository, base);
  if (branch) return *branch;
  return isRevisionName(base) ? base : "refs/heads/" + base;  // which git won't find, and takes for no option
}

bool isAncestor(const Context& context, const fs::path& repository, const std::string& earlier,
                const std::string& later) {
  // A commit counts as its own ancestor.
  return gitRun(context, repository, {"merge-base", "--is-ancestor", earlier, later}).succeeded().has_value();
}

bool isReferenced(const Context& context, const fs::path& repository, const std::string& commit) {
  // One match is enough, hence the count. References under lostCommits are outside these three
  // prefixes, so a commit that only keepCommit holds is not referenced. When git fails the answer
  // is false as well.
  auto found =
      gitAnswer(context, repository,
                {"for-each-ref", "--count=1", "--contains", commit, "refs/heads", "refs/remotes", "refs/tags"});
  return !found.value_or("").empty();
}

Result<> keepCommit(const Context& context, const fs::path& repository, std::string_view name,
                    const std::string& commit) {
  // For example "refs/pelora-agent/lost/1700000000/fix/<commit>". `name` must be fit for a part of
  // a reference. Keeping the same commit again in a later second adds another reference.
  auto reference = fmt::format("{}{}/{}/{}", lostCommits, Time::now().seconds(), name, commit);
  TRY_IN("keep earlier commits", gitAnswer(context, repository, {"update-ref", std::move(reference), commit}));
  return {};
}

void removeReferences(const Context& context, const fs::path& repository, std::string_view prefix,
                      const std::function<bool(const std::string& name)>& isNeeded) {
  const auto listed =
      gitAnswer(context, repository, {"for-each-ref", "--format=%(refname)", std::string(prefix)}).value_or("");
  // When the listing failed there is nothing to go through, and nothing is deleted. A deletion
  // that fails is logged, and the others still follow.
  for (auto line : text::split(listed, "\n")) {
    std::string name(line);
    if (!name.empty() && !isNeeded(name))
      orLog(context, "git update-ref", gitAnswer(context, repository, {"update-ref", "-d", name}));
  }
}

Result<> keepDetachedCommits(const Context& context, const fs::path& worktree) {
  // Git prints nothing for a detached HEAD. On a branch there is nothing to do, since the branch
  // holds the commits. Worktrees share such references with their repository, so the kept commit
  // outlasts the worktree's folder.
  if (!TRY(gitAnswer(context, worktree, {"branch", "--show-current"})).empty()) return {};
  auto commit = TRY(commitOf(context, worktree, "HEAD"));
  return commit.empty() ? Result<>() : keepCommit(context, worktree, worktree.filename().string(), commit);
}

}  // namespace pelora::agents
