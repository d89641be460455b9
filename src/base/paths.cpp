#include "base/paths.h"

#include "base/product_settings.h"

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

Result<fs::path> fromHome(std::string_view path) {
  if (path.starts_with('/')) return path;
  if (path == "~") return product::homeFolder();
  if (path.starts_with("~/")) return product::homeFolder() / path.substr(2);
  return fail("a path that begins with / or ~/ expected");
}

}  // namespace pelora
