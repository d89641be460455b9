#include "shell/bridge/commands.h"

#include "base/product_settings.h"
#include "shell/bridge/client.h"
#include "shell/bridge/supervisor.h"

namespace pelora::shell {

namespace {

struct SignIn {
  std::string accessToken;
  std::optional<std::string> apiBase;
  std::uint32_t tenantID = 0, userID = 0;

  void members(auto&& json) {
    json("access_token", accessToken);
    json("api_base", apiBase, json::OmitEmpty);
    json("tenant_id", tenantID);
    json("user_id", userID);
  }
};

struct RemoteAccess {
  bool enabled = false;
  void members(auto&& json) { json("enabled", enabled); }
};

struct RemoteHost {
  std::uint32_t hostID = 0;
  void members(auto&& json) { json("host_id", hostID); }
};

Result<std::string> getPort(Shell&, const Arguments&) { return json::encode(TRY(findActiveBridgePort())); }

Result<std::string> syncNow(Shell&, const Arguments&) {
  return postJSONRaw(TRY(findActiveBridgePort()), "/sync", "{}");
}

Result<std::string> pushAuth(Shell&, const Arguments& arguments) {
  SignIn signIn;
  signIn.accessToken = TRY(arguments.text("accessToken"));
  signIn.tenantID = TRY(arguments.number("tenantId"));
  signIn.userID = TRY(arguments.number("userId"));
  signIn.apiBase = TRY(arguments.maybeText("apiBase"));
  return postJSONRaw(TRY(findActiveBridgePort()), "/auth", json::encode(signIn));
}

Result<std::string> remoteAccessEnabled(Shell&, const Arguments&) {
  auto config = TRY(readBridgeConfig());
  return json::encode(config.is_object() && config.contains("remote_access_enabled") &&
                      config["remote_access_enabled"] == true);
}

// Only whoever is signed in may change who reaches this machine.
Result<std::string> postSignedIn(std::string_view route, const std::string& body) {
  auto token = textMember(TRY(readBridgeConfig()), "access_token");
  if (token.empty()) return fail("desktop bridge is not signed in yet");
  return postBridgeJSON(TRY(findActiveBridgePort()), route, body, token);
}

Result<std::string> setRemoteAccess(Shell&, const Arguments& arguments) {
  return postSignedIn("/remote-host/access", json::encode(RemoteAccess{TRY(arguments.flag("enabled"))}));
}

Result<std::string> approveRemoteHost(Shell&, const Arguments& arguments) {
  auto host = TRY(arguments.number("hostId"));
  if (host == 0) return fail("valid desktop host ID required");
  return postSignedIn("/remote-host/approve", json::encode(RemoteHost{host}));
}

Result<std::string> openBridgeResource(Shell& shell, const Arguments& arguments) {
  if (TRY(arguments.text("resourceId")) != "diagnostics") return fail("unknown bridge resource");
  fs::path data = textMember(TRY(readBridgeConfig()), "local_data_dir");
  if (text::isBlank(data.native())) data = TRY(bridgeConfigPath()).parent_path() / "data";
  auto logs = data / "logs";
  if (auto made = files::makeFolders(logs); !made) return fail("create diagnostics folder {}", made.error().text());
  TRY_IN("open diagnostics folder", shell.platform().desktop.openFolder(logs));
  return json::encode(logs.native());
}

Result<std::string> openLocalFolder(Shell& shell, const Arguments& arguments) {
  auto path = std::string(text::trim(TRY(arguments.text("path"))));
  std::error_code unreachable;
  if (!path.starts_with('/') || !fs::is_directory(path, unreachable)) return fail("choose an existing local folder");
  TRY_IN("open local folder", shell.platform().desktop.openFolder(path));
  return nothing();
}

Result<std::string> binaryPath(Shell& shell, const Arguments&) { return json::encode(TRY(resolveBridgeBinary(shell))); }

}  // namespace

Commands bridgeCommands() {
  return {
      {"bridge_binary_path", Runs::inlined, binaryPath},
      {"bridge_get_port", Runs::asTask, getPort},
      {"bridge_sync_now", Runs::asTask, syncNow},
      {"bridge_push_auth", Runs::asTask, pushAuth},
      {"bridge_remote_access_enabled", Runs::asTask, remoteAccessEnabled},
      {"bridge_set_remote_access", Runs::asTask, setRemoteAccess},
      {"bridge_approve_remote_host", Runs::asTask, approveRemoteHost},
      {"open_bridge_resource", Runs::inlined, openBridgeResource},
      {"open_local_folder_cmd", Runs::inlined, openLocalFolder},
  };
}

}  // namespace pelora::shell
