#include "agents/cli/own_stashes.h"

#include "base/files.h"
#include "base/shell_command.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// Git has no setting for that list. So commands that name a stash work in a repository that has but this list to
// itself. Branches can't be changed there. Hooks don't come here: git puts its own folder first on their PATH.
constexpr auto script = R"sh(
case " $* " in *[\ =.]stash[\ @^:]*) ;; *) exec "$git" "$@" ;; esac
folder=.
while getopts :C:c:-: option; do [ "$option" = C ] && folder=$OPTARG; done
eval "command=\${$OPTIND-}"
top=$("$git" -C "$folder" rev-parse --show-toplevel 2>/dev/null)
case $top in "$worktrees"/*) own=$("$git" -C "$top" rev-parse --absolute-git-dir) ;; *) exec "$git" "$@" ;; esac
[ -f "$own/commondir" ] || exec "$git" "$@"  # a submodule, or a repository of the agent's

case "$command $*" in
  'checkout '*' -- '* | 'diff '* | 'log '* | 'restore '* | 'rev-parse '* | 'show '*) ;;
  'checkout '* | 'stash '*'stash branch '*) echo 'Use "git stash pop" or "git checkout stash -- FILE"' >&2; exit 1 ;;
  'stash '*) ;;
  *) exec "$git" "$@" ;;
esac

users=${own%/worktrees/*} list=$own/stashes
mkdir -p "$own/refs/worktree" "$own/logs/refs/worktree" "$list/info" "$list/logs" 2>/dev/null ||
  { echo "There are no stashes, as $own can't be written from here" >&2; exit 1; }
ln -sfn "$own/refs/worktree" "$list/refs"
ln -sfn "$own/logs/refs/worktree" "$list/logs/refs"
ln -sfn "$own/index" "$own/config.worktree" "$users/config" "$users/lfs" "$users/objects" "$users/shallow" "$list"
ln -sfn "$users/info/attributes" "$users/info/exclude" "$own/info/sparse-checkout" "$list/info"
cp "$own/HEAD" "$list"
"$git" -C "$top" for-each-ref --format='%(objectname) %(refname)' refs/heads refs/remotes refs/tags >"$list/packed-refs"
# Maintenance would delete the user's stashes, which it can't see there.
GIT_DIR=$list GIT_WORK_TREE=$top exec "$git" -c maintenance.auto=false "$@"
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
