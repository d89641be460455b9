#include "agents/cli/own_stashes.h"

#include "base/files.h"
#include "base/shell_command.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// Git has no setting for that list. So "git stash" works in a repository that has but this list to itself. Hooks don't
// come here: git puts its own folder first on their PATH.
constexpr auto script = R"sh(
[ "$1 $3" = '-C stash' ] && cd "$2" && shift 2
[ "$1" = stash ] && top=$("$git" rev-parse --show-toplevel 2>/dev/null) || exec "$git" "$@"
case $top in "$worktrees"/*) own=$("$git" rev-parse --absolute-git-dir) ;; *) exec "$git" "$@" ;; esac
[ -f "$own/commondir" ] || exec "$git" "$@"  # a submodule, or a repository of the agent's

users=${own%/worktrees/*} list=$own/stashes
mkdir -p "$own/refs/worktree" "$own/logs/refs/worktree" "$list/info" "$list/logs" || exit  # a sandbox may forbid it
ln -sfn "$own/refs/worktree" "$list/refs"
ln -sfn "$own/logs/refs/worktree" "$list/logs/refs"
ln -sfn "$own/index" "$own/config.worktree" "$users/config" "$users/lfs" "$users/objects" "$users/shallow" "$list"
ln -sfn "$users/info/attributes" "$users/info/exclude" "$own/info/sparse-checkout" "$list/info"
cp "$own/HEAD" "$list"
"$git" for-each-ref --format='%(objectname) %(refname)' refs/heads refs/remotes refs/tags > "$list/packed-refs"
GIT_DIR=$list GIT_WORK_TREE=$top exec "$git" "$@"
)sh";

}  // namespace

Result<> giveOwnStashes(Environment& agent, const fs::path& worktrees) {
  const auto folder = worktrees / ".programs", file = folder / "git";
  const auto first = folder.string() + ":";
  const auto path = text::replaceAll(agent.get("PATH"), first, "");  // an agent may have started this program
  const auto git = findProgram("git", path);
  if (!git) return {};
  const auto ours = fmt::format("#!/bin/sh\ngit={} worktrees={}{}", shellQuoted(git->native()),
                                shellQuoted(worktrees.native()), script);
  TRY(files::makeFolders(folder, 0755));
  if (files::read(file).value_or("") != ours) TRY(files::replace(file, ours, 0755));
  bool mayRun = findProgram("git", folder.native()).has_value();  // some disks are mounted without that
  if (mayRun) agent.set("PATH", first + path);
  return {};
}

}  // namespace pelora::agents
