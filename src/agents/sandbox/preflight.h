#pragma once

#include <optional>
#include <string>
#include <vector>

#include "agents/sandbox/container_engine.h"
#include "base/files.h"

namespace pelora::agents {

// One condition for sandboxes.
struct SandboxCheck {
  std::string id, label;
  std::string status = "pass";  // or "warn", or "fail"
  std::string detail, fixIt;    // the second for the user

  void members(auto&& json) {
    json("id", id);
    json("label", label);
    json("status", status);
    json("detail", detail, json::OmitEmpty);
    json("fixIt", fixIt, json::OmitEmpty);
  }
};

// Checks whether sandboxes can work here, with their worktrees in `folder`. The caller checks the credential.
std::vector<SandboxCheck> preflight(const Context& context, const EngineInfo& found, const ContainerEngine& engine,
                                    const fs::path& folder, SandboxCheck credential);

// Starts a container for the bridge `owner` to see how well it is isolated. None if that fails.
std::optional<SandboxCheck> wallCheck(const Context& context, const ContainerEngine& engine, const std::string& owner);

SandboxCheck diskCheck(const Result<std::uint64_t>& freeBytes);

}  // namespace pelora::agents
