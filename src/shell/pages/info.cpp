#include "shell/pages/info.h"

namespace pelora::shell {

namespace {

struct ShellInfo {
  std::string version;
  std::vector<std::string> capabilities = {"open_diagnostics_folder"};

  void members(auto&& json) {
    json("version", version);
    json("capabilities", capabilities);
  }
};

struct RuntimeInfo {
  std::string shellVersion;

  void members(auto&& json) {
    json("shellVersion", shellVersion);
    json("protocolMinimum", shellProtocol);
    json("protocolMaximum", shellProtocol);
    json("webBundleManifestSchema", bundleManifestSchema);
    json("nativeCapabilities", nativeCapabilities);
    json("msixInstall", false);
  }
};

}  // namespace

Commands shellInfoCommands(const ShellSettings& settings) {
  return {
      {"desktop_shell_info", Runs::inlined, [&](const Call&) { return json::encode(ShellInfo{settings.version}); }},
      {"desktop_runtime_info", Runs::inlined, [&](const Call&) { return json::encode(RuntimeInfo{settings.version}); }},
      {"is_msix_install_cmd", Runs::inlined, [](const Call&) { return json::encode(false); }},
  };
}

}  // namespace pelora::shell
