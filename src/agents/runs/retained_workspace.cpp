#include "agents/runs/retained_workspace.h"

#include <sys/stat.h>

#include "agents/repositories/git_command.h"
#include "agents/worktrees/worktrees.h"
#include "base/crypto.h"
#include "base/json_object.h"
#include "base/paths.h"
#include "base/secrets.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::uint64_t mostContent = 256 << 20;

Failure tooLarge() { return fail("The saved workspace is too large for automatic inspection"); }

Result<std::string> outputOf(const Context& context, const fs::path& worktree, std::vector<std::string> arguments) {
  auto finished = gitRun(context, worktree, std::move(arguments));
  TRY(finished.succeeded());
  if (finished.cut) return tooLarge();
  return std::move(finished.output);
}

// "-rw-r--r--" for a plain file, "Lrwxrwxrwx" for a link.
std::string modeText(mode_t mode) {
  std::string text;
  if (S_ISDIR(mode)) text += 'd';
  if (S_ISLNK(mode)) text += 'L';
  if (S_ISBLK(mode) || S_ISCHR(mode)) text += 'D';
  if (S_ISFIFO(mode)) text += 'p';
  if (S_ISSOCK(mode)) text += 'S';
  if (mode & S_ISUID) text += 'u';
  if (mode & S_ISGID) text += 'g';
  if (S_ISCHR(mode)) text += 'c';
  if (mode & S_ISVTX) text += 't';
  if (text.empty()) text = "-";
  for (int bit = 8; bit >= 0; --bit) text += mode >> bit & 1 ? "xwr"[bit % 3] : '-';
  return text;
}

struct Inspection {
  const Context& context;
  const fs::path& worktree;
  Sha256 digest = {};
  std::uint64_t files = 0, size = 0;

  Result<> add(const std::string& name) {
    if (!staysInside(name)) return fail("Invalid retained workspace path");
    digest.add(name + '\0');
    auto path = worktree / name;
    struct stat status {};
    if (::lstat(path.c_str(), &status) != 0) {
      if (errno != ENOENT && errno != ENOTDIR) return fail(Error::ofSystem(errno).in(name));
      digest.add("deleted");
      return {};
    }
    digest.add(modeText(status.st_mode));
    if (S_ISLNK(status.st_mode)) {
      std::error_code unreadable;
      digest.add(fs::read_symlink(path, unreadable).string());
      if (unreadable) return fail("{}: {}", name, text::lower(unreadable.message()));
    }
    if (!S_ISREG(status.st_mode)) return {};
    size += std::uint64_t(status.st_size);
    if (size > mostContent) return tooLarge();
    TRY(digest.addFile(context, path));
    ++files;
    return {};
  }
};

}  // namespace

Result<RetainedWorkspace> inspectAutomationWorkspace(const Config& config, const Context& context,
                                                     const RunRecord& run) {
  const fs::path worktree = run.worktreeDir;
  if (run.running() || run.state == RunState::error || worktree.empty()) {
    return fail("The stopped workspace is not available for inspection");
  }
  TRY(checkWorktree(config, context, run));
  auto head = TRY(outputOf(context, worktree, {"rev-parse", "HEAD"}));
  auto listed = TRY(outputOf(context, worktree, {"ls-files", "-z", "--cached", "--others", "--exclude-standard"}));
  auto names = listedNames(listed);
  std::sort(names.begin(), names.end());

  Inspection inspection{context, worktree};
  inspection.digest.add(head);
  inspection.digest.add(TRY(outputOf(context, worktree, {"diff", "--cached", "--binary", "HEAD", "--"})));
  for (auto name : names) TRY(inspection.add(std::string(name)));
  auto fingerprint = toHex(inspection.digest.digest());
  auto progress = json::encode(json::object("filesInspected", inspection.files, "head", text::trimmed(head), "state",
                                            run.state, "workspaceFingerprint", fingerprint, "workspacePresent", true));
  return RetainedWorkspace{std::move(progress), std::move(fingerprint)};
}

}  // namespace pelora::agents
