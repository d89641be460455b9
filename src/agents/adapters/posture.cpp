#include "agents/adapters/posture.h"

namespace pelora::agents {

Posture postureOf(const runtime::ExecutionRequest& request) {
  using enum Permission;
  struct Row {
    std::string_view name;
    Posture posture;  // edits, commands, others
  };
  constexpr Row rows[] = {
      {"auto-accept-edits", {yes, ask, ask}},
      {"auto", {yes, ask, ask}},
      {"auto-outward", {yes, yes, yes}},
  };
  Posture found{ask, ask, ask};
  for (const auto& [name, posture] : rows) {
    if (name == request.permissionPosture) found = posture;
  }
  if (request.workspaceAccess == "read-only") found = {no, ask, no};
  if (!request.isStructured()) return found;
  auto unasked = [](Permission permission) { return permission == yes ? yes : no; };
  return {unasked(found.edits), unasked(found.commands), unasked(found.others)};
}

}  // namespace pelora::agents
