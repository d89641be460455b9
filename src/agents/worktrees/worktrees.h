#pragma once

#include "agents/worktrees/run_record.h"
#include "bridge/bridge.h"

// The worktrees in which runs work. They lie in the bridge's data folder and belong to the user's repository, which
// keeps all that was ever committed there.
namespace pelora::agents {

fs::path worktreesFolder(const Config& config);

// Whether the folder is one of them, rather than the user's checkout or a clone.
bool isOwnWorktree(const Config& config, const fs::path& folder);

// Where in its worktree the run's project lies, and its agent begins: it may be a folder of a repository.
fs::path projectFolderOf(const Context& context, const RunRecord& run);

// Whether the repository has the run's branch. Fails when git doesn't get to tell.
Result<bool> hasBranch(const Context& context, const RunRecord& run);

// What git compares the run's branch with, in any folder of its repository: the base branch or, once that is gone, the
// commit at which it stood.
std::string baseOf(const Context& context, const fs::path& folder, const RunRecord& run);

// Where the branch of a run begins that the repository doesn't have yet: where origin has it, or else at its base.
Result<std::string> beginningOf(const Context& context, const RunRecord& run);

// Fast-forwards the run's branch to what origin has, unless it is checked out.
void catchUp(const Context& context, const RunRecord& run);

// A new one for the run alone, with its branch. Where the repository has that already, the run goes on from there.
Result<fs::path> setupWorktree(Bridge& bridge, const Context& context, const RunRecord& run);

// Makes one in `place`, with the run's branch. Where the repository doesn't have that yet, it begins at `start`. What
// lay in the place is moved away.
Result<> makeWorktree(Bridge& bridge, const Context& context, const RunRecord& run, const fs::path& place,
                      const std::string& start = {});

// Brings back one whose folder has vanished or was cut off, with all that git still has of it: also commits on no
// branch and those in submodules, which would go with its registration. False when git doesn't know it any more.
Result<bool> reviveWorktree(Bridge& bridge, const Context& context, const RunRecord& run, const fs::path& place);

// The folders of packages in the run's worktree of which git sees nothing, as paths below it.
std::vector<fs::path> packagesIn(const Context& context, const RunRecord& run);

// Removes a worktree: its folder, if it is still there, and what the repository notes of it.
void deleteWorktree(const Context& context, const fs::path& repository, const fs::path& worktree);

// Where git keeps what belongs to a worktree alone, as the worktree itself tells.
Result<fs::path> gitFolderOf(const fs::path& worktree);

// Whether the folder still is a worktree of the run's repository. Agents delete its `.git` or write another place into
// it, perhaps that of a repository of their own making; where that can be mended, it is.
bool isWorktree(const Context& context, const RunRecord& run, const fs::path& folder);

// To be asked before git works where the run's agent did: fails when it would be in another repository than the run's.
Result<> checkWorktree(const Config& config, const Context& context, const RunRecord& run);

}  // namespace pelora::agents
