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

bool mayBeLocked(fs::path path) {
  while (!isThere(path) && path.has_relative_path()) path = path.parent_path();
  std::error_code unreadable;
  return fs::is_directory(path, unreadable) && fs::is_empty(path, unreadable);
}

bool isWithin(const fs::path& path, const fs::path& folder) {
  return std::mismatch(folder.begin(), folder.end(), path.begin(), path.end()).first == folder.end();
}

bool staysInside(const fs::path& name) {
  bool isName = !name.empty() && name.is_relative() && name.native().find('\0') == name.native().npos;
  return isName && *name.lexically_normal().begin() != "..";
}

std::string withHome(std::string_view path) {
  bool isHome = path == "~" || path.starts_with("~/");
  return isHome ? product::homeFolder().string().append(path.substr(1)) : std::string(path);
}

Result<fs::path> fromHome(std::string_view path) {
  auto whole = withHome(path);
  if (whole.starts_with('/')) return whole;
  return fail("a path that begins with / or ~/ expected");
}

}  // namespace pelora
