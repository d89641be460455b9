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

Variables pythonVariables(const fs::path& folder) {
  auto python = pythonEnvironmentOf(folder);
  if (python.empty()) return {};
  return {{"PATH", fmt::format("{}/bin:{}", python.string(), Environment::ofThisProcess().get("PATH"))},
          {"VIRTUAL_ENV", python}};
}

std::string pythonInstructions(const fs::path& folder) {
  auto python = pythonEnvironmentOf(folder);
  if (python.empty()) return {};
  return fmt::format("The project's Python environment isn't active: call its programs as \"{}/bin/pytest\".\n\n",
                     python.lexically_relative(folder).string());
}

}  // namespace pelora::agents
