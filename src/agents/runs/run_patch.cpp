#include "agents/runs/run_patch.h"

#include "agents/access/turn_folder.h"
#include "agents/repositories/git_command.h"
#include "agents/worktrees/project_commands.h"
#include "agents/worktrees/worktrees.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::initializer_list<const char*> withoutLockFiles = {
    ":(top,exclude)*.lock",
    ":(top,exclude)*package-lock.json",
    ":(top,exclude)*npm-shrinkwrap.json",
    ":(top,exclude)*pnpm-lock.yaml",
    ":(top,exclude)*go.sum",
};

// The user's settings may change how git shows patches.
std::vector<std::string> diffWith(std::initializer_list<std::string> options) {
  std::vector<std::string> arguments{"diff", "--no-color", "--src-prefix=a/", "--dst-prefix=b/"};
  arguments.insert(arguments.end(), options);
  return arguments;
}

// The same patch with all files as binary ones, whatever the project's attributes say.
Finished diffOfBinaries(const Config& config, const Context& context, const fs::path& worktree,
                        std::vector<std::string> arguments) {
  auto folder = makeToolFolder(config);
  auto own = gitAnswer(context, worktree, {"rev-parse", "--absolute-git-dir"});
  if (!folder || !own) return {.status = fail(folder ? own.error() : folder.error())};
  const auto& place = folder->path();
  if (auto done = files::replace(place / ".gitattributes", "* -diff\n"); !done) return {.status = fail(done.error())};
  arguments.insert(arguments.begin(), {"-c", "core.quotePath=true"});
  return gitRun(context, GitFolder{place}, std::move(arguments),
                {{"GIT_DIR", *own}, {"GIT_WORK_TREE", place}, {"GIT_INDEX_FILE", place / "index"}});
}

// Takes files that aren't in UTF-8 from the binary patch.
std::string withoutOtherEncodings(const std::string& patch, const std::string& binary) {
  constexpr std::string_view next = "\ndiff --git ";
  const auto texts = text::split(patch, next), others = text::split(binary, next);
  if (texts.size() != others.size()) return binary;
  std::vector<std::string> files;
  for (std::size_t i = 0; i < texts.size(); ++i) files.emplace_back(text::isValid(texts[i]) ? texts[i] : others[i]);
  return text::join(files, next);
}

}  // namespace

Result<std::string> patchOf(const Config& config, const Context& context, const RunRecord& run, PatchFor use) {
  // The branch outlives its worktree, which others may have shared and discarded.
  const bool hasOnlyBranch = !isThere(run.folder()) && hasBranch(context, run).value_or(false);
  if (!hasOnlyBranch) TRY(checkWorktree(config, context, run));
  const fs::path folder = hasOnlyBranch ? run.workspace : run.folder();
  auto changes =
      fmt::format("{}...{}", baseOf(context, folder, run), hasOnlyBranch ? "refs/heads/" + run.branch : "HEAD");
  auto arguments = use == PatchFor::applying ? diffWith({"--binary", std::move(changes), "--"})
                                             : diffWith({std::move(changes), "--"});
  auto diff = gitRun(context, folder, arguments);
  if (!diff.succeeded()) return fail("{}", gitWords(diff));
  if (use == PatchFor::reading) return std::move(diff.output);
  if (diff.cut) return patchOf(config, context, run, PatchFor::reading);
  if (text::isValid(diff.output)) return std::move(diff.output);
  // The patch is sent as JSON, which holds UTF-8 only. As a binary patch, files in other encodings can be applied, too.
  auto binary = diffOfBinaries(config, context, folder, std::move(arguments));
  if (!binary.succeeded()) return fail("{}", gitWords(binary));
  return withoutOtherEncodings(diff.output, binary.output);
}

Result<std::string> judgedPatchOf(const Context& context, const RunRecord& run, const std::string& commit) {
  const GitFolder repository{run.workspace};
  const auto changes = fmt::format("{}...{}", baseOf(context, run.workspace, run), commit);
  auto arguments = diffWith({changes, "--"});
  arguments.insert(arguments.end(), withoutLockFiles.begin(), withoutLockFiles.end());
  auto diff = gitRun(context, repository, std::move(arguments));
  if (!diff.succeeded()) return fail("{}", gitWords(diff));
  // Of many files only the first are listed, so that the list doesn't push out the patch.
  auto files = TRY(answerOf(gitRun(context, repository, diffWith({"--stat=120,100,60", changes, "--"}))));
  return files.empty() ? std::string() : fmt::format("{}\n{}\n", legible(diff.output), files);
}

}  // namespace pelora::agents
