#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "base/files.h"
#include "base/json.h"

// What installs of tools and of Python environments have in common.
namespace pelora::studio {

// How far an install has come.
struct VideoToolProgress {
  std::string_view file;   // the key of what is being installed
  std::string_view phase;  // "downloading", "verifying", "extracting", "done" or "error"
  std::int64_t bytes = 0;  // of the download that are here
  std::int64_t total = 0;  // -1 when the server doesn't tell
  double percent = 0;
  std::string error = {}, message = {};

  void members(auto&& json) {
    json("file", file);
    json("phase", phase);
    json("bytes", bytes);
    json("total", total);
    json("percent", percent);
    json("error", error, json::OmitEmpty);
    json("message", message, json::OmitEmpty);
  }
};
using ReportVideoToolProgress = std::function<void(const VideoToolProgress&)>;

// Notes in the folder of what has been installed which version it is.
Result<> writeVideoToolReceipt(const fs::path& folder, std::string_view version);
std::string readVideoToolReceipt(const fs::path& folder);  // empty without one
Result<> removeVideoToolReceipt(const fs::path& folder);

}  // namespace pelora::studio
