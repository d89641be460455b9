/*
 * Turns the program's arguments into a CommandLine, or into an error that names what can't be
 * meant. parseCommandLine() writes through two tables of pointers, one for switches and one for
 * options with a value, converts port and profile after the loop, and leaves combinations to
 * check(). When an option is repeated, the last value wins.
 */
#include "bridge/command_line.h"

#include <map>

#include "base/text.h"

namespace pelora {

const char usage[] =
    R"(usage: pelora-bridge [options]

  --mode stdio|daemon        serve an agent over standard input and output (the default), or the
                             desktop application and local programs over HTTP
  --runtime desktop|hosted   the runtime profile (default: desktop)
  --config FILE              the configuration (default: the user's own)
  --mcp-context FILE         for whom an agent works
  --port N                   where the daemon listens on 127.0.0.1 (default: a free port)
  --version, -v              print the version
)";

namespace {

// Whether all of them can be meant together.
Result<> check(const CommandLine& line) {
  bool isDaemon = line.mode == "daemon";
  if (!isDaemon && line.mode != "stdio") return fail("unknown mode {}", text::quote(line.mode));
  // An unknown mode fails even with --version, but the combinations below don't matter when only
  // the version or the help is wanted.
  if (line.version || line.help) return {};
  if (isDaemon && !line.mcpContext.empty()) return fail("--mcp-context needs stdio mode");
  // As stdio is the default mode, "--runtime hosted" alone fails here too; it needs "--mode
  // daemon".
  if (!isDaemon && line.runtime == RuntimeProfile::hosted) {
    return fail("the hosted runtime profile does not support stdio mode");
  }
  return {};
}

}  // namespace

// The program's own name must not be among the arguments: it would fail as unexpected.
Result<CommandLine> parseCommandLine(const std::vector<std::string_view>& arguments) {
  CommandLine line;
  std::string port = "0", runtime = "desktop";
  const std::map<std::string_view, bool*> switches = {
      {"version", &line.version}, {"v", &line.version}, {"help", &line.help}, {"h", &line.help}};
  const std::map<std::string_view, std::string*> settings = {{"mode", &line.mode},
                                                             {"runtime", &runtime},
                                                             {"config", &line.config},
                                                             {"mcp-context", &line.mcpContext},
                                                             {"port", &port}};

  // A turn takes one argument, or two when the value follows separately. That value is taken
  // whatever it looks like: "--config --port" sets the configuration file to "--port".
  for (auto next = arguments.begin(); next != arguments.end();) {
    auto argument = *next++;
    auto option = argument;
    for (int dashes = 0; dashes < 2 && option.starts_with('-'); ++dashes) option.remove_prefix(1);
    if (option.size() == argument.size()) return fail("unexpected argument {}", text::quote(argument));

    auto name = option.substr(0, option.find('='));
    // Looks for the whole option, not the name, so "--version=1" is no switch and fails as
    // unknown.
    if (auto found = switches.find(option); found != switches.end()) {
      *found->second = true;
    } else if (auto setting = settings.find(name); setting == settings.end()) {
      return fail("unknown option {}", text::quote(argument));
    } else if (name != option) {
      *setting->second = option.substr(name.size() + 1);
    } else if (next == arguments.end()) {
      return fail("option {} needs a value", argument);
    } else {
      *setting->second = *next++;
    }
  }
  auto number = text::toNumber<std::uint16_t>(port);
  if (!number) return fail("{} is no port", text::quote(port));
  line.port = *number;
  auto profile = withName<RuntimeProfile>(text::lower(text::trim(runtime)));
  if (!profile) return fail("unknown runtime profile {}", text::quote(runtime));
  line.runtime = *profile;
  TRY(check(line));
  return line;
}

}  // namespace pelora
