#include "agents/repositories/project_clones.h"

#include "agents/repositories/branch_lists.h"
#include "agents/repositories/branch_names.h"
#include "agents/repositories/git_command.h"
#include "agents/repositories/prepared_workspaces.h"
#include "agents/repositories/repositories.h"
#include "agents/repositories/repository_slug.h"
#include "agents/repositories/revisions.h"
#include "base/secrets.h"
#include "base/text.h"
#include "bridge/cloud.h"
#include "http/url.h"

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

// Git with the token, which arguments and settings would show to others. Only the repository's own server gets it: what
// lies in the repository may send git to others, too.
struct Git {
  const Context context;
  const RepoAccess& repository;

  Variables variables() const {
    auto basic = toBase64("x-access-token:" + repository.token);
    auto server = http::parseURL(repository.url);
    if (!server || !server->scheme.starts_with("http")) return {{"GIT_TERMINAL_PROMPT", "0"}};
    return {{"GIT_CONFIG_COUNT", "1"},
            {"GIT_CONFIG_KEY_0", fmt::format("http.{}.extraHeader", server->origin())},
            {"GIT_CONFIG_VALUE_0", "Authorization: Basic " + basic},
            {"GIT_TERMINAL_PROMPT", "0"}};
  }

  Result<> run(const fs::path& folder, std::vector<std::string> arguments, std::string_view what) const {
    return outcomeOf(gitRun(context, folder, std::move(arguments), variables()), what);
  }

  // The error is the first complaint of git, after `what`.
  static Result<> outcomeOf(const Finished& done, std::string_view what) {
    if (done.succeeded()) return {};
    auto words = gitWords(done);
    auto lines = text::split(words, "\n");
    auto isComplaint = [](auto line) { return line.starts_with("fatal: ") || line.starts_with("error: "); };
    auto first = std::find_if(lines.begin(), lines.end(), isComplaint);
    if (first == lines.end()) first = lines.begin();
    return fail("{} failed: {}", what, *first);
  }
};

// As the remote names it now; empty while it has no branches.
Result<std::string> defaultBranch(const Git& git, const fs::path& folder) {
  auto renewed = git.run(folder, {"remote", "set-head", "origin", "--auto"}, "git remote set-head");
  auto known = TRY(listRemoteBranches(git.context, folder));
  if (known.names.empty()) return "";
  TRY(std::move(renewed));
  return known.defaultBranch;
}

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

// For whom the service lends tokens for a clone, among its settings.
constexpr auto projectSetting = "pelora.project", connectorSetting = "pelora.connector";

Result<> noteOwner(const Git& git, const fs::path& clone) {
  const auto& of = git.repository;
  if (of.projectID == 0 && of.connectorID == 0) return {};
  TRY(git.run(clone, {"config", projectSetting, std::to_string(of.projectID)}, "git config"));
  return git.run(clone, {"config", connectorSetting, std::to_string(of.connectorID)}, "git config");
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
  decoded->access.projectID = projectID;
  decoded->access.connectorID = connectorID;
  return std::move(decoded->access);
}

Result<fs::path> cloneOrUpdate(const Context& context, const IsCheckoutBusy& isCheckoutBusy, const fs::path& root,
                               const RepoAccess& repository, std::string branch) {
  const auto& url = repository.url;
  if (!isRevisionName(branch)) return fail("not the name of a branch: {}", branch);
  TRY_IN("create workspaces dir", files::makeFolders(root, 0755));
  auto name = repoSlug(url);
  auto turn = TRY(files::lock(context, root / fmt::format(".{}.lock", name)));
  auto folder = cloneFolder(context, root, name, url);
  Git git{context, repository};
  std::error_code missing;
  if (!fs::exists(folder / ".git", missing)) {
    TRY(git.outcomeOf(gitClone(context, url, branch, folder, git.variables()), "git clone"));
    TRY(noteOwner(git, folder));
    return folder;
  }
  TRY(noteOwner(git, folder));
  TRY(git.run(folder, {"fetch", "--quiet", "origin", "--prune"}, "git fetch"));
  if (branch.empty()) branch = TRY(defaultBranch(git, folder));
  if (branch.empty()) return folder;
  if (isCheckoutBusy(folder)) return fail("git checkout {} failed: an agent is at work there", branch);
  TRY(checkOut({untilDone(context), repository}, folder, branch));
  return folder;
}

Result<Variables> signInFor(const Context& context, const Bridge& bridge, const fs::path& clone) {
  auto setting = [&](const char* name) {
    auto value = gitAnswer(context, clone, {"config", "--local", "--get", name}).value_or("");
    return text::toNumber<std::uint64_t>(value).value_or(0);
  };
  auto project = setting(projectSetting), connector = setting(connectorSetting);
  if (project == 0 && connector == 0) return Variables();
  auto repository = TRY(fetchRepoToken(context, bridge, project, connector));
  if (!isCheckoutOf(context, clone, repository.url)) return Variables();  // the user has given it another origin
  return Git{context, repository}.variables();
}

}  // namespace pelora::agents
