#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/context.h"
#include "base/json.h"

namespace pelora::agents {

// The container engine of this machine, if one is there and running.
struct EngineInfo {
  bool available = false;
  std::string engine = "docker";  // or "podman"
  std::string version, error;

  void members(auto&& json) {
    json("available", available);
    json("engine", engine);
    json("version", version);
    json("error", error, json::OmitEmpty);
  }
};
EngineInfo detectEngine(const Context& context);

// An engine's program, and the image of which sandboxes are made. Any thread may call.
struct ContainerEngine {
  std::string program, image;

  bool hasImage(const Context& context) const;

  // Downloads the image when it is missing, which takes minutes. `progress` gets what the engine says, by lines.
  Result<> ensureImage(const Context& context, const std::function<void(std::string_view line)>& progress = {}) const;

  // Who works in a container of the image, and with which git.
  Result<std::string> tryImage(const Context& context) const;
};

}  // namespace pelora::agents
