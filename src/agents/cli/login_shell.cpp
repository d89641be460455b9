#include "agents/cli/login_shell.h"

#include <pwd.h>
#include <unistd.h>

#include "base/text.h"
#include "bridge/bundled_tools.h"

namespace pelora::agents {

namespace {

// Start-up files may print before and after it.
constexpr std::string_view begin = "<pelora-variables>", end = "</pelora-variables>";

// What a shell says of itself.
constexpr auto ofItself = {"_", "OLDPWD", "PWD", "SHLVL"};

Result<Variables> askShell(const Context& context) {
  // Some have Node.js set up only by its first call, as that takes long.
  auto line = fmt::format("node --version; printf '{}'; env -0; printf '{}'", begin, end);
  // Not what is added for other programs: it would come back as the shell's own, and stay when it has changed.
  Command shell{.program = userShell(), .arguments = {"-lic", line}, .environment = Environment::inherited()};
  auto output = run(context, shell).output;
  auto from = output.find(begin), to = output.rfind(end);
  if (from == output.npos || to == output.npos || from + begin.size() >= to) return fail("it didn't get so far");
  from += begin.size();
  Variables variables;
  for (auto variable : text::split(std::string_view(output).substr(from, to - from), std::string_view("\0", 1))) {
    auto at = std::min(variable.find('='), variable.size());
    bool isOurs = at < variable.size() && !text::isOneOf(variable.substr(0, at), ofItself);
    if (isOurs) variables.emplace(variable.substr(0, at), variable.substr(at + 1));
  }
  variables["PATH"] = behindBundledTools(variables["PATH"]);
  Environment::complete(variables);
  return variables;
}

}  // namespace

// What cron starts is told /bin/sh, whatever the user's own is.
std::string userShell() {
  auto shell = text::trimmed(environmentVariable("SHELL"));
  if (!shell.empty() && shell != "/bin/sh") return shell;
  static const auto* user = ::getpwuid(::getuid());
  return user ? user->pw_shell : "/bin/sh";
}

LoginShell::LoginShell(const Context& life, Times times)
    : times_(times),
      first_(Event::atLatestWith(life)),
      variables_(life, "login shell", [times, first = first_](const Context& context) {
        auto answer = askShell(context.within(times.limit));
        first.set();
        return answer;
      }) {}

void LoginShell::ask(const Context& context) {
  auto answer = variables_.renew(times_.holds);
  if (variables_.takes() < times_.patience) (void)answer.await(context.within(times_.patience));
}

}  // namespace pelora::agents
