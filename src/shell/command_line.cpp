#include "shell/command_line.h"

#include <cstdio>

#include "base/text.h"
#include "base/version.h"

namespace pelora::shell {

namespace {

constexpr char usage[] =
    R"(usage: pelora-desktop [options] [link]

Opens the window, or brings the one that is open to the front.

  --open-url LINK   show what a link that begins with "pelora:" leads to
  --version, -v     print the version
)";

}  // namespace

std::optional<int> answerCommandLine(const std::vector<std::string>& arguments) {
  for (std::size_t i = 1; i < arguments.size(); ++i) {
    const auto& argument = arguments[i];
    auto option = argument.starts_with("--") ? argument.substr(1) : argument;
    if (option == "-version" || option == "-v") {
      fmt::print("pelora-desktop {}\n", version);
      return 0;
    }
    if (option == "-help" || option == "-h") {
      fmt::print("{}", usage);
      return 0;
    }
    if (argument == "--open-url") {
      ++i;  // desktops leave the link out when the user starts the program by itself
    } else if (!argument.starts_with("pelora:")) {
      auto what = argument.starts_with('-') ? "unknown option" : "unexpected argument";
      fmt::print(stderr, "{} {}\n{}", what, text::quote(argument), usage);
      return 2;
    }
  }
  return {};
}

}  // namespace pelora::shell
