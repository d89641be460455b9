#include "bridge/bundled_tools.h"

#include <cctype>
#include <cstdlib>

#include "base/files.h"
#include "base/process.h"
#include "base/text.h"

namespace pelora {

namespace {

std::string folderNamedBy(const char* variable) { return std::string(text::trim(environmentVariable(variable))); }

bool holdsSearchTool(const fs::path& folder) {
  std::error_code unreadable;
  auto status = fs::status(folder / "rg", unreadable);
  return fs::exists(status) && !fs::is_directory(status);
}

// "C:\Pelora\tools" is "/mnt/c/Pelora/tools" there.
std::string wslPath(const std::string& path) {
  auto slashed = text::replaceAll(path, "\\", "/");
  if (slashed.size() < 2 || slashed[1] != ':' || !std::isalpha(static_cast<unsigned char>(slashed[0]))) return slashed;
  return "/mnt/" + text::lower(slashed.substr(0, 1)) + slashed.substr(2);
}

}  // namespace

Result<> configureBundledTools() {
  auto folder = folderNamedBy("PELORA_TOOLS_DIR");
  if (folder.empty()) return {};
  if (!holdsSearchTool(folder)) return fail("bundled ripgrep is missing from {}", folder);
  auto path = environmentVariable("PATH");
  ::setenv("PATH", (path.empty() ? folder : folder + ":" + path).c_str(), 1);
  return {};
}

std::string wslToolsShellPrefix() {
  auto folder = folderNamedBy("PELORA_WSL_TOOLS_DIR");
  if (folder.empty() || !holdsSearchTool(folder)) return {};
  return "export PATH='" + text::replaceAll(wslPath(folder), "'", "'\\''") + "':\"$PATH\"; ";
}

}  // namespace pelora
