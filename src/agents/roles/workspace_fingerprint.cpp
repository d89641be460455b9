#include "agents/roles/workspace_fingerprint.h"

#include <sys/stat.h>

#include "agents/repositories/git_command.h"
#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

Result<> hashLifecycleWorkspacePath(Sha256& digest, const std::string& path) {
  struct stat status {};
  if (::lstat(path.c_str(), &status) != 0 && errno != ENOENT && errno != ENOTDIR) {
    return fail(Error::ofSystem(errno).in("inspect workspace path " + text::quote(path)));
  }
  auto mode = status.st_mode;
  if (mode != 0 && !S_ISREG(mode) && !S_ISLNK(mode)) {
    return fail("workspace path {} is not a regular file", text::quote(path));
  }
  const auto& time = status.st_mtim;
  digest.add(fmt::format("{}\n{} {} {} {}\n", path, mode, status.st_size, time.tv_sec, time.tv_nsec));
  return {};
}

// All files, but for those of git.
Result<> hashTree(const Context& context, Sha256& digest, const fs::path& folder) {
  std::vector<std::string> paths;
  std::error_code unreadable;
  fs::recursive_directory_iterator each(folder, unreadable), end;
  for (; !unreadable && each != end; each.increment(unreadable)) {
    if (context.ended()) return fail(context.cause());
    if (each->symlink_status(unreadable).type() != fs::file_type::directory) {
      paths.push_back(each->path());
    } else if (each.depth() == 0 && each->path().filename() == ".git") {
      each.disable_recursion_pending();
    }
  }
  if (unreadable) return fail("{}: {}", folder.string(), text::lower(unreadable.message()));
  std::sort(paths.begin(), paths.end());
  for (const auto& path : paths) TRY(hashLifecycleWorkspacePath(digest, path));
  return {};
}

// What differs from the commit, and what git doesn't know.
Result<> hashChanges(const Context& context, Sha256& digest, const fs::path& checkout) {
  auto status = gitRun(context, checkout, {"status", "--porcelain", "-z", "--no-renames", "--untracked-files=all"});
  TRY_IN("list workspace changes", successOf(status));
  for (auto entry : listedNames(status.output)) {
    digest.add(entry.substr(0, 2));
    auto path = checkout / entry.substr(3);
    std::error_code gone;
    bool isRepository = fs::symlink_status(path, gone).type() == fs::file_type::directory;  // git doesn't look into it
    TRY(isRepository ? hashTree(context, digest, path) : hashLifecycleWorkspacePath(digest, path));
  }
  return {};
}

}  // namespace

Result<std::string> lifecycleWorkspaceFingerprint(const Context& context, const fs::path& folder) {
  if (folder.empty()) return fail("workspace is required");
  TRY(validateWorkspace(folder));
  Sha256 digest;
  // The commit is missing in a repository that has none yet.
  auto place = gitAnswer(context, folder, {"rev-parse", "--show-toplevel", "--revs-only", "HEAD"});
  if (place) {
    digest.add(*place);
    TRY(hashChanges(context, digest, text::split(*place, "\n").front()));
  } else {
    TRY(hashTree(context, digest, folder));
  }
  return toHex(digest.digest());
}

}  // namespace pelora::agents
