#include "bridge/bundled_tools.h"

#include <cstdlib>

#include "base/paths.h"
#include "base/process.h"
#include "base/text.h"

namespace pelora {

namespace {

std::string folderNamedBy(const char* variable) { return text::trimmed(environmentVariable(variable)); }

bool holdsSearchTool(const fs::path& folder) { return fileExists(folder / "rg"); }

}  // namespace

Result<> configureBundledTools() {
  auto folder = folderNamedBy("PELORA_TOOLS_DIR");
  if (folder.empty()) return {};
  if (!holdsSearchTool(folder)) return fail("bundled ripgrep is missing from {}", folder);
  ::setenv("PATH", behindBundledTools(environmentVariable("PATH")).c_str(), 1);
  return {};
}

std::string behindBundledTools(const std::string& path) {
  auto folder = folderNamedBy("PELORA_TOOLS_DIR");
  if (folder.empty() || !holdsSearchTool(folder)) return path;
  return path.empty() ? folder : folder + ":" + path;
}

std::string pathInWSL(const std::string& path) {
  bool hasDrive = path.size() > 2 && path[1] == ':' && (path[2] == '\\' || path[2] == '/');
  if (!hasDrive) return path;
  return "/mnt/" + text::lower(path.substr(0, 1)) + text::replaceAll(path.substr(2), "\\", "/");
}

std::string wslToolsShellPrefix() {
  auto folder = folderNamedBy("PELORA_WSL_TOOLS_DIR");
  if (folder.empty() || !holdsSearchTool(folder)) return {};
  return "export PATH='" + text::replaceAll(pathInWSL(folder), "'", "'\\''") + "':\"$PATH\"; ";
}

}  // namespace pelora
