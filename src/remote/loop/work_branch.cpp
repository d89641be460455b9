#include "remote/loop/work_branch.h"

#include "agents/cli/cli_errors.h"
#include "agents/repositories/branch_names.h"
#include "agents/repositories/clones.h"
#include "agents/repositories/git_command.h"
#include "agents/repositories/project_clones.h"
#include "agents/repositories/repositories.h"
#include "agents/repositories/revisions.h"
#include "agents/worktrees/submodules.h"
#include "agents/worktrees/worktrees.h"

namespace pelora::remote {

namespace {

constexpr Duration longestPush = 180s;
constexpr std::size_t longestName = 255;

bool isSafeName(std::string_view branch) {
  auto isPlain = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) != 0; };
  auto isAllowed = [&](char c) { return isPlain(c) || std::string_view("._/-").find(c) != std::string_view::npos; };
  return branch.size() <= longestName && isPlain(branch.front()) && std::ranges::all_of(branch, isAllowed) &&
         branch.find("..") == branch.npos;
}

std::string notesOf(const agents::WorkPhase& phase) {
  return fmt::format("refs/pelora-agent/phases/{}-{}", phase.tenantID, phase.runID);
}

// What this piece of work has brought to its branch, or was about to: all builds, and reviews of these alone.
std::string pushedNote(const CodeAgentLocalLoopRun& phase, std::string_view commit) {
  return fmt::format("{}/pushed/{}", notesOf(phase.id()), commit);
}

std::string deliveredNote(const agents::RunRecord& run) {
  return fmt::format("{}/told/{}", notesOf(run.build.phase), run.build.phase.kind);
}

Variables wayTo(const Context& context, const CodeAgentLocalLoopRun& phase) {
  return agents::wayTo(context, text::trimmed(phase.repoURL));
}

// The commit at which the work branch stands at origin; empty if there is none.
Result<std::string> publishedWork(const Context& context, const fs::path& clone, const CodeAgentLocalLoopRun& phase) {
  const auto branch = "refs/heads/" + text::trimmed(phase.workBranch);
  auto listed = agents::gitAnswer(context, clone, {"ls-remote", "origin", branch}, wayTo(context, phase));
  if (listed) return listed->substr(0, listed->find('\t'));
  auto why = "git ls-remote: " + agents::sanitizeCodeAgentGitDiagnostic(listed.error().text());
  return fail(agents::withKindOfWords(Error(std::move(why))));
}

// Whether it has only what earlier phases of the same work have pushed, and the base: hosts merge that into the branch
// when somebody presses a button. Of a merge, "--cc" tells just what neither side has.
bool isReplaceable(const Context& context, const fs::path& repository, const CodeAgentLocalLoopRun& phase,
                   const std::string& commit) {
  auto othersChanges = agents::gitRun(context, repository,
                                      {"log", "--format=", "--cc", "--no-textconv", "--ignore-submodules=none", commit,
                                       "--not", publishedBase(phase), "--glob=" + pushedNote(phase, "*")});
  return othersChanges.succeeded() && text::isBlank(othersChanges.output);
}

// With a commit that lies on this machine alone, nobody else could check the branch out.
Result<> checkSubmodules(const Context& context, const agents::RunRecord& run) {
  auto modules = TRY(agents::unpublishedSubmodules(context, run));
  if (modules.empty()) return {};
  const auto name = modules.front().string();
  logLine(fmt::format("[local-loop] {} needs a commit that no remote has: git -C {} push origin HEAD:refs/heads/{}",
                      run.id, text::quote((fs::path(run.worktreeDir) / name).string()), run.branch));
  return fail(
      "the agent has committed changes in the submodule {}, and no remote has them: publish them from this device, as "
      "its log tells, and start the phase again",
      name);
}

}  // namespace

Result<> localLoopValidBranch(std::string_view branch) {
  branch = text::trim(branch);
  if (branch.empty()) return fail("the run has no work branch");
  if (agents::isProtectedBranch(branch)) return fail("refusing to push to the protected branch {}", branch);
  if (!isSafeName(branch)) return fail("the work branch name is not safe: {}", branch);
  return {};
}

std::string publishedBase(const CodeAgentLocalLoopRun& phase) {
  return "refs/remotes/origin/" + (text::isBlank(phase.baseBranch) ? "HEAD" : text::trimmed(phase.baseBranch));
}

Result<> checkWorkBranchIsFree(const Context& context, const fs::path& clone, const CodeAgentLocalLoopRun& phase) {
  const auto published = TRY(publishedWork(context, clone, phase));
  if (published.empty() || isReplaceable(context, clone, phase, published)) return {};
  return fail(
      "{} has other work already, maybe of another device. Merge what you want to keep, then delete the branch and "
      "start this step again",
      text::trim(phase.workBranch));
}

Result<std::string> resultOf(const Context& context, const agents::RunRecord& run) {
  const fs::path repository = run.workspace;
  // The base itself may have moved since, to this very result.
  auto base = run.startCommit.empty() ? agents::baseOf(context, repository, run) : run.startCommit;
  auto branch = "refs/heads/" + run.branch;
  auto count = TRY(agents::gitAnswer(context, repository, {"rev-list", "--count", base + ".." + branch}));
  bool isReviewed = run.build.phase.kind == "review" && run.state == agents::RunState::done;
  return count == "0" && !isReviewed ? "" : agents::commitOf(context, repository, branch);
}

// From the clone: what lies in the run's worktree, such as settings, may be its agent's.
Result<> pushToWorkBranch(const Context& context, const agents::RunRecord& run, const std::string& commit,
                          const CodeAgentLocalLoopRun& phase) {
  const auto pushing = context.within(longestPush);
  const fs::path repository = run.workspace;
  const auto branch = text::trimmed(phase.workBranch), target = "refs/heads/" + branch;
  const auto way = wayTo(pushing, phase);
  const bool isBuild = phase.kind == "build";
  TRY(localLoopValidBranch(branch));
  TRY(checkSubmodules(pushing, run));
  if (isBuild || isReplaceable(pushing, repository, phase, run.startCommit))
    TRY(agents::gitAnswer(pushing, repository, {"update-ref", pushedNote(phase, commit), commit}));

  std::string replaced;  // the commit that must still stand there, if any
  if (isBuild) {
    replaced = TRY(publishedWork(pushing, repository, phase));
    if (!replaced.empty() && !isReplaceable(pushing, repository, phase, replaced)) replaced.clear();
  } else if (commit == run.startCommit) {
    replaced = commit;  // a review that has changed nothing brings back no branch that was deleted meanwhile
  }
  std::vector<std::string> push{"push", "origin", fmt::format("{}:{}", commit, target)};
  if (!replaced.empty()) push.push_back(fmt::format("--force-with-lease={}:{}", target, replaced));
  auto pushed = agents::pushLargeFiles(pushing, repository, "origin", run.branch, way);
  if (pushed.succeeded()) pushed = agents::gitRun(pushing, repository, std::move(push), way);
  auto words = agents::sanitizeCodeAgentGitDiagnostic(agents::gitWords(pushed));
  const bool wasDeleted = !isBuild && words.find("[new branch]") != words.npos;
  if (wasDeleted) {
    return fail(
        "somebody has deleted {0} during the review, as after a merge. There is a new {0} now, with what the review "
        "has changed: merge that, too, or delete it",
        branch);
  }
  if (pushed.succeeded()) return {};
  if (words.find("[rejected]") != words.npos) {
    const bool isGone = !isBuild && publishedWork(pushing, repository, phase).value_or("?").empty();
    if (isGone) {
      return fail("somebody has deleted {} during the review, as after a merge. It had found nothing to change",
                  branch);
    }
    return fail("git push {} failed: somebody else has changed that branch. {}", branch,
                isBuild ? "The result is kept on this device: merge what you want of that branch, delete it, and start "
                          "this step again"
                        : "Start this step again, and it looks at that, too");
  }
  return fail(agents::withKindOfWords(Error(fmt::format("git push {} failed: {}", branch, text::trim(words)))));
}

void noteDelivered(const Context& context, const agents::RunRecord& run, const std::string& commit) {
  orLog(Context(), "[local-loop] note a result",
        agents::gitAnswer(context, run.workspace, {"update-ref", deliveredNote(run), commit}));
}

bool isDelivered(const Context& context, const agents::RunRecord& run, const std::string& commit) {
  return agents::commitOf(context, run.workspace, deliveredNote(run)).value_or("") == commit;
}

}  // namespace pelora::remote
