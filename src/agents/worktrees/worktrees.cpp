#include "agents/worktrees/worktrees.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <mutex>

#include "agents/access/turn_folder.h"
#include "agents/repositories/git_command.h"
#include "agents/repositories/revisions.h"
#include "agents/worktrees/dependencies.h"
#include "agents/worktrees/lost_references.h"
#include "base/paths.h"
#include "base/product_settings.h"
#include "base/secrets.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::size_t longestPointer = 64 << 10;
constexpr auto fileSystemSettings = "git-settings", trustSettings = "git-worktrees";  // beside the worktrees

// Git takes a worktree for somebody else's where its repository is, as on a share. Whoever may use that may use this.
void trustWorktreesIn(const fs::path& folder) {
  static std::mutex oneAtATime;
  std::lock_guard lock(oneAtATime);
  std::string settings;
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator(folder, unreadable)) {
    if (!fileExists(entry.path() / ".git")) continue;
    auto path = text::replaceAll(text::replaceAll(entry.path().string(), "\\", "\\\\"), "\"", "\\\"");
    settings += fmt::format("[safe]\ndirectory = \"{}\"\n", path);
  }
  orLog("trust worktrees", files::replace(folder / trustSettings, settings, 0600));
}

// Moves files out of a new worktree's place: they may be somebody's work.
Result<> clearPlace(Bridge& bridge, const fs::path& place, const ReportProgress& report) {
  std::error_code failed;
  auto status = fs::symlink_status(place, failed);
  if (!fs::exists(status) || (fs::is_directory(status) && fs::is_empty(place, failed))) return {};
  auto lost = place.parent_path() / "lost";
  TRY(files::makeFolders(lost, 0755));
  auto kept = lost / fmt::format("{}-{}", place.filename().string(), randomHex(4));
  fs::rename(place, kept, failed);
  if (failed) return fail("{} is in the way: {}", place.string(), text::lower(failed.message()));
  auto told = fmt::format(
      "Earlier files in the worktree belong to another repository, as after a new clone. They are now in {}",
      kept.string());
  bridge.logf("[code-agent] {}", told);
  if (report) report(told);
  return {};
}

// The folder of the repository that has a subfolder for each worktree.
Result<fs::path> registrationsIn(const Context& context, const fs::path& repository) {
  if (repository.empty()) return fail("no repository is known");
  auto common = TRY(gitAnswer(context, repository, {"rev-parse", "--git-common-dir"}));
  std::error_code unreadable;
  return fs::weakly_canonical(repository / common / "worktrees", unreadable);
}

// The subfolder of a worktree; empty if the repository doesn't know it.
Result<fs::path> registrationOf(const Context& context, const fs::path& repository, const fs::path& worktree) {
  auto registrations = TRY(registrationsIn(context, repository));
  std::error_code unreadable;
  const auto place = fs::weakly_canonical(worktree, unreadable);
  fs::path moved;  // with all of the user's home, say
  for (const auto& entry : fs::directory_iterator(registrations, unreadable)) {
    const fs::path pointer = text::trimmed(files::read(entry.path() / "gitdir", longestPointer).value_or(""));
    const auto known = fs::weakly_canonical(pointer.parent_path(), unreadable);
    if (known == place) return entry.path();
    if (known.filename() == place.filename() && !isThere(known)) moved = entry.path();
  }
  return moved;
}

// Tools such as Git LFS write hooks into the folder that the settings name. Husky hides its ".husky/_" by a file that
// new worktrees lack, and the hooks would be committed with the agent's work.
void hideHooks(const Context& context, const fs::path& repository, const fs::path& worktree) {
  auto hooks = fs::path(gitAnswer(context, worktree, {"config", "--get", "core.hooksPath"}).value_or(""));
  if (hooks.empty() || !hooks.is_relative() || isThere(worktree / hooks)) return;
  auto hiding = files::read(checkoutOf(context, repository) / hooks / ".gitignore");
  if (!hiding || !files::makeFolders(worktree / hooks, 0755)) return;
  orLog("hide the folder of hooks", files::replace(worktree / hooks / ".gitignore", *hiding, 0644));
}

// Git writes notes in the place of large files that Git LFS doesn't download.
bool lacksLargeFiles(const Context& context, const fs::path& checkout) {
  const auto listed = gitRun(context, checkout, {"ls-files", "-z", ":(attr:filter=lfs)"}).output;
  return std::ranges::any_of(listedNames(listed), [&](std::string_view name) {
    constexpr std::size_t longestNote = 1 << 10;
    std::error_code none;
    return fs::file_size(checkout / name, none) < longestNote &&
           files::read(checkout / name).value_or("").starts_with("version https://git-lfs");
  });
}

Result<> addWorktree(const Config& config, const Context& context, const RunRecord& run, const fs::path& place,
                     const ReportProgress& report, const std::string& start) {
  std::vector<std::string> arguments{"worktree", "add", "--quiet", "--no-checkout"};
  const auto users = openFolder(context, run.workspace);
  deleteWorktree(context, run.workspace, place);  // one that somebody has deleted by hand
  if (start.empty()) {
    auto holder = folderOfBranch(config, context, run);
    // Another one of those, or the same before the user's home has moved.
    bool isPeloras = holder.parent_path() == place.parent_path() || holder.filename() == place.filename();
    bool isGone = isPeloras && !isThere(holder);
    if (isGone) deleteWorktree(context, run.workspace, holder);
    if (!holder.empty() && !isGone) {
      return fail("git worktree add: branch {} is checked out in {}; switch to another one there, or choose another",
                  text::quote(run.branch), holder.string());
    }
    arguments.insert(arguments.end(), {place, run.branch});
  } else {
    arguments.insert(arguments.end(), {"--no-track", "-b", run.branch, place, start});
  }
  // Git doesn't say why it can't write.
  auto step = hasLittleRoom(config) ? "git worktree add, with less than 1 GiB of room left" : "git worktree add";
  TRY_IN(step, answerOf(gitRun(context, users, std::move(arguments))));
  trustWorktreesIn(place.parent_path());
  // git-crypt looks for its keys beside the worktree's index. Without them, its files can't be checked out.
  std::error_code failed;
  const auto own = TRY(gitFolderOf(place)), keys = own.parent_path().parent_path() / "git-crypt";
  if (dirExists(keys)) fs::create_directory_symlink(keys, own / keys.filename(), failed);
  bool isWhole = TRY_IN(step, checkOutFiles(context, {place, users.settings}, run.workspace));
  if (!isWhole && report) report("It lacks large files that aren't on this computer: `git lfs pull` would bring them");
  hideHooks(context, run.workspace, place);
  return {};
}

// Whether the worktree and the user's repository refer to each other. In a repository of an agent's own, git would
// start programs that its settings name. If the user's isn't known, any outside of all worktrees will do.
bool isLinked(const Context& context, const fs::path& repository, const fs::path& worktree) {
  std::error_code unreadable;
  auto file = worktree / ".git";
  if (!fs::is_regular_file(fs::symlink_status(file, unreadable))) return false;
  auto registration = gitFolderOf(worktree);
  auto back = registration ? files::read(*registration / "gitdir", longestPointer) : fail(registration.error());
  if (!back || !fs::equivalent(*registration / text::trim(*back), file, unreadable)) return false;
  auto place = fs::canonical(*registration, unreadable);
  if (auto registrations = registrationsIn(context, repository)) return place.parent_path() == *registrations;
  return !place.empty() && !isWithin(place, fs::canonical(worktree.parent_path(), unreadable));
}

// Has a worktree and its repository refer to each other again. `git worktree repair` would do so for all worktrees that
// the repository lists: in a copy of a project, for those of the original.
void relink(const Context& context, const fs::path& repository, const fs::path& worktree) {
  auto registration = registrationOf(context, repository, worktree);
  if (!registration || registration->empty()) return;
  trustWorktreesIn(worktree.parent_path());
  auto pointer = fmt::format("gitdir: {}\n", registration->string());
  auto back = (worktree / ".git").string() + "\n";
  orLog("link " + worktree.string(), files::replace(worktree / ".git", pointer, 0644, files::Links::replace));
  orLog("link " + registration->string(), files::replace(*registration / "gitdir", back, 0644, files::Links::replace));
}

// Removes a branch that was made for a worktree, unless it has moved since. Git deletes none that is checked out, as by
// another run that has begun it at the same time.
void removeNewBranch(const Context& context, const RunRecord& run, const std::string& start) {
  auto begun = commitOf(context, run.workspace, start);
  auto now = commitOf(context, run.workspace, "refs/heads/" + run.branch);
  bool isAsBegun = begun && now && *begun == *now;
  if (isAsBegun) (void)gitRun(context, run.workspace, {"branch", "--delete", "--force", run.branch});
}

// Checks out the last commit. False if there is none.
Result<bool> restoreFiles(const Context& context, const fs::path& repository, const fs::path& worktree) {
  if (!isLinked(context, repository, worktree) || TRY(commitOf(context, worktree, "HEAD")).empty()) return false;
  TRY_IN("restore worktree", checkOutFiles(uninterrupted(context), openFolder(context, worktree), repository));
  return true;
}

}  // namespace

Result<> writeGitSettings(const Config& config) {
  const auto worktrees = worktreesFolder(config), file = worktrees / fileSystemSettings, link = worktrees / "link";
  TRY(files::makeFolders(worktrees, 0755));
  TRY(files::replace(file, "", 0600));
  const bool hasRights = ::access(file.c_str(), X_OK) != 0, ignoresCase = isThere(worktrees / "GIT-SETTINGS");
  std::error_code failed;
  fs::create_symlink(file, link, failed);
  TRY(files::remove(link));
  constexpr auto settings = "[core]\nfileMode = {}\nignoreCase = {}\nsymlinks = {}\n";
  TRY(files::replace(file, fmt::format(settings, hasRights, ignoresCase, !failed), 0600));
  trustWorktreesIn(worktrees);
  return {};
}

Variables gitVariables(const Config& config) {
  constexpr auto settings =
      "'include.path={0}/{1}' 'includeIf.gitdir:worktrees/run-[0-9]*.path={0}/{2}' "
      "'includeIf.gitdir:worktrees/thread-[0-9]*.path={0}/{2}' "
      "'includeIf.gitdir:{0}/.path={0}/{2}'";  // submodules there
  const auto folder = text::replaceAll(worktreesFolder(config).string(), "'", "'\\''");
  return {{"GIT_CONFIG_PARAMETERS", fmt::format(settings, folder, trustSettings, fileSystemSettings)}};
}

void moveToPlainPath(const Config& config) {
  const auto home = product::homeFolder(), plain = home / "Library/Pelora/worktrees";
  if (config.dataFolder() != product::dataFolder() || plain.native().find(' ') != std::string::npos) return;
  const auto hidden = home / ".local/share/pelora/worktrees", link = product::dataFolder() / "worktrees";
  std::error_code failed;
  for (const auto& earlier : {hidden, link}) {
    if (!files::makeFolders(plain / "lost")) return;
    if (fs::is_symlink(earlier, failed) && fs::exists(earlier, failed)) continue;  // it may be the user's own
    const fs::directory_iterator entries(earlier, failed);
    const std::vector<fs::path> paths(begin(entries), end(entries));
    for (const auto& path : paths) {
      const auto name = path.filename(), place = plain / name;
      fs::rename(path, isThere(place) ? plain / "lost" / (name.string() + "-" + randomHex(4)) : place, failed);
    }
    fs::remove(earlier, failed);  // stays in use where nothing could be moved, as from another disk
    // Git knows it. The user may have a link in the place of a folder above it.
    fs::create_directory_symlink(fs::relative(plain, earlier.parent_path(), failed), earlier, failed);
  }
  if (!isThere(link)) fs::rename(plain, link, failed);  // this disk has no links
}

bool hasLittleRoom(const Config& config, std::uint64_t needed) {
  if (files::freeDiskBytesAt(config.dataFolder()) < needed) return true;
  // Many file servers tell of a user's quota only when it is reached.
  auto folder = makeToolFolder(config);
  struct statfs disk {};
  if (!folder || ::statfs(folder->path().c_str(), &disk) != 0 || disk.f_type == TMPFS_MAGIC) return false;  // no memory
  Descriptor file(::open((folder->path() / "room").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
  return ::fallocate(file.number(), 0, 0, off_t(needed)) != 0 && (errno == EDQUOT || errno == ENOSPC);
}

bool isOwnWorktree(const Config& config, const fs::path& folder) {
  return folder.parent_path() == worktreesFolder(config);
}

fs::path projectFolderOf(const Context& context, const RunRecord& run) {
  const fs::path folder = run.folder();
  return folder == run.workspace ? folder : projectIn(context, run.workspace, folder);
}

Result<bool> hasBranch(const Context& context, const RunRecord& run) {
  return !TRY(commitOf(context, run.workspace, "refs/heads/" + run.branch)).empty();
}

fs::path folderOfBranch(const Config& config, const Context& context, const RunRecord& run) {
  const fs::path folder =
      gitAnswer(context, run.workspace, {"for-each-ref", "--format=%(worktreepath)", "refs/heads/" + run.branch})
          .value_or("");
  const auto own = worktreesFolder(config);
  std::error_code unreadable;
  bool isOwn = fs::weakly_canonical(folder.parent_path(), unreadable) == own;  // git may know it by another path
  return isOwn ? own / folder.filename() : folder;
}

std::string baseOf(const Context& context, const fs::path& folder, const RunRecord& run) {
  auto base = baseRevision(context, folder, run.baseBranch), published = "refs/remotes/origin/" + run.baseBranch;
  auto merged = gitAnswer(context, folder, {"for-each-ref", "--format=%(refname)", "--contains", base, published});
  if (!merged) return run.startCommit.empty() ? base : run.startCommit;
  return *merged == published ? published : base;  // the agent may have merged what is published
}

Result<std::string> startPointOf(const Context& context, const RunRecord& run) {
  auto published = "refs/remotes/origin/" + run.branch;
  if (!TRY(commitOf(context, run.workspace, published)).empty()) return published;
  auto base = baseRevision(context, run.workspace, run.baseBranch);
  if (!TRY(commitOf(context, run.workspace, base)).empty()) return base;
  return resolveStartPoint(context, run.workspace, run.baseBranch);  // the error tells why
}

void fastForward(const Context& context, const RunRecord& run) {
  auto published = "refs/remotes/origin/" + run.branch, own = "refs/heads/" + run.branch;
  if (!isAncestor(context, run.workspace, own, published)) return;
  (void)gitRun(context, run.workspace, {"branch", "--force", "--no-track", run.branch, published});  // not if in use
}

Result<bool> checkOutFiles(const Context& context, const GitFolder& folder, const fs::path& checkout,
                           const Variables& variables) {
  // Lines end as they are stored: no script runs here that ends them with CRLF.
  std::vector<std::string> reset{"-c",     "core.autocrlf=input",    "-c", "checkout.workers=0", "reset", "--quiet",
                                 "--hard", "--no-recurse-submodules"};
  const auto registrations = registrationsIn(context, checkout);
  if (registrations && !dirExists(registrations->parent_path() / "lfs")) {  // nor has it ever had large files
    TRY(answerOf(gitRun(context, folder, std::move(reset), variables)));
    settleCheckout(context, folder);
    return true;
  }
  constexpr Duration longestDownload = 2min;
  bool isWhole = !lacksLargeFiles(context, checkout) &&
                 gitRun(context.within(longestDownload), folder, reset, variables).succeeded() &&
                 !lacksLargeFiles(context, folder.path);
  if (!isWhole) {  // with those that are here already
    reset.insert(reset.begin(), {"-c", "filter.lfs.process=", "-c", "filter.lfs.required=false"});
    TRY(answerOf(gitRun(context, folder, std::move(reset), variables)));
    (void)gitRun(context, folder, {"lfs", "checkout"});
    isWhole = !lacksLargeFiles(context, folder.path);
  }
  settleCheckout(context, folder);
  return isWhole;
}

Result<fs::path> gitFolderOf(const fs::path& worktree) {
  constexpr std::string_view label = "gitdir:";
  auto content = TRY(files::read(worktree / ".git", longestPointer));
  auto pointer = text::trim(content);
  if (pointer.starts_with(label)) pointer = text::trim(pointer.substr(label.size()));
  if (pointer.empty()) return fail("malformed .git file in {}", worktree.string());
  return worktree / pointer;
}

Result<fs::path> setupWorktree(Bridge& bridge, const Context& context, const RunRecord& run,
                               const ReportProgress& report) {
  TRY(checkBranchName(context, run.workspace, run.branch));
  TRY_IN("create worktrees dir", files::makeFolders(worktreesFolder(*bridge.config()), 0755));
  auto worktree = worktreesFolder(*bridge.config()) / run.id;
  const auto start = TRY(hasBranch(context, run)) ? "" : TRY(startPointOf(context, run));
  TRY(makeWorktree(bridge, context, run, worktree, report, start));
  noteReferences(*bridge.config(), context, run);  // with the branch as it begins now
  return worktree;
}

Result<> makeWorktree(Bridge& bridge, const Context& context, const RunRecord& run, const fs::path& place,
                      const ReportProgress& report, const std::string& start) {
  TRY(clearPlace(bridge, place, report));
  auto made = addWorktree(*bridge.config(), context, run, place, report, start);
  if (made && context.ended()) made = fail(context.cause());
  if (made) return {};
  deleteWorktree(context.detached(), run.workspace, place);
  if (!start.empty()) removeNewBranch(context.detached(), run, start);
  return made;
}

Result<bool> reviveWorktree(Bridge& bridge, const Context& context, const RunRecord& run, const fs::path& place,
                            const ReportProgress& report) {
  if (TRY(registrationOf(context, run.workspace, place)).empty()) return false;
  TRY(clearPlace(bridge, place, report));
  TRY(files::makeFolders(place, 0755));
  relink(context, run.workspace, place);
  auto restored = restoreFiles(context, run.workspace, place);
  if (restored.value_or(false)) return true;
  std::error_code failed;
  fs::remove_all(place, failed);  // half of its files would pass for what the agent has left
  return restored;
}

void deleteWorktree(const Context& context, const fs::path& repository, const fs::path& worktree) {
  if (repository.empty()) return;
  const GitFolder users{repository};  // no file is read
  auto remove = [&](const fs::path& folder) {
    (void)gitRun(context, users, {"worktree", "remove", "--force", "--force", folder});  // fails if it knows none
  };
  // Those that an agent has made in it would keep their branches from the user.
  const auto listed = gitRun(context, users, {"worktree", "list", "--porcelain", "-z"}).output;
  for (auto line : listedNames(listed)) {
    if (line.starts_with(fmt::format("worktree {}/", worktree.string()))) remove(line.substr(line.find('/')));
  }
  remove(worktree);
}

bool isWorktree(const Context& context, const RunRecord& run, const fs::path& folder) {
  std::error_code unreadable;
  if (!fs::is_directory(fs::symlink_status(folder, unreadable))) return false;
  if (isLinked(context, run.workspace, folder)) return true;
  if (run.workspace.empty()) return false;
  relink(context, run.workspace, folder);
  return isLinked(context, run.workspace, folder);
}

Result<> checkWorktree(const Config& config, const Context& context, const RunRecord& run) {
  TRY(checkContainer(run));
  const fs::path folder = run.folder();
  if (!isOwnWorktree(config, folder) || isWorktree(context, run, folder)) return {};
  if (!run.workspace.empty() && !dirExists(run.workspace)) {
    return fail("the run's repository isn't at {} any more", run.workspace);
  }
  if (!isThere(folder)) return fail("the run's worktree is gone");
  return fail("the run's worktree doesn't belong to the repository at {} any more; its files are in {}", run.workspace,
              folder.string());
}

}  // namespace pelora::agents
