#include "base/program_folders.h"

#include <string.h>

#include <algorithm>

#include "base/product_settings.h"
#include "base/text.h"

namespace pelora {

std::vector<fs::path> versionFolders(const fs::path& folder) {
  std::error_code unreadable;
  std::vector<fs::path> found;
  for (const auto& entry : fs::directory_iterator(folder, unreadable)) {
    if (entry.is_directory(unreadable)) found.push_back(entry.path());
  }
  std::sort(found.begin(), found.end(), [](const fs::path& a, const fs::path& b) {
    return ::strverscmp(a.filename().c_str(), b.filename().c_str()) > 0;
  });
  return found;
}

std::string usualProgramFolders() {
  auto home = product::homeFolder();
  std::vector<std::string> folders{"/opt/homebrew/bin", "/usr/local/bin", "/usr/bin", "/bin"};
  for (const auto* folder : {".local/bin", "bin", ".npm-global/bin", ".bun/bin", ".volta/bin", ".deno/bin",
                             ".claude/local", ".opencode/bin"}) {
    folders.push_back(home / folder);
  }
  for (const auto& version : versionFolders(home / ".nvm/versions/node")) folders.push_back(version / "bin");
  return text::join(folders, ":");
}

std::string searchPathFor(const fs::path& program, const std::string& path) {
  auto beside = program.parent_path().string();
  bool isKnown = !beside.starts_with('/') || text::isOneOf(beside, text::split(path, ":"));
  return isKnown ? path : beside + ":" + path;
}

}  // namespace pelora
