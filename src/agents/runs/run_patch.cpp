#include "agents/runs/run_patch.h"

#include "agents/repositories/git_command.h"
#include "agents/worktrees/project_commands.h"
#include "agents/worktrees/worktrees.h"

namespace pelora::agents {

namespace {

constexpr std::initializer_list<const char*> withoutLockFiles = {
    ":(top,exclude)*.lock",
    ":(top,exclude)*package-lock.json",
    ":(top,exclude)*npm-shrinkwrap.json",
    ":(top,exclude)*pnpm-lock.yaml",
    ":(top,exclude)*go.sum",
};

// The user may have git show changes in other forms.
std::vector<std::string> diffWith(std::initializer_list<std::string> options) {
  std::vector<std::string> arguments{"diff", "--no-color", "--src-prefix=a/", "--dst-prefix=b/"};
  arguments.insert(arguments.end(), options);
  return arguments;
}

}  // namespace

Result<std::string> patchOf(const Config& config, const Context& context, const RunRecord& run, PatchFor use) {
  TRY(checkWorktree(config, context, run));
  const fs::path folder = run.folder();
  auto changes = baseOf(context, folder, run) + "...HEAD";
  auto arguments = use == PatchFor::applying ? diffWith({"--binary", std::move(changes), "--"})
                                             : diffWith({std::move(changes), "--"});
  auto diff = gitRun(context, folder, std::move(arguments));
  if (!diff.succeeded()) return fail("{}", gitWords(diff));
  if (diff.cut && use == PatchFor::applying) return patchOf(config, context, run, PatchFor::reading);
  return std::move(diff.output);
}

Result<std::string> judgedPatchOf(const Context& context, const RunRecord& run, const std::string& commit) {
  const GitFolder repository{run.workspace};
  const auto changes = fmt::format("{}...{}", baseOf(context, run.workspace, run), commit);
  auto arguments = diffWith({changes, "--"});
  arguments.insert(arguments.end(), withoutLockFiles.begin(), withoutLockFiles.end());
  auto diff = gitRun(context, repository, std::move(arguments));
  if (!diff.succeeded()) return fail("{}", gitWords(diff));
  // Of many files the first ones: the list is not to push out what is judged.
  auto files = TRY(answerOf(gitRun(context, repository, diffWith({"--stat=120,100,60", changes, "--"}))));
  return files.empty() ? std::string() : fmt::format("{}\n{}\n", legible(diff.output), files);
}

}  // namespace pelora::agents
