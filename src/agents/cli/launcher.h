#pragma once

#include <mutex>
#include <optional>
#include <set>

#include "agents/cli/login_shell.h"
#include "base/files.h"
#include "bridge/bridge.h"

namespace pelora::agents {

// Finds the programs of the user's agents, as their login shell would or where the developer environment says, and
// makes the commands that start them. What the disk can tell is looked up each time, so a program is found as soon
// as it is installed. Any thread may call.
class Launcher {
 public:
  using TellSkills = std::function<std::string(const Context& context, std::string& known)>;
  explicit Launcher(
      Bridge& bridge, LoginShell::Times times = {}, TellSkills tellSkills = [](auto&&...) { return std::string(); })
      : bridge_(bridge), loginShell_(bridge.context(), times), tellSkills_(std::move(tellSkills)) {}

  // Waits until the login shell has told its variables, or has failed to: a minute at most, and only the first time.
  // Whatever begins before lacks the user's tools.
  void awaitLoginShell(const Context& context) { loginShell_.awaitFirst(context); }

  // The agent's program; empty when it isn't there. Takes less than a millisecond for one that is, else up to some
  // seconds.
  fs::path resolveCLILaunch(const Context& context, std::string_view agent);

  // Any program of this system, such as "node". The OpenCode of the desktop application goes before the user's own.
  std::optional<fs::path> findOnHost(const Context& context, const std::string& program);

  // For runs, which start the one of this system whatever the developer environment says.
  Result<fs::path> resolveOpencodeBinary(const Context& context);

  // Whether the agent can do runs.
  bool hasProgram(const Context& context, std::string_view agent);

  // The agent's program for run() or Child. One that wasn't found fails to start.
  //   auto command = launcher.newCLICommand(context, "codex", {"exec", "--", "-"}, variables);
  //   command.folder = worktree;
  Command newCLICommand(const Context& context, std::string_view agent, const std::vector<std::string>& arguments,
                        const Variables& extra = {});

  // What `program` gets that is started for the user: the variables of this process and of the user's shell, and
  // `extra` ones. Never the secret of the bridge, as agents' commands can print their variables: tool servers get it
  // from a file.
  Environment cliChildEnv(const fs::path& program = {}, const Variables& extra = {}) const;

  // The same for an agent. Agents look around everywhere, and files of a repository can pass for another one, whose
  // settings name programs: their git gets the `gitSettings`. And the servers of tmux and Gradle that they have started
  // end with them, so those mustn't do the user's work.
  Environment agentEnv(const fs::path& program, const Variables& extra = {}) const;

  struct Availability {
    bool found = false;
    std::string detail;  // "found at /usr/local/bin/codex", or what to do about it
  };
  Availability cliDiag(const Context& context, std::string_view agent);

  // After something was installed.
  void resetCLILaunchCache();

  // The organisation's skills that are always on, as chat::alwaysOnInstructions() gives them.
  std::string skillsFor(const Context& context, std::string& known) const {
    return tellSkills_(context.within(3s), known);
  }

  Bridge& bridge() const { return bridge_; }

 private:
  // The folder for temporary files of OpenCode and Claude, which unpack a library there and load it. In the system's
  // temporary folder, an agent could replace the library from within its sandbox.
  std::string folderForLibraries() const;

  bool works(const Context& context, const std::string& program);

  Bridge& bridge_;
  LoginShell loginShell_;
  const TellSkills tellSkills_;
  std::mutex mutex_;
  std::set<std::string> working_;  // programs named by the user that have been seen to work
};

// The program that the user has named for this agent; empty when there is none.
std::string chosenProgram(const DevEnvironment& environment, std::string_view agent);

// What pages say of an agent whose program isn't there.
std::string cliNotFoundMessage(std::string_view agent);

}  // namespace pelora::agents
