#pragma once

#include <functional>
#include <string>

#include "base/context.h"
#include "base/files.h"

// Branches and commits of the user's repository, as agents and requests name them.
namespace pelora::agents {

// Fails when no branch can have this name.
Result<> checkBranchName(const Context& context, const fs::path& repository, std::string_view branch);

// The commit of a branch, tag or other revision; empty when there is none. Fails when git does: taking that for "none"
// could lose commits.
Result<std::string> commitOf(const Context& context, const fs::path& repository, const std::string& name);

// The full name of the base branch: "refs/heads/main", or "refs/remotes/origin/main" if there is no local one.
Result<std::string> resolveStartPoint(const Context& context, const fs::path& repository, const std::string& base);

// The same, or the name itself if it is a tag or commit.
std::string baseRevision(const Context& context, const fs::path& repository, const std::string& base);

// Whether `later` contains `earlier`. False also when one of them doesn't exist.
bool isAncestor(const Context& context, const fs::path& repository, const std::string& earlier,
                const std::string& later);

// Whether a branch or tag contains the commit, here or at a remote.
bool isReferenced(const Context& context, const fs::path& repository, const std::string& commit);

// Keeps a commit that may lose its branch for two weeks, by a reference: "<lostCommits><time>/<name>/<commit>".
inline constexpr std::string_view lostCommits = "refs/pelora-agent/lost/";
Result<> keepCommit(const Context& context, const fs::path& repository, std::string_view name,
                    const std::string& commit);

// The same for a detached HEAD, as an agent leaves it that has checked out an old version.
Result<> keepDetachedCommits(const Context& context, const fs::path& worktree);

// Deletes references with this prefix that nobody needs any more.
void removeReferences(const Context& context, const fs::path& repository, std::string_view prefix,
                      const std::function<bool(const std::string& name)>& isNeeded);

}  // namespace pelora::agents
