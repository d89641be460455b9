#include "agents/runs/run_patch.h"

#include "agents/repositories/git_command.h"
#include "agents/worktrees/worktrees.h"

namespace pelora::agents {

Result<std::string> patchOf(const Context& context, const RunRecord& run, PatchFor use) {
  const fs::path folder = run.folder();
  // The user may have git show changes by other programs and in other forms.
  std::vector<std::string> arguments{"diff",          "--no-color",      "--no-ext-diff",
                                     "--no-textconv", "--src-prefix=a/", "--dst-prefix=b/"};
  if (use == PatchFor::applying) arguments.push_back("--binary");
  arguments.insert(arguments.end(), {baseOf(context, folder, run) + "...HEAD", "--"});
  auto diff = gitRun(context, folder, std::move(arguments));
  if (!diff.succeeded()) return fail("{}", gitWords(diff));
  if (diff.cut && use == PatchFor::applying) return patchOf(context, run, PatchFor::reading);
  return std::move(diff.output);
}

}  // namespace pelora::agents
