#include "agents/access/project_python.h"

#include "base/paths.h"

namespace pelora::agents {

bool isPythonEnvironment(const fs::path& folder) { return fileExists(folder / "pyvenv.cfg"); }

fs::path pythonEnvironmentOf(const fs::path& folder) {
  auto top = folder;
  while (top.has_relative_path() && !isThere(top / ".git")) top = top.parent_path();
  for (const auto& place : {folder / ".venv", folder / "venv", top / ".venv", top / "venv"}) {
    if (isPythonEnvironment(place)) return place;
  }
  return {};
}

Variables activatePython(Environment& environment, const fs::path& folder) {
  auto python = pythonEnvironmentOf(folder);
  if (python.empty()) return {};
  Variables active{{"PATH", fmt::format("{}/bin:{}", python.string(), environment.get("PATH"))},
                   {"VIRTUAL_ENV", python}};
  for (const auto& [name, value] : active) environment.set(name, value);
  return active;
}

}  // namespace pelora::agents
