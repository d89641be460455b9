#pragma once

#include <string>
#include <string_view>
#include <thread>

#include "platform/scripted/scripted.h"
#include "shell/shell.h"

namespace pelora::shell {

// The program's own settings, but with nobody to call.
ShellSettings offlineSettings();

// The desktop program on a scripted desktop, from its start to its end. The test is its user and its
// pages:
//   RunningShell running;
//   EXPECT_EQ(running.invoke("is_msix_install_cmd"), "false");
class RunningShell {
 public:
  // `prepare` may change the desktop before the program looks at it.
  explicit RunningShell(std::function<void(platform::ScriptedPlatform& desktop)> prepare = {},
                        ShellSettings settings = offlineSettings(),
                        std::vector<std::string> arguments = {"pelora-desktop"});
  ~RunningShell() { stop(); }

  platform::ScriptedPlatform desktop;

  // Calls a command as the page client in `window` does. Gives the answer's JSON text, or the error's
  // text after "error: ".
  std::string invoke(std::string_view command, std::string_view arguments = "{}", const std::string& window = "main");

  // The same from anywhere, with any message.
  std::string call(platform::PageCall call);

  // The key that this run has given to its page client.
  std::string invokeKey() const;

  // Waits for the next event of this name in the main window's page, and gives its payload's JSON
  // text. The page hears what is sent from the first wait or listen() on.
  void listen(std::string_view event);
  std::string awaitEvent(std::string_view event);

  // Ends the program, as its user does, and gives its exit status.
  int stop();

 private:
  const ShellSettings settings_;
  std::vector<std::pair<std::string, std::string>> heard_;
  int status_ = -1;
  std::thread main_;
};

}  // namespace pelora::shell
