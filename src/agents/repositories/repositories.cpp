#include "agents/repositories/repositories.h"

#include <re2/re2.h>

#include "agents/repositories/git_command.h"
#include "agents/repositories/repository_slug.h"
#include "agents/repositories/revisions.h"
#include "base/text.h"
#include "bridge/diagnostic_text.h"

namespace pelora::agents {

namespace {

constexpr std::size_t longestURL = 500;

// Nobody is asked, neither in a terminal nor by way of a window.
const Variables unattended = {
    {"GIT_TERMINAL_PROMPT", "0"}, {"GCM_INTERACTIVE", "Never"}, {"SSH_ASKPASS_REQUIRE", "never"}, {"SSH_ASKPASS", ""}};

struct Step {
  std::string_view work, command;
};
constexpr Step cloning{"repository clone", "git clone failed"}, fetching{"repository refresh", "git fetch failed"};

bool isTimeUp(const Context& operation) { return operation.ended() && operation.cause().is(errors::timedOut); }

Failure failed(const Context& operation, const Step& step, std::string_view why) {
  if (!isTimeUp(operation)) return fail("{}: {}", step.command, why);
  return fail(errors::timedOut, "{} timed out; check the connection or credentials and retry", step.work);
}

bool isRepository(const fs::path& folder) {
  std::error_code unreadable;
  return fs::exists(folder / ".git", unreadable);
}

Result<> clone(const Context& operation, const std::string& url, const std::string& branch, const fs::path& folder) {
  auto cloned = gitClone(operation, url, branch, folder, unattended);
  if (!cloned.succeeded()) return failed(operation, cloning, gitWords(cloned));
  return {};
}

Result<> refreshRepoRemoteHead(const Context& context, const fs::path& clone) {
  if (gitRun(context, clone, {"remote", "set-head", "origin", "--auto"}, unattended).succeeded()) return {};
  if (isTimeUp(context)) {
    return fail(errors::timedOut,
                "repository default-branch refresh timed out; check the connection or credentials and retry");
  }
  if (context.ended()) {
    return fail("repository default-branch refresh was cancelled; retry when the repository is available");
  }
  // The remote names none any more. Without "--no-deref" the branch would go that was the default.
  auto cleared = gitRun(Context().within(5s), clone, {"update-ref", "--no-deref", "-d", "refs/remotes/origin/HEAD"});
  if (!cleared.succeeded()) return fail("clear stale repository default branch: {}", gitWords(cleared));
  return {};
}

}  // namespace

bool isCloneableGitURL(std::string_view url) {
  static const re2::RE2 cloneURLRe(R"(^(https://|http://|ssh://|git://|git@)[\w.@:/~+-]+$)");
  return url.size() <= longestURL && re2::RE2::PartialMatch(url, cloneURLRe);
}

std::string sanitizeCodeAgentGitDiagnostic(std::string text) {
  static const re2::RE2 gitDiagnosticURLRe(R"((?i)(?:https?|ssh|git)://[^\s'"]+)");
  re2::RE2::GlobalReplace(&text, gitDiagnosticURLRe, "[repository URL]");
  return sanitizeManagedDiagnostic(text);
}

Finished gitClone(const Context& context, const std::string& url, const std::string& branch, const fs::path& folder,
                  const Variables& overrides) {
  // The half that a git leaves that is ended would pass for a repository.
  auto draft = folder.parent_path() / fmt::format(".{}.new", repoSlug(url));
  std::error_code failure;
  fs::remove_all(draft, failure);
  bool isFree = !fs::exists(folder, failure) || fs::is_empty(folder, failure);
  std::vector<std::string> arguments{"clone", "--quiet", "--origin", "origin"};  // the user may prefer another name
  if (!branch.empty()) arguments.insert(arguments.end(), {"--branch", branch});
  arguments.insert(arguments.end(), {"--", url, isFree ? draft : folder});  // git won't write among other files
  auto cloned = gitRun(context, folder.parent_path(), std::move(arguments), overrides);
  if (cloned.succeeded()) {
    fs::rename(draft, folder, failure);
    if (failure) cloned.status = fail("{}: {}", folder.string(), text::lower(failure.message()));
  }
  fs::remove_all(draft, failure);
  return cloned;
}

Finished fetchAll(const Context& context, const fs::path& repository) {
  // Settings of the user may count tags among what is pruned, and so those that no remote has.
  return gitRun(context, repository, {"fetch", "--all", "--prune", "--no-prune-tags"}, unattended);
}

Result<fs::path> Repositories::cloneOrUpdateRepo(const Context& context, const std::string& url,
                                                 const std::string& branch) {
  return cloneOrUpdateRepoAt(context, url, branch, ownRoot(), repoSlug(url));
}

Result<fs::path> Repositories::cloneOrUpdateRepoInRoot(const Context& context, const std::string& url,
                                                       const std::string& branch, const fs::path& root) {
  return cloneOrUpdateRepoAt(context, url, branch, root, repoSlug(repoLastSegment(url)));
}

Result<fs::path> Repositories::cloneOrUpdateRepoAt(const Context& context, const std::string& url,
                                                   const std::string& branch, const fs::path& root,
                                                   const std::string& name) {
  if (!root.is_absolute()) return fail("the local repository folder must be an absolute path");
  auto operation = context.within(limit_);
  auto turn = repoOperationLock(url).take(operation);
  if (!turn) return failed(operation, isRepository(root / name) ? fetching : cloning, turn.error().text());
  TRY_IN("create repos dir", files::makeFolders(root, 0755));
  auto folder = cloneFolder(operation, root.lexically_normal(), name, url);
  TRY(isRepository(folder) ? update(operation, folder, branch) : clone(operation, url, branch, folder));
  return folder;
}

Result<> Repositories::update(const Context& operation, const fs::path& folder, const std::string& branch) const {
  auto fetched = fetchAll(operation, folder);
  if (!fetched.succeeded()) return failed(operation, fetching, gitWords(fetched));
  TRY(refreshRepoRemoteHead(operation, folder));
  if (branch.empty()) return {};
  TRY(checkBranchName(operation, folder, branch));
  if (isCheckoutBusy_(folder)) return fail("git checkout {} failed: an agent is at work there", branch);
  TRY(keepDetachedCommits(operation, folder));
  // Both would overwrite ignored files without a word.
  auto switched =
      gitRun(untilDone(operation), folder, {"switch", "--quiet", "--no-overwrite-ignore", branch}, unattended);
  if (!switched.succeeded()) return fail("git checkout {} failed: {}", branch, gitWords(switched));
  auto pulled = gitRun(untilDone(operation), folder,
                       {"merge", "--quiet", "--ff-only", "--no-overwrite-ignore", "@{upstream}"}, unattended);
  if (pulled.succeeded()) return {};
  return fail("git pull --ff-only {} failed (local branch may have diverged): {}", branch, gitWords(pulled));
}

Turns& Repositories::repoOperationLock(const std::string& url) {
  std::lock_guard lock(mutex_);
  return repoOperations_[repoSlug(url)];
}

}  // namespace pelora::agents
