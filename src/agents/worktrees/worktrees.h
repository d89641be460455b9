#pragma once

#include <functional>

#include "agents/access/turn_folder.h"
#include "agents/repositories/git_command.h"
#include "agents/run_record.h"
#include "base/process.h"
#include "bridge/bridge.h"

// The worktrees in which runs work. They lie in the bridge's data folder and belong to the user's repository, which
// keeps all commits.
namespace pelora::agents {

// Gets each step in words, for whoever follows the run.
using ReportProgress = std::function<void(const std::string& step)>;

// For git in all programs. The settings of a repository tell of the file system of the user's checkout: whether it
// knows letter case, rights and links. Worktrees get those of their own, which writeGitSettings() finds out.
Variables gitVariables(const Config& config);
Result<> writeGitSettings(const Config& config);

// Whether a clone, a worktree and what is built there may soon fill the disk, or what the user may take of it.
bool hasLittleRoom(const Config& config, std::uint64_t needed = 1 << 30);

// Moves all worktrees out of the usual data folder, and from where earlier versions had them, and leaves links there.
// The data folder's path has a blank, which the Makefiles of Linux and many other projects refuse. Nor may it have a
// hidden folder: Express sends no file there. A start that is cut off is finished by the next.
void moveToPlainPath(const Config& config);

// Whether the folder is one of them, rather than the user's checkout or a clone.
bool isOwnWorktree(const Config& config, const fs::path& folder);

// The agent's working folder in the run's worktree: the project may be a part of its repository.
fs::path projectFolderOf(const Context& context, const RunRecord& run);

// Whether the repository has the run's branch. Fails when git does.
Result<bool> hasBranch(const Context& context, const RunRecord& run);

// The checkout or worktree in which the run's branch is checked out; empty if there is none.
fs::path folderOfBranch(const Config& config, const Context& context, const RunRecord& run);

// The revision with which the run's branch is compared, in any folder of its repository: the base branch or, after its
// deletion, the commit where it stood.
std::string baseOf(const Context& context, const fs::path& folder, const RunRecord& run);

// Where to create the run's branch: at origin's branch of that name, or else at its base.
Result<std::string> startPointOf(const Context& context, const RunRecord& run);

// Fast-forwards the run's branch to what origin has, unless it is checked out.
void fastForward(const Context& context, const RunRecord& run);

// Checks out the last commit. Git LFS downloads large files as in the user's checkout: none if that lacks some, too, as
// they may be gigabytes. One that can't be had doesn't stop the whole. False if any are missing.
Result<bool> checkOutFiles(const Context& context, const GitFolder& folder, const fs::path& checkout,
                           const Variables& variables = {});

// Makes a worktree for the run alone, with its branch. If the repository has that already, the run continues it.
Result<fs::path> setupWorktree(Bridge& bridge, const Context& context, const RunRecord& run,
                               const ReportProgress& report = {});

// Makes a worktree in `place`, with the run's branch, which is created at `start` unless that is empty. Files that lay
// there are moved away, and `report` tells where they are.
Result<> makeWorktree(Bridge& bridge, const Context& context, const RunRecord& run, const fs::path& place,
                      const ReportProgress& report, const std::string& start = {});

// Restores a worktree whose folder has vanished or was cut off, with all that git still has of it, also commits on a
// detached HEAD and in submodules. False when git doesn't know it any more.
Result<bool> reviveWorktree(Bridge& bridge, const Context& context, const RunRecord& run, const fs::path& place,
                            const ReportProgress& report);

// Removes a worktree: its folder, if it is still there, and what the repository notes of it.
void deleteWorktree(const Context& context, const fs::path& repository, const fs::path& worktree);

// The worktree's own git folder, as its `.git` file names it.
Result<fs::path> gitFolderOf(const fs::path& worktree);

// Whether the folder is a worktree of the run's repository. Agents delete its `.git` file or write another path into
// it, perhaps to a repository of their own. That is mended if possible.
bool isWorktree(const Context& context, const RunRecord& run, const fs::path& folder);

// To be called before git works where the run's agent did: fails if that wouldn't be the run's repository.
Result<> checkWorktree(const Config& config, const Context& context, const RunRecord& run);

}  // namespace pelora::agents
