#pragma once

#include "agents/cli/launcher.h"
#include "fakes/machine.h"

namespace pelora::agents {

// A machine on which agents' programs are looked for.
struct Machine : fakes::Machine {
  using fakes::Machine::Machine;
  ~Machine() { bridge->tasks().stop(); }  // before the launcher goes

  fakes::Variable codexHome{"CODEX_HOME", ""}, claudeHome{"CLAUDE_CONFIG_DIR", ""};
  Launcher launcher{*bridge, {.patience = 30s}};
};

}  // namespace pelora::agents
