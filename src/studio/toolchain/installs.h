#pragma once

#include <string>
#include <string_view>

#include "http/download.h"

// What installs of tools and of Python environments have in common.
namespace pelora::studio {

// `file` is the key of what is being installed.
using VideoToolProgress = http::DownloadProgress;
using ReportVideoToolProgress = http::ReportProgress;

// Notes in the folder of what has been installed which version it is.
Result<> writeVideoToolReceipt(const fs::path& folder, std::string_view version);
std::string readVideoToolReceipt(const fs::path& folder);  // empty without one
Result<> removeVideoToolReceipt(const fs::path& folder);

}  // namespace pelora::studio
