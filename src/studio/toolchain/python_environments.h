#pragma once

#include <string>
#include <string_view>

#include "base/files.h"
#include "bridge/configuration.h"

// Programs in Python, each with packages of its own in a folder of its own.
namespace pelora::studio {

fs::path videoEnvDir(const Config& config, std::string_view key);  // empty when there is no place for it
fs::path videoEnvPythonPath(const Config& config, std::string_view key);

// Empty unless the environment is whole.
std::string videoEnvInstalledVersion(const Config& config, std::string_view key);

}  // namespace pelora::studio
