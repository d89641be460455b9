#include "agents/cli/login_shell.h"

#include "agents/cli/cli_launch.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// Start-up files may print before and after it.
constexpr std::string_view begin = "<pelora-path>", end = "</pelora-path>";

Result<std::string> askShell(const Context& context) {
  auto line = fmt::format(R"(printf '{}%s{}' "$PATH")", begin, end);
  auto output = run(context, {.program = userShell(), .arguments = {"-lic", line}}).output;
  auto from = output.rfind(begin), to = output.rfind(end);
  if (from == output.npos || to == output.npos || from + begin.size() >= to) return fail("it didn't get so far");
  from += begin.size();
  auto path = output.substr(from, to - from);
  Environment::alsoSearch(path);
  return path;
}

}  // namespace

LoginShell::LoginShell(const Context& life, Times times)
    : times_(times), searchPath_(life, "login shell", [times](const Context& context) {
        return askShell(context.within(times.limit));
      }) {}

void LoginShell::ask(const Context& context) {
  auto answer = searchPath_.renew(times_.holds);
  if (searchPath_.takes() < times_.patience) (void)answer.await(context.within(times_.patience));
}

}  // namespace pelora::agents
