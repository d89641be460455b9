/*
 * Answers three POST routes of the bridge with JSON: one clones or updates a repository, one lists
 * its remote branches, and one describes a checkout that is already on disk. The first two share
 * readCloneRequest, which trims the fields and refuses unusable addresses before any git command
 * runs, and then go through the clone functions of Repositories. The third goes through
 * inspectCheckout, which validates the folder, fetches from its origin and collects its state.
 * Once a request has been accepted, a failing clone or branch listing is reported with status 200
 * and an "error" member. Malformed requests get 400, as does a folder that fails inspection.
 */
#include <re2/re2.h>

#include "agents/repositories/branch_lists.h"
#include "agents/repositories/git_command.h"
#include "agents/repositories/prepared_workspaces.h"
#include "agents/repositories/project_clones.h"
#include "agents/repositories/repositories.h"
#include "agents/repositories/repository_slug.h"
#include "base/json_object.h"
#include "base/text.h"
#include "http/replies.h"

namespace pelora::agents {

namespace {

// 16 << 10 is 16384. Only the workspace route passes a limit of its own to readJSON; the other two
// use its default.
constexpr std::size_t longestWorkspaceRequest = 16 << 10;

// The clone and branches routes both read this, though the latter uses only the address.
// readCloneRequest refills it by position, so reordering the members would swap their values
// without a compile error, as all are strings.
struct CloneRequest {
  std::string repoURL, branch, destinationRoot;

  void members(auto&& json) {
    json("RepoURL", repoURL);
    json("Branch", branch);
    json("DestinationRoot", destinationRoot);
  }
};

// An empty or missing repoURL means that there is no project to compare with: inspectCheckout then
// accepts a checkout of any repository.
struct WorkspaceRequest {
  std::string workspace, repoURL;

  void members(auto&& json) {
    json("Workspace", workspace);
    json("RepoURL", repoURL);
  }
};

// `branches` may be out of date when `warning` is set, and the warning is left out of the JSON
// when empty.
struct WorkspaceReply {
  std::string path, origin, currentBranch;
  std::vector<std::string> branches;
  bool dirty = false;
  std::string warning;

  void members(auto&& json) {
    json("path", path);
    json("origin", origin);
    json("currentBranch", currentBranch);
    json("branches", branches);
    json("dirty", dirty);
    json("warning", warning, json::OmitEmpty);
  }
};

// The user part of a web address may hold a token.
std::string withoutSignIn(std::string url) {
  static const re2::RE2 signIn(R"((?i)^(https?://)[^/]*@)");
  re2::RE2::Replace(&url, signIn, R"(\1)");
  return url;
}

// None: it has been refused.
std::optional<CloneRequest> readCloneRequest(const http::Request& request, http::ResponseWriter& reply) {
  auto body = http::readJSON<CloneRequest>(request);
  if (!body) {
    http::writeError(reply, 400, "bad JSON: " + body.error().text());
    return {};
  }
  *body = {text::trimmed(body->repoURL), text::trimmed(body->branch), text::trimmed(body->destinationRoot)};
  // After the trimming, so that blanks around a pasted address don't get it refused.
  if (isCloneableGitURL(body->repoURL)) return *body;
  http::writeError(reply, 400, "enter a valid git URL (https://, ssh://, or git@host:owner/repo)");
  return {};
}

// The checks go from cheap to costly: the folder, its top level, its origin, and the match with
// the project all come before the fetch, so a wrong folder is refused without touching the
// network. The first failure ends the inspection.
Result<WorkspaceReply> inspectCheckout(const Bridge& bridge, const Context& context, const WorkspaceRequest& request,
                                       Duration limit) {
  auto path = text::trimmed(request.workspace);
  TRY(validateWorkspace(path));
  auto top = gitAnswer(context, path, {"rev-parse", "--show-toplevel"});
  // A folder inside the repository has another top level than itself, and is refused like one
  // without a repository.
  if (!top || !sameWorkspacePath(*top, path)) return fail("choose the repository's top-level folder");
  auto origin = gitAnswer(context, path, {"remote", "get-url", "origin"});
  if (!origin) return fail("the selected checkout has no origin remote");
  if (!gitRemoteHostPath(request.repoURL).empty() && !isCheckoutOf(context, path, request.repoURL)) {
    return fail("the selected checkout does not match this project's repository");
  }
  // `limit` covers the sign-in and the fetch. The local commands run under the caller's context,
  // so they can still answer after a fetch has used up its time.
  auto fetching = context.within(limit);
  auto signIn = signInFor(fetching, bridge, path).value_or(Variables());
  // A failed fetch is no failure of the inspection: it only leads to the warning below. It must
  // come before the branches are listed, or new ones at the remote would be missing.
  bool isFresh = fetchFrom(fetching, path, "origin", signIn).succeeded().has_value();
  WorkspaceReply found{.path = path, .origin = withoutSignIn(*origin)};
  found.currentBranch = TRY(gitCurrentBranch(context, path));
  auto changes = uncommittedChanges(context, path);
  if (!changes) return fail("could not inspect the selected checkout");
  found.dirty = !changes->empty();
  auto branches = listWorkspaceBranches(context, path);
  if (!branches) return fail("could not list branches in the selected checkout");
  found.branches = std::move(*branches);
  if (!isFresh) {
    found.warning = "The remote could not be refreshed. Showing branches already known to this checkout.";
  }
  return found;
}

}  // namespace

Room Repositories::room() {
  Room room;
  room.answer("POST", "/code-agent/clone", http::with(&Repositories::handleCodeAgentClone, *this));
  room.answer("POST", "/code-agent/branches", http::with(&Repositories::handleCodeAgentBranches, *this));
  room.answer("POST", "/code-agent/workspace", http::with(&Repositories::handleCodeAgentWorkspace, *this));
  return room;
}

void Repositories::handleCodeAgentClone(http::Request& request, http::ResponseWriter& reply) {
  // When this is empty, the refusal has already been written, and a handler must not write another
  // reply.
  auto wanted = readCloneRequest(request, reply);
  if (!wanted) return;
  const auto& [url, branch, root] = *wanted;
  auto folder = root.empty() ? cloneOrUpdateRepo(request.context, url, branch)
                             : cloneOrUpdateRepoInRoot(request.context, url, branch, root);
  if (folder) return http::writeJSON(reply, 200, json::object("path", folder->string()));
  // Status 200 here too: the page tells failure by the empty path and the "error" member.
  http::writeJSON(reply, 200, json::object("path", "", "error", sanitizeCodeAgentGitDiagnostic(folder.error().text())));
}

void Repositories::handleCodeAgentBranches(http::Request& request, http::ResponseWriter& reply) {
  auto wanted = readCloneRequest(request, reply);
  if (!wanted) return;
  const auto& url = wanted->repoURL;
  // For the log. gitRemoteHostPath leaves out the user part of the address, and the quotes keep
  // text from the request apart from the other fields.
  auto repository = text::quote(gitRemoteHostPath(url));
  // No branch is asked for, so none gets checked out just to list them.
  auto folder = cloneOrUpdateRepo(request.context, url, "");
  // If the update failed, an earlier clone may still be there. cloneFolder works out its path from
  // the same address, and returns one even where nothing has been cloned.
  auto known = folder ? *folder : cloneFolder(request.context, ownRoot(), repoSlug(url), url);
  auto branches = listRemoteBranches(request.context, known);
  if (folder && branches) {
    bridge_.diagf("code_agent_branches result=success repo={} branches={} default={}", repository,
                  branches->names.size(), text::quote(branches->defaultBranch));
    return http::writeJSON(
        reply, 200,
        json::object("path", folder->string(), "branches", branches->names, "defaultBranch", branches->defaultBranch));
  }
  // The success case has returned, so if there is a folder, it is the listing that failed and
  // `branches` holds an error. The folder's error comes first, even when the listing of the old
  // clone worked.
  auto error = sanitizeCodeAgentGitDiagnostic((folder ? branches.error() : folder.error()).text());
  bridge_.diagf("code_agent_branches result=error repo={} error={}", repository, text::quote(error));
  // Without a default branch the old list isn't offered, and the error goes out with an empty one.
  if (!branches || branches->defaultBranch.empty()) {
    return http::writeJSON(reply, 200, json::object("branches", std::vector<std::string>(), "error", error));
  }
  // What the remote had at an earlier visit.
  http::writeJSON(reply, 200,
                  json::object("path", known.string(), "branches", branches->names, "defaultBranch",
                               branches->defaultBranch, "error", error, "stale", true));
}

void Repositories::handleCodeAgentWorkspace(http::Request& request, http::ResponseWriter& reply) {
  auto body = http::readJSON<WorkspaceRequest>(request, longestWorkspaceRequest);
  if (!body) return http::writeError(reply, 400, "bad JSON");
  auto found = inspectCheckout(bridge_, request.context, *body, limit_);
  if (!found) return http::writeError(reply, 400, found.error().text());
  http::writeJSON(reply, 200, *found);
}

}  // namespace pelora::agents
