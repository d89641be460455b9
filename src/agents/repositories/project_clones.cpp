#include "agents/repositories/project_clones.h"

#include "agents/repositories/branch_names.h"
#include "agents/repositories/prepared_workspaces.h"
#include "agents/repositories/repository_slug.h"
#include "base/json_object.h"
#include "base/secrets.h"
#include "base/text.h"
#include "bridge/cloud.h"
#include "http/proxies.h"
#include "http/url.h"

namespace pelora::agents {

namespace {

// Hands the token to git by variables, as others could read arguments and settings. Git uses it only for the
// repository's own server, even if that redirects, or the repository names others.
Variables credentialsFor(const Context& context, const RepoAccess& repository) {
  auto server = http::parseURL(repository.url);
  if (!server || !server->scheme.starts_with("http")) return {};
  auto variables = wayTo(context, repository.url);
  variables["PELORA_REPOSITORY_TOKEN"] = repository.token;
  int count = 0;
  auto set = [&](const std::string& name, const char* value) {
    variables[fmt::format("GIT_CONFIG_KEY_{}", count)] = name;
    variables[fmt::format("GIT_CONFIG_VALUE_{}", count)] = value;
    variables["GIT_CONFIG_COUNT"] = std::to_string(++count);
  };
  for (const auto& place : {server->origin(), "https://" + server->host}) {  // where most send on who comes by "http"
    auto helper = fmt::format("credential.{}.helper", place);
    set(helper, "");  // without the user's own, which would store the token, or know another
    set(helper, R"(!printf 'username=x-access-token\npassword=%s\n' "$PELORA_REPOSITORY_TOKEN"; :)");
  }
  // Some servers say only after the sign-in that a repository was renamed, and redirect each request. Git resends a
  // request only if it fits into its buffer.
  set("http.followRedirects", "true");
  set("http.postBuffer", "500m");
  return variables;
}

std::string firstComplaint(const Finished& git) {
  auto words = gitWords(git);
  auto lines = text::split(words, "\n");
  auto isComplaint = [](auto line) { return line.starts_with("fatal: ") || line.starts_with("error: "); };
  auto first = std::find_if(lines.begin(), lines.end(), isComplaint);
  return std::string(first == lines.end() ? lines.front() : *first);
}

// Settings of a clone that say for which project its tokens are.
constexpr auto projectSetting = "pelora.project", connectorSetting = "pelora.connector";

Result<> noteOwner(const Context& context, const RepoAccess& of, const fs::path& clone) {
  if (of.projectID == 0 && of.connectorID == 0) return {};
  TRY(gitAnswer(context, clone, {"config", projectSetting, std::to_string(of.projectID)}));
  TRY(gitAnswer(context, clone, {"config", connectorSetting, std::to_string(of.connectorID)}));
  return {};
}

}  // namespace

Variables wayTo(const Context& context, const std::string& url) {
  if (!url.starts_with("http")) return {};  // large files come from elsewhere then, by the usual way
  auto proxy = http::proxyFor(context, url);
  return {{"http_proxy", proxy}, {"https_proxy", proxy}};
}

Result<RepoAccess> fetchRepoToken(const Context& context, const Bridge& bridge, std::uint64_t projectID,
                                  std::uint64_t connectorID) {
  auto session = sessionOf(*bridge.config());
  if (text::isBlank(session.token) || session.account.service.empty()) {
    return fail("not signed in - open the app and sign in first");
  }
  auto project = json::encode(json::object("ConnectorID", connectorID, "ProjectID", projectID));
  auto request = session.post("/code-agent/repo-token", std::move(project), 30s);
  auto reply = TRY(http::fetch(context, request));
  if (reply.status != 200) return fail("repo token request failed (HTTP {})", reply.status);
  auto decoded = json::decode<RepoAccess>(reply.body);
  wipe(reply.body);
  if (!decoded) return fail("malformed repo token response");
  if (decoded->token.empty() || decoded->url.empty()) {
    return fail("the backend returned no usable repo credential");
  }
  decoded->projectID = projectID;
  decoded->connectorID = connectorID;
  return decoded;
}

Result<fs::path> cloneOrUpdate(const Context& context, const IsCheckoutBusy& isCheckoutBusy, const fs::path& root,
                               const RepoAccess& repository, const std::string& branch) {
  if (!isRevisionName(branch)) return fail("not the name of a branch: {}", branch);
  TRY_IN("create workspaces dir", files::makeFolders(root, 0755));
  auto clone = TRY(upToDate(context, isCheckoutBusy,
                            {.root = root,
                             .name = repoSlug(repository.url),
                             .url = repository.url,
                             .credentials = credentialsFor(context, repository),
                             .follows = true,
                             .words = firstComplaint},
                            branch));
  TRY_IN("git config", noteOwner(context, repository, clone));
  return clone;
}

Result<Variables> signInFor(const Context& context, const Bridge& bridge, const fs::path& clone) {
  auto setting = [&](const char* name) {
    auto value = gitAnswer(context, clone, {"config", "--local", "--get", name}).value_or("");
    return text::toNumber<std::uint64_t>(value).value_or(0);
  };
  auto project = setting(projectSetting), connector = setting(connectorSetting);
  auto way = wayTo(context, gitAnswer(context, clone, {"remote", "get-url", "origin"}).value_or(""));
  if (project == 0 && connector == 0) return way;
  auto repository = TRY(fetchRepoToken(context, bridge, project, connector));
  if (!isCheckoutOf(context, clone, repository.url)) return way;  // the user has given it another origin
  return credentialsFor(context, repository);
}

}  // namespace pelora::agents
