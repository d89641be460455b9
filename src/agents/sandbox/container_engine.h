#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/context.h"
#include "base/json.h"

namespace pelora::agents {

// "podman" where only that is installed, else "docker".
std::string installedEngine();

// The container engine on this machine, if one is running.
struct EngineInfo {
  bool available = false;
  std::string engine = installedEngine();
  std::string version, error;

  void members(auto&& json) {
    json("available", available);
    json("engine", engine);
    json("version", version);
    json("error", error, json::OmitEmpty);
  }
};
EngineInfo detectEngine(const Context& context);

// An engine, and the image for sandboxes. Any thread may call.
struct ContainerEngine {
  std::string program, image;

  bool hasImage(const Context& context) const;

  // Downloads the image if it is missing, which takes minutes. `progress` gets the engine's output by lines.
  Result<> ensureImage(const Context& context, const std::function<void(std::string_view line)>& progress = {}) const;

  // Starts a container, and returns its user and its version of git.
  Result<std::string> tryImage(const Context& context) const;
};

}  // namespace pelora::agents
