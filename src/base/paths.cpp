#include "base/paths.h"

namespace pelora {

namespace fs = std::filesystem;

bool fileExists(const fs::path& path) {
  std::error_code unreadable;
  auto status = fs::status(path, unreadable);
  return fs::exists(status) && !fs::is_directory(status);
}

bool dirExists(const fs::path& path) {
  std::error_code unreadable;
  return fs::is_directory(path, unreadable);
}

bool isThere(const fs::path& path) {
  std::error_code unreadable;
  return fs::exists(fs::symlink_status(path, unreadable));
}

}  // namespace pelora
