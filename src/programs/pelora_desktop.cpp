#include <cstdio>
#include <cstdlib>

#include "shell/embedded.h"
#include "shell/shell.h"

using namespace pelora;

int main(int argc, char** argv) {
  auto settings = shell::builtInSettings();
  auto& platform = platform::start(
      {settings.productName, settings.version, settings.identifier, std::string(shell::embedded::icon)});
  auto& desktop = *new shell::Shell(platform, settings);  // threads may use it to the very end
  int status = desktop.run({argv, argv + argc});

  // Such threads would run into what an ordinary end takes down.
  std::fflush(nullptr);
  std::_Exit(status);
}
