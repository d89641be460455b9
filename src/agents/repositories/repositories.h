#pragma once

#include "agents/repositories/clones.h"
#include "bridge/bridge.h"
#include "bridge/room.h"

namespace pelora::agents {

// The bridge's own clones of remote repositories. They are made when first asked for, and brought up to date whenever
// they are asked for again. Nothing that somebody has changed there is lost: that fails instead. Any thread may call.
class Repositories {
 public:
  // One operation takes `limit` at most, with the wait for another one on the same repository.
  Repositories(Bridge& bridge, IsCheckoutBusy isCheckoutBusy, Duration limit = 120s)
      : bridge_(bridge), isCheckoutBusy_(std::move(isCheckoutBusy)), limit_(limit) {}

  Room room();

  // The clone's folder, with `branch` checked out unless that is empty. One that `follows` takes the remote's commits
  // in the place of its own where the two have parted, as a Clone does.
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

// Whether the address is one of another machine, and in a form that git takes for nothing else.
bool isCloneableGitURL(std::string_view url);

// Git's words about a failure, for pages and logs.
std::string sanitizeCodeAgentGitDiagnostic(std::string text);

}  // namespace pelora::agents
