#pragma once

#include <functional>
#include <string>

#include "base/context.h"
#include "base/files.h"

// Branches and commits of the user's repository, as agents and requests name them.
namespace pelora::agents {

// Whether a branch may be called so.
Result<> checkBranchName(const Context& context, const fs::path& repository, std::string_view branch);

// The commit that a name stands for; empty when there is none. Fails when git doesn't get to tell: who took that for
// "none" would drop somebody's commits.
Result<std::string> commitOf(const Context& context, const fs::path& repository, const std::string& name);

// Where a branch that is based on `base` begins: at "refs/heads/main", or at "refs/remotes/origin/main" when this
// repository has no such branch itself.
Result<std::string> resolveStartPoint(const Context& context, const fs::path& repository, const std::string& base);

// What git compares with: the same, or the commit or tag that bears the name.
std::string baseRevision(const Context& context, const fs::path& repository, const std::string& base);

// Whether `later` has all of `earlier`. False also when the repository lacks one of them.
bool isAncestor(const Context& context, const fs::path& repository, const std::string& earlier,
                const std::string& later);

// Whether a branch or tag has the commit, here or at a remote.
bool isReferenced(const Context& context, const fs::path& repository, const std::string& commit);

// Gives a commit that may lose its branch a reference of its own for two weeks: "<lostCommits><time>/<name>/<commit>".
inline constexpr std::string_view lostCommits = "refs/pelora-agent/lost/";
Result<> keepCommit(const Context& context, const fs::path& repository, std::string_view name,
                    const std::string& commit);

// The same for commits on no branch, as an agent makes them that has checked out an old version.
Result<> keepDetachedCommits(const Context& context, const fs::path& worktree);

// Deletes those references whose names begin so and that nobody needs any more.
void removeReferences(const Context& context, const fs::path& repository, std::string_view prefix,
                      const std::function<bool(const std::string& name)>& isNeeded);

}  // namespace pelora::agents
