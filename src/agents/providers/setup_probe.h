#pragma once

#include "agents/access/agent_facts.h"
#include "agents/cli/agent_executables.h"
#include "base/kept_answer.h"
#include "runtime/protocol/provider_instance.h"

// Whether an agent's program can be used: installed, signed in, and of a version that was tried.
namespace pelora::agents {

// The agent's program, with variables for homes of its own.
Result<ManagedExecutable> managedCLISetup(Launcher& launcher, const Context& context, const std::string& agent);

// Where the agents have these homes: `ai-runtime/providers` in the data folder.
fs::path managedProvidersFolder(const Config& config);

struct ManagedSetupStatus {
  bool installed = false, authenticated = false;
  bool verified = false;  // as the executable
  std::string version;
  std::string message;  // why the agent can't be used

  bool operator==(const ManagedSetupStatus&) const = default;
};

struct SetupProbeTimes {
  Duration holds = 3s;            // how long an answer is good enough
  Duration signedInHolds = 1min;  // the same, when it is that all is well
  Duration patience = 4s;         // of callers, with a program that couldn't be used: it may have been mended
  Duration answer = 2min;         // of the program, which may take a minute to start on a busy computer
};

// Asks the program itself, which takes a second or two, and minutes when the computer is busy or the program hangs.
// That goes on when a caller has waited long enough, and the last answer counts meanwhile. Any thread may call.
class ManagedSetupProbe {
 public:
  ManagedSetupProbe(Launcher& launcher, ManagedExecutable executable, SetupProbeTimes times = {});

  ManagedSetupStatus status(const Context& context);

 private:
  ManagedSetupStatus unanswered() const;
  Result<ManagedSetupStatus> askAgain(const Context& context) const;
  ManagedSetupStatus askProgram(const Context& context) const;
  Finished ask(const Context& context, const std::vector<std::string>& arguments) const;

  Launcher& launcher_;
  const ManagedExecutable executable_;
  const SetupProbeTimes times_;
  KeptAnswer<ManagedSetupStatus> status_;
};

// The status of the program that would be found now. Takes up to 18 s.
ManagedSetupStatus managedCLISetupStatus(Launcher& launcher, const Context& context, const std::string& agent);

// A newer version is "ready" all the same.
runtime::AdapterHealth managedHealth(const ManagedSetupStatus& status, const ManagedCompatibility& tried);

}  // namespace pelora::agents
