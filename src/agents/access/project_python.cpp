#include "agents/access/project_python.h"

#include "base/paths.h"

namespace pelora::agents {

bool isPythonEnvironment(const fs::path& folder) { return fileExists(folder / "pyvenv.cfg"); }

Variables pythonVariables(const fs::path& folder) {
  auto top = folder;
  while (top.has_relative_path() && !isThere(top / ".git")) top = top.parent_path();
  for (const auto& place : {folder, top}) {
    for (const auto* name : {".venv", "venv"}) {
      auto environment = place / name;
      if (!isPythonEnvironment(environment)) continue;
      auto path = Environment::ofThisProcess().get("PATH");
      return {{"PATH", fmt::format("{}/bin:{}", environment.string(), path)}, {"VIRTUAL_ENV", environment}};
    }
  }
  return {};
}

}  // namespace pelora::agents
