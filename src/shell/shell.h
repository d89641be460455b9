#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/components.h"
#include "platform/platform.h"
#include "shell/pages/call.h"
#include "shell/settings.h"

namespace pelora::shell {

// The desktop program: what its modules share. A module keeps its state in an object of its own:
//   BridgeSupervisor& bridgeSupervisor(Shell& shell) {
//     return shell.component<BridgeSupervisor>([&] { return std::make_unique<BridgeSupervisor>(shell); });
//   }
// The shell lives until the process ends, so work on any thread may hold a reference to it.
class Shell {
 public:
  Shell(platform::Platform& platform, ShellSettings settings);

  // Sets everything up, shows the window and returns the program's exit status. `arguments` begin
  // with the program.
  int run(const std::vector<std::string>& arguments);

  platform::Platform& platform() { return platform_; }
  const ShellSettings& settings() const { return settings_; }

  // Sends an event to every page that listens. Any thread; never waits.
  void emit(std::string_view event, std::string payloadJSON);
  void emitStringEvent(std::string_view event, std::string_view payload);

  // Runs `work` on a thread that nobody waits for; it may still run when the program ends.
  void startTask(const std::string& name, std::function<void()> work);

  // Runs `work` once, on the main thread, when the program is about to end. It may take its time, but
  // nothing that it waits for may itself wait for the main thread.
  void atExit(std::function<void()> work);

  template <class T, class Make>
  T& component(Make make) {
    return components_.get<T>(std::move(make));
  }
  template <class T>
  T* existing() {
    return components_.existing<T>();
  }

 private:
  void runExitWork();

  platform::Platform& platform_;
  const ShellSettings settings_;
  Components components_;

  std::mutex mutex_;
  std::vector<std::function<void()>> exitWork_;
};

// One line on standard error, as every log line of the shell.
void logLine(std::string_view text);

}  // namespace pelora::shell
