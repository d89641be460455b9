#include "shell/embedded.h"
#include "shell/shell.h"

using namespace pelora;

int main(int argc, char** argv) {
  auto settings = shell::builtInSettings();
  auto& platform = platform::start(
      {settings.productName, settings.version, settings.identifier, std::string(shell::embedded::icon)});
  platform::end(shell::runDesktop(platform, settings, {argv, argv + argc}));
}
