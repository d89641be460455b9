#include "agents/sandbox/project_clones.h"

#include "agents/managed/git_command.h"
#include "agents/runs/branch_names.h"
#include "agents/runs/repositories.h"
#include "agents/runs/repository_slug.h"
#include "agents/runs/revisions.h"
#include "base/secrets.h"
#include "base/text.h"
#include "bridge/cloud.h"

namespace pelora::agents {

namespace {

struct TokenRequest {
  std::uint64_t connectorID = 0, projectID = 0;

  void members(auto&& json) {
    json("ConnectorID", connectorID);
    json("ProjectID", projectID);
  }
};

struct TokenReply {
  RepoAccess access;

  void members(auto&& json) {
    json("Token", access.token);
    json("RepoURL", access.url);
  }
};

// Git with the token, which arguments and settings would show to others.
struct Git {
  const Context context;
  const std::string& token;

  Variables variables() const {
    auto basic = toBase64("x-access-token:" + token);
    return {{"GIT_CONFIG_COUNT", "1"},
            {"GIT_CONFIG_KEY_0", "http.extraHeader"},
            {"GIT_CONFIG_VALUE_0", "Authorization: Basic " + basic},
            {"GIT_TERMINAL_PROMPT", "0"}};
  }

  Result<> run(const fs::path& folder, std::vector<std::string> arguments, std::string_view what) const {
    return outcomeOf(gitRun(context, folder, std::move(arguments), variables()), what);
  }

  // The error is the first thing that git says, after `what`.
  static Result<> outcomeOf(const Finished& done, std::string_view what) {
    auto succeeded = done.succeeded();
    if (succeeded) return {};
    auto words = gitWords(done);
    return fail("{} failed: {}", what, words.empty() ? succeeded.error().text() : text::split(words, "\n").front());
  }
};

Result<> checkOut(const Git& git, const fs::path& folder, const std::string& branch) {
  auto remote = "origin/" + branch;
  TRY(git.run(folder, {"checkout", "--quiet", "--no-overwrite-ignore", branch, "--"}, "git checkout " + branch));
  // Commits that only this clone has lose their branch, but stay.
  auto own = TRY(commitOf(git.context, folder, "HEAD"));
  if (!gitRun(git.context, folder, {"merge-base", "--is-ancestor", own, remote}).succeeded()) {
    TRY(keepCommit(git.context, folder, branch, own));
  }
  return git.run(folder, {"reset", "--quiet", "--keep", remote}, "git reset --hard " + remote);
}

}  // namespace

Result<RepoAccess> fetchRepoToken(const Context& context, const Bridge& bridge, std::uint64_t projectID,
                                  std::uint64_t connectorID) {
  auto session = sessionOf(*bridge.config());
  if (text::isBlank(session.token) || session.account.service.empty()) {
    return fail("not signed in - open the app and sign in first");
  }
  auto request = session.post("/code-agent/repo-token", json::encode(TokenRequest{connectorID, projectID}), 30s);
  auto reply = TRY(http::fetch(context, request));
  if (reply.status != 200) return fail("repo token request failed (HTTP {})", reply.status);
  auto decoded = json::decode<TokenReply>(reply.body);
  wipe(reply.body);
  if (!decoded) return fail("malformed repo token response");
  if (decoded->access.token.empty() || decoded->access.url.empty()) {
    return fail("the backend returned no usable repo credential");
  }
  return std::move(decoded->access);
}

Result<fs::path> cloneOrUpdate(const Context& context, const fs::path& root, const RepoAccess& repository,
                               const std::string& branch) {
  const auto& [token, url] = repository;
  if (!isRevisionName(branch)) return fail("not the name of a branch: {}", branch);
  TRY_IN("create workspaces dir", files::makeFolders(root, 0755));
  auto name = repoSlug(url);
  auto turn = TRY(files::lock(context, root / fmt::format(".{}.lock", name)));
  auto folder = cloneFolder(context, root, name, url);
  Git git{context, token};
  std::error_code missing;
  if (!fs::exists(folder / ".git", missing)) {
    TRY(git.outcomeOf(gitClone(context, url, branch, folder, git.variables()), "git clone"));
    return folder;
  }
  TRY(git.run(folder, {"fetch", "--quiet", "origin", "--prune"}, "git fetch"));
  if (!branch.empty()) TRY(checkOut({untilDone(context), token}, folder, branch));
  return folder;
}

}  // namespace pelora::agents
