#include "agents/worktrees/lost_references.h"

#include "agents/repositories/git_command.h"
#include "agents/repositories/revisions.h"
#include "agents/worktrees/worktrees.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr auto timeToRestore = 14 * 24h;

struct Note {
  std::string repository, branch;  // that of the run
  std::string references;          // a commit and a name a line
  std::string submodules;          // the same, of those that stood elsewhere
  std::vector<std::string> inUse;  // branches that were checked out

  void members(auto&& json) {
    json("repository", repository);
    json("branch", branch, json::OmitEmpty);
    json("references", references);
    json("submodules", submodules, json::OmitEmpty);
    json("inUse", inUse, json::OmitEmpty);
  }
};

// Calls `take` with the commit and the name of each line.
void eachLine(std::string_view references, auto&& take) {
  for (auto line : text::split(references, "\n")) {
    auto space = std::min(line.find(' '), line.size());
    if (space > 0) take(std::string(line.substr(0, space)), text::trim(line.substr(space)));
  }
}

// All but the last are only in a log. Git fails when there is none.
std::string stashesOf(const Context& context, const fs::path& repository) {
  return gitAnswer(context, repository, {"log", "--walk-reflogs", "--format=%H stash", "refs/stash", "--"})
      .value_or("");
}

Result<std::string> referencesOf(const Context& context, const fs::path& repository) {
  auto branches =
      TRY(gitAnswer(context, repository, {"for-each-ref", "--format=%(objectname) %(refname:lstrip=2)", "refs/heads"}));
  return branches + "\n" + stashesOf(context, repository);
}

// Branches that are checked out in any worktree.
std::vector<std::string> branchesInUse(const Context& context, const fs::path& repository) {
  auto listed =
      gitAnswer(context, repository,
                {"for-each-ref", "--format=%(if)%(worktreepath)%(then)%(refname:lstrip=2)%(end)", "refs/heads"})
          .value_or("");
  auto names = text::split(listed, "\n");
  return {names.begin(), names.end()};
}

// Submodules at another commit than the checkout names, as a switch of branches leaves them.
std::string movedSubmodules(const Context& context, const fs::path& checkout) {
  auto changed = gitRun(context, checkout, {"diff", "--name-only", "-z"}).output;
  std::string moved;
  for (auto name : listedNames(changed)) {
    if (!isThere(checkout / name / ".git")) continue;
    moved += fmt::format("{} {}\n", commitOf(context, checkout / name, "HEAD").value_or("?"), name);
  }
  return moved;
}

// keepCommit() puts the time into the name.
bool mayBeRestored(const std::string& reference) {
  auto time = reference.substr(lostCommits.size());
  auto seconds = text::toNumber<std::int64_t>(time.substr(0, time.find('/')));
  return !seconds || Time::now() - Time::at(*seconds) < timeToRestore;
}

// It may have been the user.
std::string howToRestore(std::string_view name, const std::string& commit) {
  if (name != "stash") {
    return fmt::format(
        "\n\nSince the run began, branch {0} has lost commits. To have them back: git branch {0}-kept {1}\n", name,
        commit);
  }
  return fmt::format(
      "\n\nSince the run began, a stash entry of the repository has gone. To have it back: git stash store {}\n"
      "If it was the agent, the changes have something of it: look before you promote them.\n",
      commit);
}

// Removes the note only when all is kept.
Result<> keepLost(const Context& context, const fs::path& note, const ReportLoss& report) {
  auto before = TRY(json::decode<Note>(TRY(files::read(note))));
  auto left = TRY(referencesOf(context, before.repository));
  auto lines = text::split(left, "\n");
  const std::set<std::string_view> same(lines.begin(), lines.end());
  auto inUse = branchesInUse(context, before.repository);
  std::set<std::string, std::less<>> others(inUse.begin(), inUse.end());
  others.insert(before.inUse.begin(), before.inUse.end());
  others.erase(before.branch);
  Result<> kept;
  eachLine(before.references, [&](const std::string& commit, std::string_view name) {
    bool isSame = same.contains(fmt::format("{} {}", commit, name)) || others.contains(name);
    if (!kept || isSame || isReferenced(context, before.repository, commit)) return;
    kept = keepCommit(context, before.repository, name, commit);
    if (kept && report) report(howToRestore(name, commit));
  });
  TRY(kept);
  return files::remove(note);
}

}  // namespace

fs::path referenceNoteOf(const Config& config, std::string_view runID) {
  return worktreesFolder(config) / fmt::format("{}{}", runID, referenceNote);
}

void noteReferences(const Config& config, const Context& context, const RunRecord& run) {
  if (run.isInContainer() || run.isAsk()) return;  // that agent can't change the repository
  auto references = referencesOf(context, run.workspace);
  if (!references) return;
  removeReferences(context, run.workspace, lostCommits, mayBeRestored);
  Note note{.repository = run.workspace,
            .branch = run.branch,
            .references = std::move(*references),
            .inUse = branchesInUse(context, run.workspace)};
  if (run.location == ThreadPlace::checkout)
    note.submodules = movedSubmodules(context, checkoutOf(context, run.workspace));
  orLog("note the branches", files::replace(referenceNoteOf(config, run.id), json::encode(note)));
}

RepositoryBefore readReferences(const fs::path& note) {
  auto text = files::read(note);
  auto read = text ? json::decode<Note>(*text) : fail(text.error());
  RepositoryBefore before;
  if (!read) return before;
  eachLine(read->references, [&](auto, auto name) { before.branches.emplace(name); });
  eachLine(read->submodules, [&](auto commit, auto name) { before.movedSubmodules.emplace(name, commit); });
  return before;
}

void keepLostReferences(const Context& context, const fs::path& note, const ReportLoss& report) {
  if (fileExists(note)) orLog(context, "keep lost branches", keepLost(context, note, report));
}

}  // namespace pelora::agents
