#include "studio/toolchain/python_environments.h"

#include "base/text.h"
#include "studio/toolchain/tool_locator.h"

namespace pelora::studio {

fs::path videoEnvDir(const Config& config, std::string_view key) {
  auto tools = videoToolsDir(config);
  return tools.empty() ? tools : tools / "environments" / key;
}

fs::path videoEnvPythonPath(const Config& config, std::string_view key) {
  return videoEnvDir(config, key) / "bin" / "python";
}

std::string videoEnvInstalledVersion(const Config& config, std::string_view key) {
  auto folder = videoEnvDir(config, key);
  if (folder.empty() || !videoToolFileIsRegular(videoEnvPythonPath(config, key))) return "";
  return text::trimmed(files::read(folder / ".pelora-version", 1 << 10).value_or(""));
}

}  // namespace pelora::studio
