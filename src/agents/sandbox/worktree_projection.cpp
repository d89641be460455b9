#include "agents/sandbox/worktree_projection.h"

#include <algorithm>

#include "agents/access/turn_folder.h"
#include "agents/repositories/git_settings.h"
#include "agents/worktrees/worktrees.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::size_t longestPointer = 64 << 10;

// The git folder of a worktree, and the one that all worktrees of its repository share.
struct GitFolders {
  fs::path own, common;
};

fs::path clean(const fs::path& path) {
  auto folder = path.lexically_normal();
  return folder.has_filename() ? folder : folder.parent_path();  // without a "/" at its end
}

Result<GitFolders> gitFoldersOf(const fs::path& worktree) {
  auto own = clean(TRY(gitFolderOf(worktree)));
  auto common = files::read(own / "commondir", longestPointer).value_or("");
  return GitFolders{own, clean(own / text::trim(common))};
}

// Settings that git needs to read the repository and its worktrees.
const SettingNames shownSettings = {{"core", coreFormat},
                                    {"extensions", "objectformat partialclone refstorage worktreeconfig"}};

// The settings files of the repository and its worktrees, as paths below the git folder.
std::vector<fs::path> settingsFiles(const fs::path& common) {
  std::vector<fs::path> found{"config"};
  if (isThere(common / "config.worktree")) found.push_back("config.worktree");
  std::error_code none;
  for (const auto& worktree : fs::directory_iterator(common / "worktrees", none)) {
    auto file = worktree.path() / "config.worktree";
    if (isThere(file)) found.push_back(file.lexically_relative(common));
  }
  return found;
}

// A clone may borrow objects from other repositories (`git clone --shared`), and these from others. Their paths are
// relative to the borrower's, so each is mounted where git will look for it in the container.
void showBorrowed(const fs::path& objects, const fs::path& shown, std::vector<Mount>& mounts) {
  const auto places = files::read(objects / "info/alternates", longestPointer).value_or("");
  for (auto line : text::split(places, "\n")) {
    const auto source = clean(objects / line), target = clean(shown / line);
    auto isSame = [&](const Mount& mount) { return mount.target == target; };
    if (line.empty() || !dirExists(source) || std::any_of(mounts.begin(), mounts.end(), isSame)) continue;
    mounts.push_back({source, target, true});
    showBorrowed(source, target, mounts);
  }
}

}  // namespace

Result<WorktreeProjection> projectWorktree(const Config& config, const Context& context, const fs::path& worktree) {
  const std::string files = WorktreeProjection::folder, pointer = files + "/.git";
  std::error_code missing;
  auto status = fs::status(worktree / ".git", missing);
  if (!fs::exists(status)) return fail("not a git worktree: {}", worktree.string());
  bool isLinked = !fs::is_directory(status);
  auto git = isLinked ? TRY(gitFoldersOf(worktree)) : GitFolders{worktree / ".git", worktree / ".git"};
  auto inside = git.own.lexically_relative(git.common);
  if (inside.empty() || *inside.begin() == "..") {
    return fail("worktree git dir {} is outside common git dir {}", git.own.string(), git.common.string());
  }

  auto own = TRY_IN("create container git overlay", makeToolFolder(config));
  const fs::path history = isLinked ? "/repo-git" : pointer;
  WorktreeProjection mounts{
      .mounts = {{worktree, files}, {git.common, history, true}},
      // Git may see another owner of the files there.
      .variables = {{"GIT_CONFIG_COUNT", "1"}, {"GIT_CONFIG_KEY_0", "safe.directory"}, {"GIT_CONFIG_VALUE_0", files}}};
  auto show = [&](const std::string& content, const fs::path& place) -> Result<> {
    auto file = own.path() / std::to_string(mounts.mounts.size());
    TRY_IN("write container git overlay", files::create(file, content, 0644));
    mounts.mounts.push_back({file, place, true});
    return {};
  };
  for (const auto& file : settingsFiles(git.common)) {
    TRY(show(settingsAmong(context, git.common / file, shownSettings), history / file));
  }
  if (isLinked) TRY(show(fmt::format("gitdir: {}\n", (history / inside).lexically_normal().string()), pointer));
  if (fs::exists(git.common / "modules", missing)) {  // submodules of the user's checkout have such settings, too
    TRY_IN("create container git overlay", files::makeFolders(own.path() / "modules", 0755));
    mounts.mounts.push_back({own.path() / "modules", history / "modules", true});
  }
  showBorrowed(git.common / "objects", history / "objects", mounts.mounts);
  mounts.own.emplace(std::move(own));
  return mounts;
}

}  // namespace pelora::agents
