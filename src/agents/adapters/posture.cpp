#include "agents/adapters/posture.h"

namespace pelora::agents {

Posture postureOf(const runtime::ExecutionRequest& request) {
  using enum Permission;
  struct Row {
    std::string_view name;
    Posture posture;  // edits, commands, web, others
  };
  constexpr Row rows[] = {
      {"auto-accept-edits", {yes, ask, ask, ask}},
      {"auto", {yes, harmless, ask, ask}},
      {"auto-outward", {yes, yes, yes, yes}},
  };
  Posture found{ask, ask, ask, ask};
  for (const auto& [name, posture] : rows) {
    if (name == request.permissionPosture) found = posture;
  }
  if (request.workspaceAccess == "read-only") found = {no, ask, ask, no};
  if (!request.isStructured()) return found;
  auto unasked = [](Permission permission) { return permission == yes ? yes : no; };
  return {unasked(found.edits), unasked(found.commands), unasked(found.web), unasked(found.others)};
}

bool goesUnasked(const runtime::ExecutionRequest& request, Permission Posture::*what, const std::string& command,
                 const IsHarmless& isHarmless) {
  auto permission = postureOf(request).*what;
  if (permission == Permission::harmless) return isHarmless && !command.empty() && isHarmless(request, command);
  return permission == Permission::yes;
}

}  // namespace pelora::agents
