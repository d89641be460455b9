#include "agents/repositories/clones.h"

#include <algorithm>

#include "agents/repositories/branch_lists.h"
#include "agents/repositories/repositories.h"
#include "agents/repositories/repository_slug.h"
#include "agents/repositories/revisions.h"
#include "base/keyed_locks.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

struct Step {
  std::string_view command, work;
};
constexpr Step cloning{"git clone", "repository clone"}, fetching{"git fetch", "repository refresh"},
    findingDefault{"git remote set-head", "repository default-branch refresh"};

bool isTimeUp(const Context& operation) { return operation.ended() && operation.cause().is(errors::timedOut); }

Failure failed(const Context& operation, const Step& step, std::string_view why) {
  if (!isTimeUp(operation)) return fail("{} failed: {}", step.command, why);
  return fail(errors::timedOut, "{} timed out; check the connection or credentials and retry", step.work);
}

// A full commit number, which `git clone --branch` doesn't take.
bool isCommitNumber(std::string_view name) {
  return name.size() >= 40 && std::ranges::all_of(name, [](char each) { return text::hexDigit(each) >= 0; });
}

bool isRepository(const fs::path& folder) { return isThere(folder / ".git"); }

// Clones into a draft folder, and renames that when it is complete: what a killed git leaves would pass for a
// repository. Each draft has a name of its own, as the git of a killed bridge may still be writing.
Result<> make(const Context& operation, const Clone& clone, const fs::path& folder, const std::string& branch) {
  auto place = TRY(TemporaryFolder::make(Draft::prefix, folder.parent_path()));
  auto draft = place.path() / folder.filename();
  std::error_code failure;
  bool isFree = !fs::exists(folder, failure) || fs::is_empty(folder, failure);
  std::vector<std::string> arguments{"clone", "--quiet", "--origin", "origin"};  // the user may prefer another name
  bool isNamed = !branch.empty() && branch != defaultBranch && !isCommitNumber(branch);
  if (isNamed) arguments.insert(arguments.end(), {"--branch", branch});
  arguments.insert(arguments.end(), {"--", clone.url, isFree ? draft : folder});  // git won't write among other files
  auto cloned = gitRun(operation, folder.parent_path(), std::move(arguments), clone.credentials);
  if (cloned.succeeded()) {
    fs::rename(draft, folder, failure);
    if (failure) cloned.status = fail("{}: {}", folder.string(), text::lower(failure.message()));
  }
  if (!cloned.succeeded()) return failed(operation, cloning, clone.words(cloned));
  return {};
}

Result<> refreshRepoRemoteHead(const Context& operation, const Clone& clone, const fs::path& folder) {
  auto renewed = gitRun(operation, folder, {"remote", "set-head", "origin", "--auto"}, clone.credentials);
  if (renewed.succeeded()) return {};
  if (isTimeUp(operation)) return failed(operation, findingDefault, {});
  if (operation.ended()) {
    return fail("repository default-branch refresh was cancelled; retry when the repository is available");
  }
  // The remote has no default branch any more. Without "--no-deref" this would delete the former one.
  auto cleared = gitRun(Context().within(5s), folder, {"update-ref", "--no-deref", "-d", "refs/remotes/origin/HEAD"});
  if (!cleared.succeeded()) return fail("clear stale repository default branch: {}", gitWords(cleared));
  return {};
}

// Whether somebody has committed here what the remote doesn't have, be it in other commits ("Squash and merge"), and
// never had: a branch may have been rewritten there.
bool hasOwnWork(const Context& context, const fs::path& folder, const std::string& remote, const std::string& own) {
  auto answer = [&](std::vector<std::string> question) {
    return gitAnswer(context, folder, std::move(question)).value_or("");
  };
  return answer({"merge-base", "--fork-point", remote, own}) != own &&
         answer({"merge-tree", "--write-tree", remote, own}) != answer({"rev-parse", remote + "^{tree}"});
}

// Overwrites no ignored file either, as git would by default.
Result<> checkOut(const Context& context, const Clone& clone, const fs::path& folder, const std::string& branch) {
  auto change = [&](std::vector<std::string> to, std::string_view failure) -> Result<> {
    to.insert(to.begin(), {"switch", "--quiet", "--no-overwrite-ignore"});
    auto done = gitRun(context, folder, std::move(to), clone.credentials);  // for files that it keeps there
    if (done.succeeded()) return {};
    return fail(inTheWay, "{}: {}", failure, clone.words(done));
  };
  TRY(keepDetachedCommits(context, folder));
  TRY(change({"--guess", branch}, fmt::format("git checkout {} failed", branch)));
  const auto remote = "origin/" + branch, own = TRY(commitOf(context, folder, "HEAD"));
  const auto failure = clone.follows
                           ? fmt::format("git reset --hard {} failed", remote)
                           : fmt::format("git pull --ff-only {} failed (local branch may have diverged)", branch);
  if (!isAncestor(context, folder, own, remote)) {
    if (hasOwnWork(context, folder, remote, own)) {
      if (clone.follows) return {};  // the user may have merged a run's branch there
      return fail(inTheWay, "{}: it has commits that {} lacks", failure, remote);
    }
    TRY(keepCommit(context, folder, branch, own));
  }
  return change({"--no-track", "-C", branch, remote}, failure);  // the user may push it elsewhere
}

Result<> update(const Context& operation, const IsCheckoutBusy& isCheckoutBusy, const Clone& clone,
                const fs::path& folder, std::string branch) {
  // The user's settings may include tags in what is pruned, and so those that no remote has.
  auto fetched =
      gitRun(operation, folder, {"fetch", "--quiet", "--all", "--prune", "--no-prune-tags"}, clone.credentials);
  if (!fetched.succeeded()) return failed(operation, fetching, clone.words(fetched));
  TRY(refreshRepoRemoteHead(operation, clone, folder));
  if (branch == defaultBranch || (branch.empty() && clone.follows)) {
    auto known = TRY(listRemoteBranches(operation, folder));
    if (known.defaultBranch.empty() && !known.names.empty()) return fail("the repository names no default branch");
    branch = known.defaultBranch;
  }
  if (branch.empty()) return {};
  TRY(checkBranchName(operation, folder, branch));
  bool isOther = !resolveStartPoint(operation, folder, branch) && !TRY(commitOf(operation, folder, branch)).empty();
  if (isOther) return {};
  if (clone.follows && TRY(commitOf(operation, folder, "refs/remotes/origin/" + branch)).empty()) {
    return fail("the repository has no branch {}: somebody may have deleted it, as after a merge", branch);
  }
  if (isCheckoutBusy(folder)) return fail(inTheWay, "git checkout {} failed: an agent is at work there", branch);
  return checkOut(uninterrupted(operation), clone, folder, branch);
}

// Agents get copies of them: their sandbox may have no network. What somebody has committed there stays checked out,
// and a clone is also of use without them.
void updateSubmodules(const Context& context, const Clone& clone, const fs::path& folder) {
  if (!isThere(folder / ".gitmodules")) return;
  // After one whose clone was cut off, git would give up each time.
  (void)gitRun(context, folder,
               {"submodule", "--quiet", "foreach", "--recursive", "git rev-parse --verify HEAD >/dev/null || rm .git"});
  auto updated = gitRun(context, folder,
                        {"-c", "merge.ff=only", "submodule", "--quiet", "update", "--init", "--recursive", "--merge"},
                        clone.credentials);
  if (updated.succeeded()) return;
  logLine(fmt::format("submodules of {}: {}", folder.string(), sanitizeCodeAgentGitDiagnostic(gitWords(updated))));
}

}  // namespace

Result<fs::path> upToDate(const Context& context, const IsCheckoutBusy& isCheckoutBusy, const Clone& clone,
                          const std::string& branch) {
  static KeyedLocks<std::string> locks;  // by repository
  auto held = locks.take(context, repoSlug(clone.url));
  if (!held) return failed(context, isRepository(clone.root / clone.name) ? fetching : cloning, held.error().text());
  files::removeLeftovers(clone.root, Draft::prefix);
  auto folder = cloneFolder(context, clone.root, clone.name, clone.url);
  TRY(isRepository(folder) ? update(context, isCheckoutBusy, clone, folder, branch)
                           : make(context, clone, folder, branch));
  if (!isCheckoutBusy(folder)) updateSubmodules(context, clone, folder);
  return folder;
}

Finished fetchFrom(const Context& context, const fs::path& repository, const std::string& remote,
                   const Variables& credentials) {
  return gitRun(context, repository, {"fetch", "--quiet", "--no-prune", "--no-prune-tags", remote}, credentials);
}

Finished pushLargeFiles(const Context& context, const fs::path& repository, const std::string& remote,
                        const std::string& branch, const Variables& credentials) {
  auto common = gitAnswer(context, repository, {"rev-parse", "--git-common-dir"});
  bool hasSome = common && dirExists(repository / *common / "lfs" / "objects");
  if (!hasSome) return {.status = ExitStatus{.code = 0}};
  return gitRun(context, repository, {"lfs", "push", remote, branch}, credentials);
}

}  // namespace pelora::agents
