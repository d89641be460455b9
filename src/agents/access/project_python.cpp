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

std::string pythonInstructions(const fs::path& folder) {
  auto python = folder.empty() ? folder : pythonEnvironmentOf(folder);
  if (python.empty()) return {};
  return fmt::format("\n\nThe project's Python environment isn't active: call its programs as \"{}/bin/pytest\".",
                     python.lexically_relative(folder).string());
}

}  // namespace pelora::agents
