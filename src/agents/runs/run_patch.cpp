#include "agents/runs/run_patch.h"

#include "agents/repositories/git_command.h"
#include "agents/worktrees/worktrees.h"

namespace pelora::agents {

namespace {

constexpr std::initializer_list<const char*> withoutLockFiles = {
    ":(exclude)*.lock",  ":(exclude)*package-lock.json", ":(exclude)*npm-shrinkwrap.json", ":(exclude)*pnpm-lock.yaml",
    ":(exclude)*go.sum",
};

}  // namespace

Result<std::string> patchOf(const Config& config, const Context& context, const RunRecord& run, PatchFor use) {
  TRY(checkWorktree(config, context, run));
  const fs::path folder = run.folder();
  // The user may have git show changes in other forms.
  std::vector<std::string> arguments{"diff", "--no-color", "--src-prefix=a/", "--dst-prefix=b/"};
  if (use == PatchFor::applying) arguments.push_back("--binary");
  const auto changes = baseOf(context, folder, run) + "...HEAD";
  arguments.insert(arguments.end(), {changes, "--"});
  if (use == PatchFor::judging) arguments.insert(arguments.end(), withoutLockFiles.begin(), withoutLockFiles.end());
  auto diff = gitRun(context, folder, std::move(arguments));
  if (!diff.succeeded()) return fail("{}", gitWords(diff));
  if (diff.cut && use == PatchFor::applying) return patchOf(config, context, run, PatchFor::reading);
  if (use != PatchFor::judging) return std::move(diff.output);
  auto files = TRY(gitAnswer(context, folder, {"diff", "--no-color", "--stat=120", changes, "--"}));
  return files.empty() ? std::string() : fmt::format("{}\n{}\n", diff.output, files);
}

}  // namespace pelora::agents
