#include "agents/runs/promote.h"

#include "agents/access/turn_folder.h"
#include "agents/repositories/branch_names.h"
#include "agents/repositories/clones.h"
#include "agents/repositories/git_command.h"
#include "agents/repositories/git_settings.h"
#include "agents/repositories/project_clones.h"
#include "agents/repositories/revisions.h"
#include "agents/runs/run_changes.h"
#include "agents/runs/run_manifests.h"
#include "agents/worktrees/submodules.h"
#include "agents/worktrees/worktrees.h"
#include "base/paths.h"
#include "base/shell_command.h"
#include "base/text.h"
#include "bridge/diagnostic_text.h"
#include "http/message.h"
#include "http/replies.h"

namespace pelora::agents {

namespace {

struct PromoteReply {
  bool pushed = false;
  std::string error, branch, prURL;
  std::optional<std::string> compareURL;
  std::string warning;

  void members(auto&& json) {
    json("pushed", pushed);
    json("error", error, json::OmitEmpty);
    json("branch", branch, json::OmitEmpty);
    json("prURL", prURL, json::OmitEmpty);
    json("compareURL", compareURL, json::OmitEmpty);
    json("warning", warning, json::OmitEmpty);
  }
};

// The first address with `part` in it.
std::string firstHTTPURL(std::string_view text, std::string_view part = {}) {
  auto line = text::onOneLine(text);
  for (auto word : text::split(line, " ")) {
    bool isAddress = word.starts_with("http://") || word.starts_with("https://");
    if (isAddress && word.find(part) != word.npos) return std::string(word);
  }
  return {};
}

// The branch at origin into which the run's is to be merged: its base or, where origin has none of that name, the
// default branch.
std::string baseOfRequest(const Context& context, const RunRecord& run, const Variables& variables) {
  constexpr std::string_view remote = "origin/", pointer = "ref: refs/heads/";
  auto base = run.baseBranch.starts_with(remote) ? run.baseBranch.substr(remote.size()) : run.baseBranch;
  auto branch = "refs/heads/" + base;
  // Each look at origin may cost the user a touch of the key.
  auto usual = gitAnswer(context, run.workspace, {"symbolic-ref", "refs/remotes/origin/HEAD"}).value_or("");
  if (usual == "refs/remotes/origin/" + base) return base;
  auto listed = gitRun(context, run.workspace, {"ls-remote", "--symref", "origin", "HEAD", branch}, variables).output;
  auto head = listed.find(pointer);  // "ref: refs/heads/main\tHEAD"
  if (head == listed.npos || listed.find("\t" + branch + "\n") != listed.npos) return base;
  head += pointer.size();
  return listed.substr(head, listed.find('\t', head) - head);
}

// Commits of the base branch that no remote has are pushed along with the run's. The user may not expect that. To be
// called before the push.
std::string unpublishedCommits(const Context& context, const RunRecord& run) {
  auto count = gitAnswer(context, run.workspace, {"rev-list", "--count", run.startCommit, "--not", "--remotes"});
  if (!count || *count == "0") return {};
  return fmt::format("{} unpublished commit{} of {} went along", *count, *count == "1" ? "" : "s", run.baseBranch);
}

// Returns the address of the new pull request; empty when there is none. `gh` has git look at all files of its folder,
// and that would start programs that an agent has left in the user's: so it gets an empty folder.
std::string ghPRCreate(const Config& config, const Context& context, const RunRecord& run, const std::string& base) {
  auto folder = makeToolFolder(config);
  auto repository = gitAnswer(context, run.workspace, {"rev-parse", "--absolute-git-dir"});
  if (!folder || !repository) return {};
  Command create{.program = "gh",
                 .arguments = {"pr", "create", "--head", run.branch, "--fill"},
                 .folder = folder->path(),
                 .environment = Environment::ofThisProcess()};
  create.environment->set("GIT_DIR", *repository);
  create.environment->set("GIT_WORK_TREE", folder->path());
  if (!text::isBlank(base)) create.arguments.insert(create.arguments.end(), {"--base", base});
  auto finished = pelora::run(context, create);
  return finished.succeeded() ? firstHTTPURL(finished.output) : "";
}

// The repository's page. SSH may know its server by another name and port, so what that says of the new branch counts.
std::string pageOf(const std::string& origin, std::string_view branch, const std::string& said) {
  constexpr std::size_t longestScheme = 8;  // "https://"
  const auto page = remoteWebURL(origin), named = firstHTTPURL(said, branch.substr(branch.rfind('/') + 1));
  const auto path = page.find('/', longestScheme);
  if (named.empty() || path == page.npos) return page;
  return named.substr(0, named.find('/', longestScheme)) + page.substr(path);
}

// Commits the rest of the run's work: a discard after the push would delete it.
Result<> commitRest(Bridge& bridge, const Context& context, const RunRegistry& runs, AgentRun& run) {
  auto record = run.record();
  const fs::path folder = record.worktreeDir;
  if (!dirExists(folder) || !dirExists(record.workspace)) return {};  // promote() tells of a project that has moved
  if (!branchInRebase(context, folder).empty()) return fail("a rebase is under way in {}", folder.string());
  if (isOwnWorktree(*bridge.config(), folder)) {
    auto last = runs.lastIn(folder);
    bool isLast = !last || last->id == run.id;
    // What a later run has left on another branch is that one's.
    if (!isLast && gitCurrentBranch(context, folder).value_or("") != record.branch) return {};
    TRY(collectChanges(bridge, context.within(collectingTime), run, [](std::string_view) {}));
    return persistRunManifest(*bridge.config(), run.record());
  }
  // In the checkout, changes may be the user's own, unless the run has failed to commit its work.
  if (record.state != RunState::error || TRY(uncommittedChanges(context, folder, true)).empty()) return {};
  return fail("there are uncommitted changes in {}; commit or stash them first", folder.string());
}

// Copies commits that the agent has made in submodules into the user's own. Fails with the commands by which the user
// can publish them unless others have them already.
Result<> bringSubmodules(const Context& context, const RunRecord& run) {
  if (isWorktree(context, run, run.worktreeDir)) TRY(keepSubmoduleCommits(context, run, run.worktreeDir));
  const auto checkout = checkoutOf(context, run.workspace);
  const auto unpublished = TRY(unpublishedSubmodules(context, run));
  std::string commands;
  for (const auto& module : TRY(submodulesChangedBy(context, run))) {
    const auto users = checkout / module;
    if (!isThere(users / ".git") && std::ranges::find(unpublished, module) != unpublished.end()) {
      return fail("the branch changes the submodule {}, which isn't checked out in {}", module.string(),
                  checkout.string());
    }
    auto named = fmt::format("refs/heads/{}:{}", run.branch, module.string());
    auto commit = gitAnswer(context, checkout, {"rev-parse", std::move(named)}).value_or("");
    auto remotes = gitAnswer(context, users, {"for-each-ref", "--contains", commit, "refs/remotes"});
    if (!remotes || !remotes->empty()) continue;
    commands +=
        fmt::format("\ngit -C {} push origin {}:refs/heads/{}", text::quote(users.string()), commit, run.branch);
  }
  if (commands.empty()) return {};
  return fail("no remote has what the branch needs of its submodules. To publish that:{}", commands);
}

// Agents amend and squash commits that are published already. The branch is replaced at origin if nobody else has
// pushed to it since the last promotion. The commit of that one is in a setting, which git deletes with the branch.
Finished push(const Context& context, const RunRecord& run, const std::string& remote, const Variables& variables) {
  const fs::path repository = run.workspace;
  const auto setting = fmt::format("branch.{}.pelora-promoted", run.branch), branch = "refs/heads/" + run.branch;
  const auto commit = commitOf(context, repository, branch).value_or("");
  const auto earlier = gitAnswer(context, repository, {"config", "--get", setting}).value_or("");
  auto has = [&](const std::string& place) {
    return !place.empty() && isAncestor(context, repository, earlier, place);
  };
  if (auto sent = pushLargeFiles(context, repository, remote, run.branch, variables); !sent.succeeded()) return sent;
  bool isRewritten = !earlier.empty() && has(run.branchStart) && !has(branch);
  // Full names: a branch may be called "+main", and settings of the repository could map a short name to another one.
  const std::vector<std::string> plain{"push", "-u", remote, fmt::format("{0}:{0}", branch)};
  auto replacing = plain;
  replacing.push_back(fmt::format("--force-with-lease={}:{}", branch, earlier));
  auto pushed = gitRun(context, repository, isRewritten ? replacing : plain, variables);
  if (isRewritten && !pushed.succeeded()) pushed = gitRun(context, repository, plain, variables);
  if (pushed.succeeded())
    orLog(context, "git config", changeSettings(context, repository, {"--replace-all", setting, commit}));
  return pushed;
}

// Pushes from the user's own repository: files in the worktree, such as hooks, may be the agent's.
PromoteReply promote(Bridge& bridge, const Context& context, const RunRecord& run) {
  const fs::path repository = run.workspace;
  // Who has the project itself as origin names the own fork there.
  auto remote = gitAnswer(context, repository, {"config", "--get", "remote.pushDefault"}).value_or("origin");
  auto origin = gitAnswer(context, repository, {"remote", "get-url", remote});
  if (!origin && !gitAnswer(context, repository, {"rev-parse", "--git-dir"})) {
    return {.error =
                fmt::format("the run's repository isn't at {0} any more. If you have moved it, lead there from its "
                            "old place (ln -s NEW_PLACE {1}), and promote again",
                            run.workspace, shellQuoted(run.workspace))};
  }
  const auto byHand = fmt::format("; in {}, `git merge {}` brings the changes", run.workspace, run.branch);
  if (!origin || origin->empty()) {
    return {.error = fmt::format("no '{}' remote is configured to push to{}", remote, byHand)};
  }
  if (auto brought = bringSubmodules(context, run); !brought) return {.error = brought.error().text()};
  bool isUsers = run.account == accountOf(*bridge.config());
  auto signIn = isUsers ? signInFor(context, bridge, repository) : Variables();
  const auto variables = signIn.value_or(Variables());
  auto warning = unpublishedCommits(context, run);
  auto pushed = push(context, run, remote, variables);
  if (!pushed.succeeded()) {
    auto said = gitWords(pushed), why = signIn ? "" : fmt::format(" ({})", signIn.error().text());
    if (said.find("[remote rejected]") != said.npos) why += byHand;  // it may take no other branches
    if (said.find("[rejected]") != said.npos) {
      return {
          .error = fmt::format(
              "git push failed: {1} has commits on {0} that this branch lacks: somebody else's, or those that the "
              "agent has rewritten. To bring both together, run `git switch {0} && git pull --no-rebase {1} {0}` in "
              "{2}, and promote again",
              run.branch, remote, run.folder())};
    }
    return {.error = "git push failed: " + sanitizeManagedDiagnostic(said) + why};
  }
  auto base = baseOfRequest(context, run, variables);
  PromoteReply reply{.pushed = true,
                     .branch = run.branch,
                     .prURL = ghPRCreate(*bridge.config(), context, run, base),
                     .warning = std::move(warning)};
  if (reply.prURL.empty())
    reply.compareURL = compareURL(pageOf(*origin, run.branch, gitWords(pushed)), base, run.branch);
  return reply;
}

void handlePromote(Bridge& bridge, RunRegistry& runs, http::Request& request, http::ResponseWriter& reply) {
  auto run = findRequestedRun(request, reply, runs, accountOf(*bridge.config()));
  if (!run) return;
  (void)run->awaitStop(request.context);
  auto held = run->lifecycle.take(request.context);
  if (!held) return;  // the client has left
  auto record = run->record();
  if (record.running()) return http::writeError(reply, 400, "run is still in progress");
  if (record.isAsk() || record.worktreeDir.empty() || record.branch.empty()) {
    return http::writeError(reply, 400, "run has no branch to promote");
  }
  if (runs.isFolderBusy(record)) return http::writeError(reply, 400, "another run is still at work on the branch");
  if (isProtectedBranch(record.branch)) return http::writeError(reply, 400, "refusing to push a protected branch");
  if (auto committed = commitRest(bridge, request.context.detached(), runs, *run); !committed) {
    auto why = fmt::format("not all of the run's work is committed: {}", committed.error().text());
    return http::writeJSON(reply, 200, PromoteReply{.error = std::move(why)});
  }
  http::writeJSON(reply, 200, promote(bridge, request.context, run->record()));
}

}  // namespace

void addPromoteRoute(Room& room, Bridge& bridge, RunRegistry& runs) {
  auto promote = [&](auto& request, auto& reply) { handlePromote(bridge, runs, request, reply); };
  room.answer("POST", "/code-agent/promote", promote);
}

std::string remoteWebURL(std::string_view remote) {
  remote = text::trim(remote);
  if (remote.ends_with(".git")) remote.remove_suffix(4);
  for (std::string_view scheme : {"ssh://", "http://", "https://"}) {
    if (!remote.starts_with(scheme)) continue;
    remote.remove_prefix(scheme.size());
    auto host = remote.substr(0, remote.find('/'));
    if (auto at = host.rfind('@'); at != host.npos) remote.remove_prefix(at + 1);
    return fmt::format("https://{}", remote);
  }
  auto at = remote.find('@'), colon = remote.find(':');
  if (at == remote.npos || at == 0 || colon == remote.npos || colon < at || remote.find('/') < colon) return {};
  auto path = remote.substr(colon + 1);
  if (path.starts_with('/')) path.remove_prefix(1);
  return fmt::format("https://{}/{}", remote.substr(at + 1, colon - at - 1), path);
}

std::string compareURL(const std::string& web, std::string_view base, std::string_view branch) {
  if (web.empty()) return {};
  // "fix/#12" would end the address.
  auto range = text::replaceAll(http::percentEncode(fmt::format("{}...{}", base, branch)), "%2F", "/");
  if (web.find("gitlab.") != web.npos) return fmt::format("{}/-/compare/{}", web, range);
  return fmt::format("{}/compare/{}?expand=1", web, range);
}

}  // namespace pelora::agents
