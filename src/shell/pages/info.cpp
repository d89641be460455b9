#include "shell/pages/info.h"

#include "shell/shell.h"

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

Commands shellInfoCommands() {
  return {
      {"desktop_shell_info", Runs::inlined,
       [](Shell& shell, const Arguments&) { return json::encode(ShellInfo{shell.settings().version}); }},
      {"desktop_runtime_info", Runs::inlined,
       [](Shell& shell, const Arguments&) { return json::encode(RuntimeInfo{shell.settings().version}); }},
      {"is_msix_install_cmd", Runs::inlined, [](Shell&, const Arguments&) { return json::encode(false); }},
  };
}

}  // namespace pelora::shell
