/*
 * Prepares a program's start and its restart in the same process. The two meet in the process's
 * argument memory: takeArguments() blanks links there, and startAnew() reads it back through
 * /proc/self/cmdline. argumentsForNextRun() then drops the blanks and the "--open-url" pairs
 * before execv() gets the rest.
 */
#include "platform/posix/start.h"

#include <linux/close_range.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "base/product_settings.h"
#include "base/text.h"

namespace pelora::platform::posix {

Folders foldersOf(const std::string& identifier) {
  Folders folders;
  folders.home = product::homeFolder();
  folders.appData = fs::path(folders.home) / "Library" / "Application Support" / identifier;
  if (auto executable = files::ownProgram(); !executable.empty()) {
    folders.executable = executable;
    folders.executableFolder = executable.parent_path();
    folders.resources = executable.parent_path() / "resources";
  }
  return folders;
}

std::vector<std::string> takeArguments(int count, char** arguments) {
  std::vector<std::string> taken(arguments, arguments + count);
  for (std::size_t i = 1; i < taken.size(); ++i) {
    // Only the original is overwritten, `taken` keeps the link. Spaces of the same length leave
    // the zero bytes between the arguments in place.
    if (taken[i].starts_with("pelora:")) std::memset(arguments[i], ' ', taken[i].size());
  }
  return taken;
}

std::vector<std::string> takeOpenedURLs(std::vector<std::string>& arguments) {
  std::vector<std::string> urls;
  auto option = arguments.begin();
  while ((option = std::find(option, arguments.end(), "--open-url")) != arguments.end()) {
    auto after = option + 1;
    // {"p", "--open-url", "u", "x"} gives "u" and leaves {"p", "x"}. An option at the very end has
    // no link and is just removed.
    if (after != arguments.end()) urls.push_back(std::move(*after++));
    option = arguments.erase(option, after);
  }
  return urls;
}

std::vector<std::string> argumentsForNextRun(std::string_view commandLine) {
  std::vector<std::string> arguments;
  for (auto argument : text::split(commandLine, std::string_view("\0", 1))) arguments.emplace_back(argument);
  (void)takeOpenedURLs(arguments);
  // What takeArguments() has left of links, and the nothing behind the last zero byte.
  std::erase_if(arguments, [](const auto& argument) { return text::isBlank(argument); });
  return arguments;
}

void startAnew(const std::string& executable) {
  auto arguments = argumentsForNextRun(files::read("/proc/self/cmdline").value_or(""));
  std::vector<char*> pointers;
  for (auto& argument : arguments) pointers.push_back(argument.data());
  // execv() needs the null at the end. The pointers lead into `arguments`, which mustn't change
  // from here on.
  pointers.push_back(nullptr);

  ::close_range(3, ~0u, CLOSE_RANGE_CLOEXEC);
  ::signal(SIGPIPE, SIG_DFL);  // what is ignored stays ignored in the new run
  ::execv(executable.c_str(), pointers.data());
  // Reached only when execv() fails. Otherwise descriptors from 3 up close with the change, while
  // 0 to 2 stay as the new run's streams.
  fmt::print(stderr, "{}: can't be started again: {}\n", executable, Error::ofSystem(errno).text());
  ::_exit(1);
}

}  // namespace pelora::platform::posix
