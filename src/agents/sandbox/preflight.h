#pragma once

#include <string>
#include <vector>

#include "agents/sandbox/container_engine.h"
#include "base/files.h"

namespace pelora::agents {

// Something that a sandbox needs.
struct Check {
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

struct Preflight {
  bool ok = false;
  std::vector<Check> checks;

  void members(auto&& json) {
    json("ok", ok);
    json("checks", checks);
  }
};

// Whether sandboxes can work here, with their worktrees in `folder`. The credential is for others to check.
Preflight preflight(const Context& context, const EngineInfo& engine, const std::string& image, const fs::path& folder,
                    Check credential);

Check diskCheck(const Result<std::uint64_t>& freeBytes);

}  // namespace pelora::agents
