#include "agents/providers/provider_login.h"

#include "base/shell_command.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

std::string loginLine(const ManagedExecutable& agent, const fs::path& folder) {
  std::string line = "cd " + shellQuoted(folder.string()) + "; env";
  for (const auto& [name, value] : agent.variables) line += " " + shellQuoted(name + "=" + value);
  line += " " + shellQuoted(agent.program.string());
  for (const auto& word : factsOf(agent.cli).loginArguments) line += " " + shellQuoted(word);
  return line;
}

Result<Command> terminalWindow(const Environment& environment, const std::string& line) {
  auto searchPath = environment.get("PATH");
  if (findProgram("osascript", searchPath)) {
    auto script = "tell application \"Terminal\" to do script " + text::quote(line);
    return Command{.program = "osascript", .arguments = {"-e", script}};
  }
  constexpr auto terminal = "x-terminal-emulator";
  if (!findProgram(terminal, searchPath)) {
    return fail(errors::notFound, "no terminal program was found to open a window; install one that provides {}",
                terminal);
  }
  if (environment.get("DISPLAY").empty() && environment.get("WAYLAND_DISPLAY").empty()) {  // as by cron
    return fail(errors::notFound,
                "Pelora was started without a screen, so no terminal can open; end it and start it "
                "from your applications menu");
  }
  // On its own, so that the window outlives the bridge. So is a sign-in, whose browser would be closed with the window:
  // Claude goes on there once the user is signed in.
  constexpr auto onItsOwn = R"sh(env() { setsid -w env "$@"; }; )sh";
  return Command{.program = "setsid",
                 .arguments = {"--fork", terminal, "-e", "sh", "-c", onItsOwn + line + "; exec \"${SHELL:-sh}\""}};
}

}  // namespace

Result<> openTerminalWindow(Bridge& bridge, const Environment& environment, const std::string& line) {
  auto command = TRY(terminalWindow(environment, line));
  command.environment = environment;
  std::shared_ptr<Child> opening = TRY(Child::start(command, {}));
  // The system may first ask the user whether the bridge may do that.
  return bridge.tasks().start("terminal", [opening](const Context& context) { (void)opening->wait(context); });
}

Result<> openManagedProviderLogin(const Launcher& launcher, const ManagedExecutable& agent, const fs::path& folder) {
  auto line = loginLine(agent, folder);
  auto opened = openTerminalWindow(launcher.bridge(), launcher.cliChildEnv(agent.program), line);
  if (opened || !opened.error().is(errors::notFound)) return opened;
  return fail(errors::notFound, "{}, or run this yourself: {}", opened.error().text(), line);
}

}  // namespace pelora::agents
