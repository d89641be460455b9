#include "agents/worktrees/left_repositories.h"

#include <set>

#include "agents/repositories/git_settings.h"
#include "agents/worktrees/dependencies.h"
#include "base/paths.h"
#include "base/text.h"
#include "bridge/logs.h"

namespace pelora::agents {

namespace {

// What git must know to understand a repository and to reach its remotes.
const SettingNames harmless = {
    {"branch", "merge pushremote rebase remote"},
    {"core", coreFormat},
    {"extensions", "objectformat partialclone refstorage"},
    {"index", "sparse"},
    {"push", "default"},
    {"remote", "fetch partialclonefilter promisor pushdefault pushurl url"},
    {"submodule", "active url"},
    {"url", "insteadof pushinsteadof"},
    {"user", "email name"},
};

// Whether any program may write there. Other repositories outside of the worktree are the user's.
bool isForAnybody(const fs::path& path) {
  std::error_code none;
  return isWithin(path, fs::canonical(fs::temp_directory_path(none), none)) || isWithin(path, "/tmp") ||
         isWithin(path, "/var/tmp");
}

// Empty if there is no repository.
fs::path gitFolder(const Context& context, const fs::path& folder, const std::string& which) {
  auto told = gitAnswer(context.within(10s), folder, {"rev-parse", which});  // there may be pipes in place of files
  std::error_code missing;
  return told ? fs::canonical(folder / *told, missing) : fs::path();
}

// Git makes no links in its folders.
void removeWaysOut(const fs::path& gitFolder) {
  std::error_code none;
  std::vector<fs::path> links;
  fs::recursive_directory_iterator entry(gitFolder, fs::directory_options::skip_permission_denied, none);
  for (; entry != end(entry); entry.increment(none)) {
    if (entry->is_symlink(none)) links.push_back(entry->path());
  }
  for (const auto& link : links) orLog("a link in a repository", files::remove(link));
  orLog("borrowed objects", files::remove(gitFolder / "objects/info/alternates"));  // once no link leads there
}

}  // namespace

void disarmRepositories(const Context& context, const fs::path& worktree, const fs::path& project, bool isShutIn) {
  std::error_code none;
  for (auto folder = project; folder != worktree && isWithin(folder, worktree); folder = folder.parent_path()) {
    bool isRepository = isThere(folder / "HEAD") && isThere(folder / "objects") && isThere(folder / "refs");
    if (isRepository) orLog("repository in place of a project", files::remove(folder / "HEAD"));
  }
  const auto top = fs::canonical(worktree, none), users = gitFolder(context, top, "--git-common-dir");
  if (users.empty()) return;
  for (const auto& repository : gitFilesIn(top).repositories) {
    auto folder = top / repository, own = gitFolder(context, folder, "--absolute-git-dir");
    if (own.empty() || isWithin(own, users)) continue;
    if (!isWithin(own, top)) {
      if (isShutIn || isForAnybody(own)) orLog("repository from elsewhere", files::remove(folder / ".git"));
      continue;
    }
    auto shared = gitFolder(context, folder, "--git-common-dir");
    if (!isWithin(shared, top)) {
      orLog("repository that anybody can change", files::remove(own / "commondir"));
      shared = own;
    }
    for (const auto& place : std::set{own, shared}) {
      fs::permissions(place, fs::perms::owner_all, fs::perm_options::add, none);
      if (isShutIn) removeWaysOut(place);
    }
    auto config = shared / "config";
    auto settings =
        settingsAmong(context, config, harmless) + settingsAmong(context, own / "config.worktree", harmless);
    orLog("settings of " + folder.string(), files::replace(config, settings, 0644, files::Links::replace));
    fs::remove_all(shared / "hooks", none);
  }
}

}  // namespace pelora::agents
