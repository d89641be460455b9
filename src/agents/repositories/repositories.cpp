#include "agents/repositories/repositories.h"

#include <re2/re2.h>

#include "agents/repositories/project_clones.h"
#include "agents/repositories/repository_slug.h"
#include "bridge/diagnostic_text.h"

namespace pelora::agents {

bool isCloneableGitURL(std::string_view url) {
  constexpr std::size_t longestURL = 500;
  static const re2::RE2 cloneURLRe(R"(^(https://|http://|ssh://|git://|git@)[\w.@:/~+%&!,()-]+$)");
  return url.size() <= longestURL && re2::RE2::PartialMatch(url, cloneURLRe);
}

std::string sanitizeCodeAgentGitDiagnostic(std::string text) {
  static const re2::RE2 gitDiagnosticURLRe(R"((?i)(?:https?|ssh|git)://[^\s'"]+)");
  static const re2::RE2 signIn("(?i)could not read (?:username|password)|authentication failed|\\(publickey");
  re2::RE2::GlobalReplace(&text, gitDiagnosticURLRe, "[repository URL]");
  if (re2::RE2::PartialMatch(text, signIn)) {
    text.insert(
        0,
        "git has no sign-in for this repository on this device, or one that has expired. Give it one there, by "
        "`gh auth login`, an SSH key or a stored password, until `git fetch` works without a question. It says: ");
  }
  return sanitizeManagedDiagnostic(text);
}

Result<fs::path> Repositories::cloneOrUpdateRepo(const Context& context, const std::string& url,
                                                 const std::string& branch, bool follows) {
  return cloneOrUpdateRepoAt(context, url, branch, ownRoot(), repoSlug(url), follows);
}

Result<fs::path> Repositories::cloneOrUpdateRepoInRoot(const Context& context, const std::string& url,
                                                       const std::string& branch, const fs::path& root) {
  return cloneOrUpdateRepoAt(context, url, branch, root, repoSlug(repoLastSegment(url)), false);
}

Result<fs::path> Repositories::cloneOrUpdateRepoAt(const Context& context, const std::string& url,
                                                   const std::string& branch, const fs::path& root,
                                                   const std::string& name, bool follows) {
  if (!root.is_absolute()) return fail("the local repository folder must be an absolute path");
  TRY_IN("create repos dir", files::makeFolders(root, 0755));
  Clone clone{root.lexically_normal(), name, url, wayTo(context, url), follows};
  return upToDate(context.within(limit_), isCheckoutBusy_, clone, branch);
}

}  // namespace pelora::agents
