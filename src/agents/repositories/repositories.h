#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "base/process.h"
#include "base/queue.h"
#include "bridge/bridge.h"
#include "bridge/room.h"

namespace pelora::agents {

// Whether an agent works in the user's own checkout there.
using IsCheckoutBusy = std::function<bool(const fs::path& checkout)>;

// The bridge's own clones of remote repositories. They are made when first asked for, and brought up to date whenever
// they are asked for again. Nothing that somebody has changed there is lost: that fails instead. Any thread may call.
class Repositories {
 public:
  // One operation takes `limit` at most, with the wait for another one on the same repository.
  Repositories(Bridge& bridge, IsCheckoutBusy isCheckoutBusy, Duration limit = 120s)
      : bridge_(bridge), isCheckoutBusy_(std::move(isCheckoutBusy)), limit_(limit) {}

  Room room();

  // The clone's folder, with `branch` checked out unless that is empty.
  Result<fs::path> cloneOrUpdateRepo(const Context& context, const std::string& url, const std::string& branch);

  // The same in a folder of the user's choice.
  Result<fs::path> cloneOrUpdateRepoInRoot(const Context& context, const std::string& url, const std::string& branch,
                                           const fs::path& root);

 private:
  void handleCodeAgentClone(http::Request& request, http::ResponseWriter& reply);
  void handleCodeAgentBranches(http::Request& request, http::ResponseWriter& reply);
  void handleCodeAgentWorkspace(http::Request& request, http::ResponseWriter& reply);

  Result<fs::path> cloneOrUpdateRepoAt(const Context& context, const std::string& url, const std::string& branch,
                                       const fs::path& root, const std::string& name);
  Result<> update(const Context& operation, const fs::path& folder, const std::string& branch) const;
  Turns& repoOperationLock(const std::string& url);
  fs::path ownRoot() const { return bridge_.config()->dataFolder() / "repos"; }

  Bridge& bridge_;
  const IsCheckoutBusy isCheckoutBusy_;
  const Duration limit_;
  std::mutex mutex_;
  std::map<std::string, Turns> repoOperations_;
};

// Whether the address is one of another machine, and in a form that git takes for nothing else.
bool isCloneableGitURL(std::string_view url);

// Clones into `folder`, which gets its files only when the clone is whole. One at a time for each address.
Finished gitClone(const Context& context, const std::string& url, const std::string& branch, const fs::path& folder,
                  const Variables& overrides);

// Learns all that the remotes of a repository have, without asking anybody for a password.
Finished fetchAll(const Context& context, const fs::path& repository);

// Git's words about a failure, for pages and logs.
std::string sanitizeCodeAgentGitDiagnostic(std::string text);

}  // namespace pelora::agents
