#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "bridge/bridge.h"
#include "http/message.h"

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

// All checks, for the page that sets the video tools up.
void handleVideoStudioDoctor(http::Request& request, http::ResponseWriter& reply, Bridge& bridge);

VideoDoctorCheck videoDiskCheck(std::uint64_t freeBytes);

}  // namespace pelora::studio
