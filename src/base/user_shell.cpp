#include "base/user_shell.h"

#include <pwd.h>
#include <unistd.h>

#include "base/text.h"

namespace pelora {

namespace {

// What a shell says of itself, and what it is told here.
constexpr auto ofItself = {"_", "OLDPWD", "PWD", "SHLVL", "TMUX", "ZELLIJ"};

// The marks stand nowhere in the line itself: start-up files may print what they read.
std::string tellVariables(std::string_view mark) {
  return fmt::format("printf '<%s>' {0}; env -0; printf '</%s>' {0}; ", mark);
}

Result<Variables> variablesIn(std::string_view output, std::string_view mark) {
  const auto begin = fmt::format("<{}>", mark), end = fmt::format("</{}>", mark);
  // Start-up files may print before and after it.
  auto from = output.find(begin), to = output.rfind(end);
  if (from == output.npos || to == output.npos || from + begin.size() >= to) return fail("it didn't get so far");
  from += begin.size();
  Variables variables;
  for (auto variable : text::split(output.substr(from, to - from), std::string_view("\0", 1))) {
    auto at = std::min(variable.find('='), variable.size());
    bool isOurs = at < variable.size() && !text::isOneOf(variable.substr(0, at), ofItself);
    if (isOurs) variables.emplace(variable.substr(0, at), variable.substr(at + 1));
  }
  return variables;
}

// What the shell prints when it carries out that line.
std::string askShell(const Context& context, const std::string& line, std::string_view lastMark) {
  // Not what is added for other programs: it would come back as the shell's own, and stay when it has changed.
  Command shell{.program = userShell(), .arguments = {"-lic", line}, .environment = Environment::inherited()};
  // Start-up files that open such a program, often in the place of the shell, don't when they are in one.
  for (const auto* program : {"TMUX", "ZELLIJ"}) {
    if (shell.environment->get(program).empty()) shell.environment->set(program, ",");  // leads to no other server
  }
  // They may also leave programs that hold its output open.
  const auto asked = context.child();
  const auto end = fmt::format("</{}>", lastMark);
  std::string said;
  auto listen = [&](const Context&, std::string_view bytes) {
    said += bytes;
    if (said.find(end) != said.npos) asked.cancel();
  };
  (void)run(asked, shell, line + "\n", {.output = listen});  // for another shell that they put in its place
  return said;
}

}  // namespace

// What cron starts is told /bin/sh, whatever the user's own is.
std::string userShell() {
  auto shell = text::trimmed(environmentVariable("SHELL"));
  if (!shell.empty() && shell != "/bin/sh") return shell;
  static const std::string own = [] {
    const auto* user = ::getpwuid(::getuid());
    std::string named = user ? user->pw_shell : "";
    return named.empty() || named.ends_with("nologin") || named.ends_with("/false") ? "/bin/sh" : named;
  }();
  return own;
}

Result<std::vector<Variables>> variablesOfShell(const Context& context, const std::vector<std::string>& commands) {
  auto markOf = [](std::size_t i) { return fmt::format("pelora-variables-{}", i); };
  std::string line;
  for (std::size_t i = 0; i < commands.size(); ++i) line += commands[i] + "; " + tellVariables(markOf(i));
  auto output = askShell(context, line, markOf(commands.size() - 1));
  std::vector<Variables> answers;
  for (std::size_t i = 0; i < commands.size(); ++i) answers.push_back(TRY(variablesIn(output, markOf(i))));
  return answers;
}

}  // namespace pelora
