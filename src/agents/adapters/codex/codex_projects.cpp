#include "agents/adapters/codex/codex_projects.h"

#include "agents/access/project_python.h"

namespace pelora::agents {

std::vector<std::string> codexProjectsAt(const fs::path& folder) {
  std::error_code unreadable;
  auto place = fs::weakly_canonical(folder, unreadable);
  if (unreadable) place = folder;
  std::vector<std::string> projects{place};
  for (; place.has_relative_path(); projects.push_back(place)) place = place.parent_path();
  return projects;
}

json::Value codexPythonSettings(const fs::path& folder) {
  json::Value settings = json::Value::object();
  for (const auto& [name, value] : pythonVariables(folder)) settings["shell_environment_policy.set." + name] = value;
  if (!settings.empty()) settings["allow_login_shell"] = false;  // which begins with a PATH of its own
  return settings;
}

}  // namespace pelora::agents
