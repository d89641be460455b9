#pragma once

#include <filesystem>
#include <string_view>

#include "base/result.h"

namespace pelora {

// What is at the path, or where a link there leads.
bool fileExists(const std::filesystem::path& path);  // anything but a folder
bool dirExists(const std::filesystem::path& path);

// Whether anything is there, also a link that leads nowhere.
bool isThere(const std::filesystem::path& path);

// Whether an empty folder is all that is there of the path: an encrypted disk that is locked leaves one. Some can't be
// unlocked any more when anything lies in it.
bool mayBeLocked(std::filesystem::path path);

// Whether the path is the folder or lies in it, by their names: for clean ones that no links bend.
bool isWithin(const std::filesystem::path& path, const std::filesystem::path& folder);

// Whether a name from elsewhere, as of an entry in an archive, stays below the folder that it is told from, by its text
// alone.
bool staysInside(const std::filesystem::path& name);

// "~/" at its beginning is the user's home folder; all else stays.
std::string withHome(std::string_view path);

// A path as people write it into settings, where "~/" is their home folder. Fails for one that would lead elsewhere
// whenever a program starts in another folder.
Result<std::filesystem::path> fromHome(std::string_view path);

}  // namespace pelora
