#pragma once

#include "agents/repositories/clones.h"
#include "bridge/bridge.h"
#include "bridge/room.h"

namespace pelora::agents {

// The bridge's own clones of remote repositories. They are made on first use and fetched on each later one. Local
// changes are never overwritten: the call fails instead. Any thread may call.
class Repositories {
 public:
  // `limit` is for one operation, including the wait for others on the same repository.
  Repositories(Bridge& bridge, IsCheckoutBusy isCheckoutBusy, Duration limit = 120s)
      : bridge_(bridge), isCheckoutBusy_(std::move(isCheckoutBusy)), limit_(limit) {}

  Room room();

  // Returns the clone's folder, with `branch` checked out unless that is empty. `follows` is that of Clone.
  Result<fs::path> cloneOrUpdateRepo(const Context& context, const std::string& url, const std::string& branch,
                                     bool follows = false);

  // The same in a folder of the user's choice.
  Result<fs::path> cloneOrUpdateRepoInRoot(const Context& context, const std::string& url, const std::string& branch,
                                           const fs::path& root);

 private:
  void handleCodeAgentClone(http::Request& request, http::ResponseWriter& reply);
  void handleCodeAgentBranches(http::Request& request, http::ResponseWriter& reply);
  void handleCodeAgentWorkspace(http::Request& request, http::ResponseWriter& reply);

  Result<fs::path> cloneOrUpdateRepoAt(const Context& context, const std::string& url, const std::string& branch,
                                       const fs::path& root, const std::string& name, bool follows);
  fs::path ownRoot() const { return bridge_.config()->dataFolder() / "repos"; }

  Bridge& bridge_;
  const IsCheckoutBusy isCheckoutBusy_;
  const Duration limit_;
};

// Whether it is the address of a remote repository that git can't take for anything else.
bool isCloneableGitURL(std::string_view url);

// Git's error messages for pages and logs: without addresses and secrets, and with what to do where a sign-in is
// missing.
std::string sanitizeCodeAgentGitDiagnostic(std::string text);

}  // namespace pelora::agents
