#pragma once

#include <filesystem>

namespace pelora {

// What is at the path, or where a link there leads.
bool fileExists(const std::filesystem::path& path);  // anything but a folder
bool dirExists(const std::filesystem::path& path);

// Whether anything is there, also a link that leads nowhere.
bool isThere(const std::filesystem::path& path);

}  // namespace pelora
