#include "agents/repositories/project_clones.h"

#include "agents/repositories/branch_names.h"
#include "agents/repositories/repository_slug.h"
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

// The token for git, which arguments and settings would show to others. Only the repository's own server gets it: what
// lies in the repository may send git to others, too.
Variables credentialsFor(const RepoAccess& repository) {
  auto server = http::parseURL(repository.url);
  if (!server || !server->scheme.starts_with("http")) return {};
  auto basic = toBase64("x-access-token:" + repository.token);
  return {{"GIT_CONFIG_COUNT", "1"},
          {"GIT_CONFIG_KEY_0", fmt::format("http.{}.extraHeader", server->origin())},
          {"GIT_CONFIG_VALUE_0", "Authorization: Basic " + basic}};
}

std::string firstComplaint(const Finished& git) {
  auto words = gitWords(git);
  auto lines = text::split(words, "\n");
  auto isComplaint = [](auto line) { return line.starts_with("fatal: ") || line.starts_with("error: "); };
  auto first = std::find_if(lines.begin(), lines.end(), isComplaint);
  return std::string(first == lines.end() ? lines.front() : *first);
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

Result<fs::path> cloneOrUpdate(const Context& context, const IsCheckoutBusy& isCheckoutBusy, const fs::path& root,
                               const RepoAccess& repository, const std::string& branch) {
  if (!isRevisionName(branch)) return fail("not the name of a branch: {}", branch);
  TRY_IN("create workspaces dir", files::makeFolders(root, 0755));
  return upToDate(context, isCheckoutBusy,
                  {.root = root,
                   .name = repoSlug(repository.url),
                   .url = repository.url,
                   .credentials = credentialsFor(repository),
                   .follows = true,
                   .words = firstComplaint},
                  branch);
}

}  // namespace pelora::agents
