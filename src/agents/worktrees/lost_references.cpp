#include "agents/worktrees/lost_references.h"

#include <set>

#include "agents/repositories/git_command.h"
#include "agents/repositories/revisions.h"
#include "agents/worktrees/worktrees.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

struct Note {
  std::string repository, references;  // a commit and a name a line

  void members(auto&& json) {
    json("repository", repository);
    json("references", references);
  }
};

Result<std::string> referencesOf(const Context& context, const fs::path& repository) {
  auto branches =
      TRY(gitAnswer(context, repository, {"for-each-ref", "--format=%(objectname) %(refname:lstrip=2)", "refs/heads"}));
  // Each stash but the last is in a log only. Without any, git fails.
  auto stashes = gitAnswer(context, repository, {"log", "--walk-reflogs", "--format=%H stash", "refs/stash", "--"});
  return branches + "\n" + stashes.value_or("");
}

bool isReachable(const Context& context, const fs::path& repository, const std::string& commit) {
  std::vector<std::string> search{"for-each-ref", "--count=1", "--contains", commit};
  search.insert(search.end(), {"refs/heads", "refs/remotes", "refs/tags"});
  return !gitAnswer(context, repository, std::move(search)).value_or("").empty();
}

// Agents often stash and pop: with nothing to stash, they pop what the user has stashed.
std::string howToRestore(std::string_view name, const std::string& commit) {
  if (name == "stash") {
    return fmt::format(
        "\nA stash entry of the repository went away while the agent worked. To have it back: git stash store {}\n",
        commit);
  }
  return fmt::format("\nBranch {0} lost commits while the agent worked. To have them back: git branch {0}-kept {1}\n",
                     name, commit);
}

}  // namespace

fs::path referenceNoteOf(const Config& config, std::string_view runID) {
  return worktreesFolder(config) / fmt::format("{}{}", runID, referenceNote);
}

void noteReferences(const Config& config, const Context& context, const RunRecord& run) {
  if (run.isInContainer() || run.mode == "ask") return;  // that agent can't change the repository
  auto references = referencesOf(context, run.workspace);
  if (!references) return;
  (void)files::replace(referenceNoteOf(config, run.id), json::encode(Note{run.workspace, std::move(*references)}));
}

Result<> keepLostReferences(const Context& context, const fs::path& note, const TellLoss& tell) {
  auto before = TRY(json::decode<Note>(TRY(files::read(note))));
  auto left = TRY(referencesOf(context, before.repository));
  auto lines = text::split(left, "\n");
  const std::set<std::string_view> same(lines.begin(), lines.end());
  for (auto line : text::split(before.references, "\n")) {
    auto space = std::min(line.find(' '), line.size());
    std::string commit(line.substr(0, space));
    if (same.contains(line) || isReachable(context, before.repository, commit)) continue;
    auto name = text::trim(line.substr(space));
    TRY(keepCommit(context, before.repository, name, commit));
    if (tell) tell(howToRestore(name, commit));
  }
  return files::remove(note);
}

}  // namespace pelora::agents
