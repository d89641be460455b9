#include "agents/sandbox/worktree_projection.h"

#include <algorithm>

#include "agents/access/turn_folder.h"
#include "agents/repositories/git_settings.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::size_t longestPointer = 64 << 10;

fs::path clean(const fs::path& path) {
  auto folder = path.lexically_normal();
  return folder.has_filename() ? folder : folder.parent_path();  // without a "/" at its end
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

// A clone may borrow objects from other repositories (`git clone --shared`), and these from others.
void showBorrowed(const fs::path& objects, std::vector<Mount>& mounts) {
  const auto places = files::read(objects / "info/alternates", longestPointer).value_or("");
  for (auto line : text::split(places, "\n")) {
    const auto place = clean(objects / line);
    auto isSame = [&](const Mount& mount) { return mount.target == place; };
    // The list comes along with a clone from a share or an archive, and may name any folder.
    bool isStore = place.filename() == "objects" && fileExists(place.parent_path() / "HEAD");
    if (line.empty() || !isStore || std::any_of(mounts.begin(), mounts.end(), isSame)) continue;
    mounts.push_back({place, place, true});
    showBorrowed(place, mounts);
  }
}

}  // namespace

Result<WorktreeProjection> projectWorktree(const Config& config, const Context& context, const fs::path& worktree) {
  const auto pointer = worktree / ".git";
  if (!isThere(pointer)) return fail("not a git worktree: {}", worktree.string());
  const auto head = TRY(headOf(context, worktree));
  const auto common = clean(head.commonFolder);
  if (!isWithin(head.ownFolder, common)) {
    return fail("worktree git dir {} is outside common git dir {}", head.ownFolder.string(), common.string());
  }

  WorktreeProjection shown;
  shown.own.emplace(TRY_IN("create container git overlay", makeToolFolder(config)));
  // Git may see another owner of the files there.
  shown.variables = {
      {"GIT_CONFIG_COUNT", "1"}, {"GIT_CONFIG_KEY_0", "safe.directory"}, {"GIT_CONFIG_VALUE_0", worktree}};
  auto& mounts = shown.mounts = {{worktree, worktree}, {common, common, true}};
  if (fileExists(pointer)) mounts.push_back({pointer, pointer, true});
  for (const auto& file : settingsFiles(common)) {
    auto overlay = shown.own->path() / std::to_string(mounts.size());
    auto settings = settingsAmong(context, common / file, shownSettings);
    TRY_IN("write container git overlay", files::create(overlay, settings, 0644));
    mounts.push_back({overlay, common / file, true});
  }
  if (dirExists(common / "modules")) {  // submodules of the user's checkout have such settings, too
    auto overlay = shown.own->path() / "modules";
    TRY_IN("create container git overlay", files::makeFolders(overlay, 0755));
    mounts.push_back({overlay, common / "modules", true});
  }
  showBorrowed(common / "objects", mounts);
  return shown;
}

}  // namespace pelora::agents
