#include "agents/repositories/prepared_workspaces.h"

#include <set>

#include "agents/repositories/git_command.h"
#include "agents/repositories/repository_slug.h"
#include "base/text.h"

namespace pelora::agents {

bool isCheckoutOf(const Context& context, const fs::path& folder, std::string_view url) {
  auto place = gitRemoteHostPath(url);
  auto isMeant = [&](std::vector<std::string> arguments) {
    // Of a folder that is no repository git would answer for one around it.
    auto origin =
        gitAnswer(context, folder, std::move(arguments), {{"GIT_CEILING_DIRECTORIES", folder.parent_path().string()}});
    return origin && gitRemoteHostPath(*origin) == place;
  };
  return isMeant({"remote", "get-url", "origin"}) || isMeant({"config", "--get", "remote.origin.url"});
}

fs::path codeAgentWorkspacesRoot() { return text::trim(environmentVariable("CODE_AGENT_WORKSPACES_ROOT")); }

fs::path findPreparedWorkspace(const Context& context, const std::string& url) {
  auto root = codeAgentWorkspacesRoot();
  if (root.empty() || gitRemoteHostPath(url).empty()) return {};
  auto isMeant = [&](const fs::path& folder) { return isCheckoutOf(context, folder, url); };
  auto usual = root / repoLastSegment(url);
  if (isMeant(usual)) return usual;
  std::set<fs::path> folders;
  std::error_code unreadable;
  for (fs::directory_iterator entry(root, unreadable), end; entry != end; entry.increment(unreadable)) {
    if (entry->is_directory(unreadable)) folders.insert(entry->path());
  }
  auto found = std::find_if(folders.begin(), folders.end(), isMeant);
  return found == folders.end() ? fs::path() : *found;
}

Result<std::string> resolvePreparedWorkspaceBase(const Context& context, const fs::path& workspace,
                                                 std::string_view expected) {
  std::string commit(text::trim(expected));
  if (commit.empty()) return fail("the prepared workspace sync did not provide an expected base commit");
  auto found = gitRun(context, workspace, {"cat-file", "-e", "--end-of-options", commit + "^{commit}"});
  if (!found.succeeded()) return fail("prepared workspace commit {} is unavailable: {}", commit, gitWords(found));
  return commit;
}

}  // namespace pelora::agents
