/*
 * Puts the bundled tools' folder at the front of PATH, and fails when a folder is named but holds
 * no `rg`.
 */
#include "bridge/bundled_tools.h"

#include <cstdlib>

#include "base/paths.h"
#include "base/process.h"
#include "base/text.h"

namespace pelora {

Result<> configureBundledTools() {
  const auto path = environmentVariable("PATH"), whole = behindBundledTools(path);
  auto folder = text::trimmed(environmentVariable("PELORA_TOOLS_DIR"));
  if (whole == path && !folder.empty()) return fail("bundled ripgrep is missing from {}", folder);
  if (whole != path) ::setenv("PATH", whole.c_str(), 1);
  return {};
}

std::string behindBundledTools(const std::string& path) {
  auto folder = text::trimmed(environmentVariable("PELORA_TOOLS_DIR"));
  if (folder.empty() || !fileExists(fs::path(folder) / "rg")) return path;
  // No colon behind the folder alone: an empty entry would mean the current folder.
  return path.empty() ? folder : folder + ":" + path;
}

}  // namespace pelora
