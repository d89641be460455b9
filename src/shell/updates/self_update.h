#pragma once

#include <string>

#include "base/queue.h"
#include "base/tasks.h"
#include "platform/platform.h"
#include "shell/bridge/supervisor.h"
#include "shell/pages/call.h"
#include "shell/settings.h"

namespace pelora::shell {

// The program replaces itself by a newer release that the service has signed.
class SelfUpdate {
 public:
  SelfUpdate(platform::Platform& platform, const ShellSettings& settings, BridgeSupervisor& bridge, Tasks& tasks)
      : platform_(platform), settings_(settings), bridge_(bridge), tasks_(tasks) {}

  // Looks for one, asks the user, downloads, verifies, stops the bridge, installs and restarts. With
  // `interactive` it also says when there is nothing new. Waits for the user's answers, and for an update that is
  // under way.
  Result<> runDesktopUpdate(const Context& context, bool interactive);

  // The same in the background: once at the start, and whenever the user asks for it.
  void checkAtStart();
  void checkNow();

  Commands commands();  // check_for_updates_now

 private:
  struct Package;
  struct Release;

  Result<std::optional<Release>> newerRelease(const Context& context) const;
  void showUpToDate();
  void showFailure(const std::string& what, const Error& reason);
  bool userWants(const Release& release);
  bool userIsReady(const Release& release, bool agentsWork);
  bool mayRestart(const Context& context, const Release& release);
  Result<std::string> download(const Context& context, const Package& package) const;
  Result<> install(const Context& context, const Release& release);

  platform::Platform& platform_;
  const ShellSettings& settings_;
  BridgeSupervisor& bridge_;
  Tasks& tasks_;
  TaskLock updating_;
  TaskLock::Held installed_;  // keeps others from another update until the program has restarted
};

}  // namespace pelora::shell
