#include "agents/access/project_python.h"

#include "base/paths.h"

namespace pelora::agents {

fs::path repositoryAround(fs::path folder) {
  while (folder.has_relative_path() && !isThere(folder / ".git")) folder = folder.parent_path();
  return folder;
}

bool isPythonEnvironment(const fs::path& folder) { return fileExists(folder / "pyvenv.cfg"); }

fs::path pythonEnvironmentOf(const fs::path& folder) {
  for (const auto& place : {folder, repositoryAround(folder)}) {
    for (const auto* name : {".venv", "venv", "env"}) {
      if (isPythonEnvironment(place / name)) return place / name;
    }
  }
  return {};
}

fs::path shellVariablesOf(const fs::path& folder) {
  auto file = repositoryAround(folder) / shellVariables;
  return fileExists(file) ? file : fs::path();
}

std::string environmentInstructions(const fs::path& folder) {
  std::string told;
  if (folder.empty()) return told;
  if (auto variables = shellVariablesOf(folder); !variables.empty()) {
    told = fmt::format(
        "\n\nThe project's variables aren't set: put \". {} && \" in front of commands that build, run or test it.",
        variables.lexically_relative(folder).string());
  }
  if (auto python = pythonEnvironmentOf(folder); !python.empty()) {
    told += fmt::format(
        "\n\nThe project's Python environment isn't active: call its programs as \"{}/bin/python -m pytest\".",
        python.lexically_relative(folder).string());
  }
  return told;
}

}  // namespace pelora::agents
