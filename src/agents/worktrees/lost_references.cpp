#include "agents/worktrees/lost_references.h"

#include "agents/repositories/git_command.h"
#include "agents/repositories/revisions.h"
#include "agents/worktrees/staging.h"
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

std::string subjectOf(const Context& context, const fs::path& repository, const std::string& commit) {
  return gitAnswer(context, repository, {"log", "-1", "--format=%s", commit}).value_or("");
}

// Whether `git stash pop` of the entry has met a conflict: git changes files all the same then, and keeps the entry.
// Those in conflict become as they were. Where the agent has gone on, they stay, and the commit waits for it.
bool takeBackConflicts(const Context& context, const GitFolder& worktree, const std::string& entry) {
  const auto listed = gitRun(context, worktree, {"diff", "--cached", "--name-only", "--diff-filter=U", "-z"}).output;
  auto blob = [&](const std::string& name) { return gitAnswer(context, worktree.path, {"rev-parse", name}); };
  auto isAsPopped = [&](std::string_view file) {
    const auto text = files::read(worktree.path / file).value_or("");
    if (text.find("> Stashed changes") == text.npos) return false;
    return blob(fmt::format(":3:{}", file)).value_or("") == blob(fmt::format("{}:{}", entry, file)).value_or("?");
  };
  std::vector<std::string> restore{"restore", "--source=HEAD", "--staged", "--worktree", "--"};
  for (auto file : listedNames(listed)) {
    if (isAsPopped(file)) restore.emplace_back(file);
  }
  if (restore.back() == "--") return false;
  return gitRun(context, worktree, std::move(restore), {{"GIT_LITERAL_PATHSPECS", "1"}}).succeeded().has_value();
}

// Takes entries of the user's that the agent has popped out of its worktree.
class Popped {
 public:
  Popped(const Context& context, const Note& before, const GitFolder& worktree, Time begun)
      : context_(context), worktree_(worktree), users_{checkoutOf(context, before.repository)}, begun_(begun) {
    eachLine(before.references, [&](const std::string& commit, std::string_view name) {
      if (name == before.branch) start_ = commit;
    });
    committed_ = namesOf({"diff", "--name-only", "--no-renames", "-z", start_, "HEAD"});
    changed_ = namesOf({"diff", "--name-only", "--no-renames", "-z", "HEAD"});
    changed_.merge(namesOf({"ls-files", "-z", "--others", "--exclude-standard"}));
  }

  // False unless all of it was there.
  bool takeOut(const std::string& entry) {
    bool isOut = true;
    auto takeOutPart = [&](const std::string& from, const std::string& to) {
      for (const auto& file : namesOf({"diff-tree", "-r", "--no-commit-id", "--name-only", "-z", from, to}))
        isOut &= takeOut(file, {"diff-tree", "-r", "--no-commit-id", "--binary", from, to, "--", file});
    };
    takeOutPart(entry + "^1", entry);
    takeOutPart("--root", entry + "^3");  // new files, if it has any
    return isOut;
  }

  // The agent may have committed it by itself, also more than once. What is to be pushed must not have it.
  void leaveNoCommits(const std::string& branch) {
    if (!wasCommitted_ || gitCurrentBranch(context_, worktree_.path).value_or("") != branch) return;
    if (isAncestor(context_, worktree_.path, start_, "HEAD"))
      orLog(context_, "git reset", successOf(gitRun(context_, worktree_, {"reset", "--soft", start_})));
  }

 private:
  std::set<std::string> namesOf(std::vector<std::string> arguments) const {
    const auto listed = gitRun(context_, worktree_, std::move(arguments)).output;
    const auto names = listedNames(listed);
    return {names.begin(), names.end()};
  }

  bool takeOut(const std::string& file, std::vector<std::string> change) {
    if (!committed_.contains(file) && !changed_.contains(file)) return false;
    const auto patch = gitRun(context_, worktree_, std::move(change), {{"GIT_LITERAL_PATHSPECS", "1"}}).output;
    auto undo = [&](const GitFolder& folder, std::vector<std::string> arguments) {
      arguments.insert(arguments.begin(), {"apply", "--reverse", "--whitespace=nowarn"});
      return gitRun(context_, folder, std::move(arguments), {}, patch).succeeded().has_value();
    };
    // The user has popped it, and the agent has come to the same.
    if (changeTime(users_.path / file) > begun_ && undo(users_, {"--check"})) return false;
    if (!undo(worktree_, {})) return false;
    wasCommitted_ |= committed_.contains(file);
    return true;
  }

  const Context& context_;
  const GitFolder& worktree_;
  const GitFolder users_;
  const Time begun_;
  std::string start_;                          // of the run's branch
  std::set<std::string> committed_, changed_;  // files, since then and since its last commit
  bool wasCommitted_ = false;
};

// Work that the agent has put aside and not brought back, as when its time was up.
void tellOfStashes(const Context& context, const Note& before, std::string_view left, const ReportLoss& report) {
  eachLine(left, [&](const std::string& commit, std::string_view name) {
    if (name != "stash" || before.references.find(commit) != std::string::npos) return;
    bool isOfRun =
        subjectOf(context, before.repository, commit).find(fmt::format("n {}:", before.branch)) != std::string::npos;
    if (!isOfRun) return;  // "WIP on" or "On" its branch
    report(fmt::format(
        "\n\nThe agent has left work in a stash. To have it back, run in its worktree: git stash apply {}\n", commit));
  });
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
  if (report) tellOfStashes(context, before, left, report);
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

void returnStashes(const Context& context, const fs::path& note, const fs::path& worktree) {
  auto text = files::read(note);
  auto before = text ? json::decode<Note>(*text) : fail(text.error());
  if (!before) return;
  const auto left = stashesOf(context, before->repository);
  std::vector<std::string> gone;
  eachLine(before->references, [&](const std::string& commit, std::string_view name) {
    if (name == "stash" && left.find(commit) == std::string::npos) gone.push_back(commit);
  });
  const auto last = left.substr(0, left.find(' '));
  bool isUsers = !last.empty() && before->references.find(last) != std::string::npos;
  if (gone.empty() && !isUsers) return;
  const auto folder = openFolder(context, worktree);
  if (isUsers && takeBackConflicts(context, folder, last)) gone.push_back(last);
  if (gone.empty()) return;
  Popped popped(context, *before, folder, changeTime(note));
  for (const auto& commit : gone) {
    if (!popped.takeOut(commit) || commit == last) continue;
    auto subject = subjectOf(context, worktree, commit);
    orLog(context, "git stash", successOf(gitRun(context, worktree, {"stash", "store", "-m", subject, commit})));
  }
  popped.leaveNoCommits(before->branch);
}

void keepLostReferences(const Context& context, const fs::path& note, const ReportLoss& report) {
  if (fileExists(note)) orLog(context, "keep lost branches", keepLost(context, note, report));
}

}  // namespace pelora::agents
