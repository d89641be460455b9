#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/configuration.h"
#include "studio/toolchain/tool_locator.h"

// Whether this machine is ready for video work.
namespace pelora::studio {

struct VideoDoctorCheck {
  std::string key;
  std::string_view status;  // "pass", "warn" or "fail"
  std::string summary;      // for the user
  std::map<std::string, std::string> evidence = {};

  void members(auto&& json) {
    json("key", key);
    json("status", status);
    json("summary", summary);
    json("evidence", evidence, json::OmitEmpty);
  }
};

struct VideoDoctorReport {
  bool ok = true;    // nothing has failed
  std::string root;  // of all projects' folders
  std::uint64_t freeBytes = 0;
  std::vector<VideoDoctorCheck> checks;

  void members(auto&& json) {
    json("ok", ok);
    json("root", root);
    json("freeBytes", freeBytes);
    json("checks", checks);
  }
};

VideoDoctorReport examineVideoSetup(const Context& context, const Config& config);

VideoDoctorCheck videoDiskCheck(std::uint64_t freeBytes);

}  // namespace pelora::studio
