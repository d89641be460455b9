#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "shell/shell.h"

namespace pelora::shell {

// How far the shell's look for a newer web bundle has come. Pages ask for it and are told of changes
// by the events "web-bundle://…".
struct WebBundleStatus {
  // "idle", "checking", "unavailable", "incompatible", "up_to_date" or "updated"
  std::string state = "idle";
  std::optional<std::string> version, reason, minimumShellVersion;

  void members(auto&& json) {
    json("state", state);
    json("version", version);
    json("reason", reason);
    json("minimumShellVersion", minimumShellVersion);
  }
};

WebBundleStatus webBundleStatus(Shell& shell);
void setWebBundleStatus(Shell& shell, WebBundleStatus status);

// Tells the pages by the event "web-bundle://<name>"; without details the payload is null. After the
// status has been set: they may ask for it at once.
void announceWebBundle(Shell& shell, std::string_view name, const std::map<std::string, std::string>& details = {});

}  // namespace pelora::shell
