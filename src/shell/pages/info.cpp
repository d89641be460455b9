/*
 * Answers pages' questions about the program's version, protocol and abilities, from the settings
 * and fixed values.
 */
#include "shell/pages/info.h"

#include "base/json_object.h"

namespace pelora::shell {

Commands shellInfoCommands(const ShellSettings& settings) {
  // Both closures refer to the settings and read them at each call, so the settings must outlive
  // the commands.
  auto shellInfo = [&](const Call&) {
    const std::vector capabilities{"open_diagnostics_folder"};
    return json::encode(json::object("version", settings.version, "capabilities", capabilities));
  };
  auto runtimeInfo = [&](const Call&) {
    // Minimum and maximum are the same constant: exactly one protocol is spoken.
    return json::encode(json::object("shellVersion", settings.version, "protocolMinimum", shellProtocol,
                                     "protocolMaximum", shellProtocol, "webBundleManifestSchema", bundleManifestSchema,
                                     "nativeCapabilities", nativeCapabilities, "msixInstall", false));
  };
  return {
      {"desktop_shell_info", Runs::inlined, shellInfo},
      {"desktop_runtime_info", Runs::inlined, runtimeInfo},
      {"is_msix_install_cmd", Runs::inlined, [](const Call&) { return json::encode(false); }},
  };
}

}  // namespace pelora::shell
