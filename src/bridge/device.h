#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "base/files.h"
#include "base/json.h"

namespace pelora {

// Where the user's agent programs and repositories live: on this system, or in a Linux subsystem.
struct DevEnvironment {
  std::string target;  // "host" or "wsl"; empty: nothing chosen
  std::string distro, projectRoot, claudePath, codexPath, cursorPath, opencodePath;

  bool operator==(const DevEnvironment&) const = default;
  void members(auto&& json) {
    json("target", target, json::OmitEmpty);
    json("distro", distro, json::OmitEmpty);
    json("project_root", projectRoot, json::OmitEmpty);
    json("claude_path", claudePath, json::OmitEmpty);
    json("codex_path", codexPath, json::OmitEmpty);
    json("cursor_path", cursorPath, json::OmitEmpty);
    json("opencode_path", opencodePath, json::OmitEmpty);
  }
};

// This installation's identity and device preferences: `device.json` in the data folder.
class DeviceState {
 public:
  static Result<std::unique_ptr<DeviceState>> load(const fs::path& dataFolder);

  const std::string& installID() const { return installID_; }
  DevEnvironment devEnvironment() const;

  // Saves it and returns what was stored: any target but "host" and "wsl" clears the whole record.
  Result<DevEnvironment> storeDevEnvironment(DevEnvironment environment);

 private:
  DeviceState(fs::path file, std::string installID, DevEnvironment environment);

  const fs::path file_;
  const std::string installID_;
  std::mutex writing_;
  mutable std::mutex mutex_;
  DevEnvironment environment_;
};

std::string bridgeHostName();  // empty when the system can't tell

}  // namespace pelora
