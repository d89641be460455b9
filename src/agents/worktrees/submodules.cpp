#include "agents/worktrees/submodules.h"

#include "agents/repositories/git_command.h"
#include "agents/repositories/git_settings.h"
#include "agents/repositories/revisions.h"
#include "agents/worktrees/dependencies.h"
#include "agents/worktrees/worktrees.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::string_view keptCommits = "refs/pelora-agent/kept/";

// Whether the commit is at the submodule's remote, or the run's base has it.
bool isPublished(const Context& context, const RunRecord& run, const fs::path& worktree, const fs::path& module,
                 const std::string& commit) {
  auto named = fmt::format("{}:{}", baseOf(context, worktree, run), module.string());
  if (gitAnswer(context, worktree, {"rev-parse", std::move(named)}).value_or("") == commit) return true;
  auto own = gitAnswer(context, worktree / module, {"rev-list", "--max-count=1", commit, "--not", "--remotes"});
  return own && own->empty();
}

bool isIncomplete(const Context& context, const fs::path& module, const std::string& commit) {
  constexpr int fatal = 128;
  auto looked = gitRun(context, module, {"rev-list", "--objects", "--quiet", commit});
  return looked.status && looked.status->code == fatal;
}

// What git must know of a submodule to read it and to reach its remotes.
const SettingNames copiedSettings = {{"core", coreFormat},
                                     {"extensions", "objectformat partialclone"},
                                     {"remote", "fetch partialclonefilter promisor pushurl url"}};

Result<> copySubmodule(const Context& context, const Copy& module, const fs::path& worktrees) {
  const auto& [users, own] = module;
  if (!isThere(users / ".git")) return fail("it isn't checked out");
  auto commit = TRY(gitAnswer(context, own.parent_path(), {"rev-parse", ":./" + own.filename().string()}));
  TRY(gitAnswer(context, users, {"cat-file", "-e", commit + "^{commit}"}));  // or gigabytes are copied for nothing
  auto original = users / TRY(gitAnswer(context, users, {"rev-parse", "--git-common-dir"}));
  auto published = TRY(
      gitAnswer(context, users, {"for-each-ref", "--format=%(objectname) %(refname)", "refs/remotes", "refs/tags"}));
  auto place = TRY(TemporaryFolder::make(Draft::prefix, worktrees));
  const auto draft = place.path() / own.filename(), git = draft / ".git";
  std::error_code failed;
  for (const auto* folder : {"objects", "refs"}) fs::create_directories(git / folder, failed);
  if (!copyFiles(context, {module}, {{original / "objects", git / "objects"}})) return fail("there is no room");
  fs::copy_file(original / "shallow", git / "shallow", failed);  // if it has its last commits only
  TRY(files::replace(git / "packed-refs", published.empty() ? "" : published + "\n", 0644));
  TRY(files::replace(git / "config", settingsAmong(context, original / "config", copiedSettings), 0644));
  TRY(files::replace(git / "HEAD", commit + "\n", 0644));
  auto folder = openFolder(context, draft);
  folder.settings.insert(folder.settings.end(), {"-c", "lfs.storage=" + (original / "lfs").string()});
  TRY(checkOutFiles(context, folder, users, {{"GIT_NO_LAZY_FETCH", "1"}}));  // there may be no network
  fs::rename(draft, own, failed);                                            // only in the place of an empty folder
  return failed ? Result<>(fail("{}", failed.message())) : Result<>();
}

// All that are checked out once `prepare` has had them.
std::vector<fs::path> submodulesIn(const Context& context, const fs::path& worktree,
                                   const std::function<void(const fs::path& module)>& prepare) {
  constexpr std::size_t most = 1000;  // an agent may have left links that lead round in circles
  std::vector<fs::path> modules;
  auto addFrom = [&](const fs::path& within) {
    auto listed = gitRun(context, worktree / within, {"ls-files", "-z", "--stage"}).output;
    for (const auto& path : submodulesAmong(listedNames(listed))) {
      prepare(within / path);
      bool isOwn = isThere(worktree / within / path / ".git") && !leadsOut(worktree, within / path);
      if (isOwn) modules.push_back(within / path);
    }
  };
  addFrom("");
  for (std::size_t i = 0; i < std::min(modules.size(), most); ++i) addFrom(fs::path(modules[i]));
  return modules;
}

}  // namespace

std::vector<fs::path> submodulesIn(const Context& context, const fs::path& worktree) {
  return submodulesIn(context, worktree, [](const fs::path&) {});
}

std::vector<fs::path> checkOutSubmodules(const Context& context, const fs::path& checkout, const fs::path& worktree) {
  std::vector<fs::path> missing;
  submodulesIn(context, worktree, [&](const fs::path& module) {
    std::error_code none;
    bool isEmpty = fs::is_empty(worktree / module, none) && !none && !leadsOut(worktree, module);
    if (isEmpty && !copySubmodule(context, {checkout / module, worktree / module}, worktree.parent_path())) {
      missing.push_back(module);
    }
  });
  return missing;
}

std::vector<fs::path> submodulesAmong(const std::vector<std::string_view>& entries) {
  std::vector<fs::path> modules;
  for (auto entry : entries) {  // "160000 <commit> 0\t<path>"
    if (entry.starts_with("160000 ")) modules.emplace_back(entry.substr(entry.find('\t') + 1));
  }
  return modules;
}

bool hasHiddenCommits(const Context& context, const fs::path& worktree) {
  auto stored = gitAnswer(context, worktree, {"rev-parse", "--git-path", "modules"});
  if (!stored || dirExists(worktree / *stored)) return true;
  const auto modules = submodulesIn(context, worktree);
  return std::ranges::any_of(modules, [&](const fs::path& module) {
    auto others =
        gitAnswer(context, worktree / module,
                  {"rev-list", "--max-count=1", "--exclude=refs/tags/*", "--all", "--not", "HEAD", "--remotes"});
    return !others || !others->empty();
  });
}

Result<std::vector<fs::path>> submodulesChangedBy(const Context& context, const RunRecord& run) {
  auto range = fmt::format("{}...refs/heads/{}", baseOf(context, run.workspace, run), run.branch);
  auto changed = gitRun(context, run.workspace, {"diff", "--raw", "-z", "--no-renames", std::move(range), "--"});
  TRY(successOf(changed));
  auto entries = listedNames(changed.output);  // ":000000 160000 <commit> <commit> A", and then the path
  std::vector<fs::path> modules;
  for (std::size_t i = 0; i + 1 < entries.size(); i += 2) {
    if (entries[i].substr(std::min(entries[i].size(), std::size_t(8))).starts_with("160000 ")) {
      modules.emplace_back(entries[i + 1]);
    }
  }
  return modules;
}

Result<std::vector<fs::path>> unpublishedSubmodules(const Context& context, const RunRecord& run) {
  const fs::path worktree = run.worktreeDir;
  std::vector<fs::path> modules;
  for (const auto& module : TRY(submodulesChangedBy(context, run))) {
    if (!isThere(worktree / module / ".git")) continue;  // so nobody has worked there
    auto named = fmt::format("refs/heads/{}:{}", run.branch, module.string());
    auto commit = gitAnswer(context, run.workspace, {"rev-parse", std::move(named)}).value_or("");
    if (!commit.empty() && !isPublished(context, run, worktree, module, commit)) modules.push_back(module);
  }
  return modules;
}

Result<> keepSubmoduleCommits(const Context& context, const RunRecord& run, const fs::path& worktree) {
  auto checkout = checkoutOf(context, run.workspace);
  Result<> all;
  for (const auto& module : submodulesIn(context, worktree)) {
    auto commit = commitOf(context, worktree / module, "HEAD");
    if (!commit && context.ended()) return fail(commit.error());
    if (!commit || commit->empty()) continue;  // what an agent has broken has none
    if (isPublished(context, run, worktree, module, *commit)) continue;
    bool isOwn = isThere(checkout / module / ".git");
    auto keeper = isOwn ? checkout / module : checkout;
    removeReferences(context, keeper, keptCommits,
                     [&](const std::string& name) { return !isReferenced(context, keeper, name); });
    if (gitRun(context, keeper, {"cat-file", "-e", *commit}).succeeded()) continue;
    std::vector<std::string> fetch{"fetch", "--quiet", "--no-tags", "--no-write-fetch-head"};
    if (!isOwn) fetch.emplace_back("--update-shallow");  // it may have its last commits only
    fetch.insert(fetch.end(), {worktree / module, fmt::format("HEAD:{}{}/{}", keptCommits, run.id, *commit)});
    auto kept = gitAnswer(context, keeper, std::move(fetch));
    if (!kept && isIncomplete(context, worktree / module, *commit)) {
      all = fail(incompleteSubmodule, "the agent's commits in {} can't be kept: parts of that repository are missing",
                 module.string());
      continue;
    }
    TRY_IN("keep commits of " + module.string(), kept);
  }
  return all;
}

}  // namespace pelora::agents
