#include "http/proxies.h"
#include "platform/posix/start.h"
#include "shell/command_line.h"
#include "shell/embedded.h"
#include "shell/shell.h"

using namespace pelora;

int main(int argc, char** argv) {
  auto arguments = platform::posix::takeArguments(argc, argv);
  if (auto status = shell::answerCommandLine(arguments)) return *status;

  http::settleProxies();
  auto settings = shell::builtInSettings();
  auto& platform = platform::start(
      {settings.productName, settings.version, settings.identifier, std::string(shell::embedded::icon)});
  platform::end(shell::runDesktop(platform, settings, arguments));
}
