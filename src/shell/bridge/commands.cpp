/*
 * Turns pages' calls into requests to the bridge and opens folders on the desktop. A handler that
 * posts reads its arguments first and then looks up the bridge's port anew, so a malformed call
 * fails before anything is sent. Changes to remote access also go through postSignedIn, which adds
 * the token from the configuration file. Answers are JSON text, and the bridge's own replies are
 * passed on without being encoded again.
 */
#include "shell/bridge/commands.h"

#include "base/json_object.h"
#include "base/paths.h"
#include "base/product_settings.h"
#include "shell/bridge/client.h"
#include "shell/bridge/supervisor.h"

namespace pelora::shell {

namespace {

Result<std::string> getPort(const Call& call) { return json::encode(TRY(findActiveBridgePort(call.context()))); }

Result<std::string> syncNow(const Call& call) {
  auto port = TRY(findActiveBridgePort(call.context()));
  return postJSONRaw(call.context(), port, "/sync", "{}");
}

Result<std::string> pushAuth(const Call& call) {
  auto token = TRY(call.text("accessToken"));
  auto tenant = TRY(call.number("tenantId")), user = TRY(call.number("userId"));
  auto apiBase = TRY(call.maybeText("apiBase"));
  auto port = TRY(findActiveBridgePort(call.context()));
  // OmitEmpty applies to `api_base`: without that argument the body holds only the token and the
  // two ids.
  return postJSONRaw(call.context(), port, "/auth",
                     json::encode(json::object("access_token", token, "api_base", apiBase, json::OmitEmpty, "tenant_id",
                                               tenant, "user_id", user)));
}

// Answers from the file alone, so the bridge needn't be running. A missing member or anything but
// true counts as off.
Result<std::string> remoteAccessEnabled(const Call&) {
  auto config = TRY(readBridgeConfig());
  return json::encode(config.is_object() && config.contains("remote_access_enabled") &&
                      config["remote_access_enabled"] == true);
}

// Only whoever is signed in may change who reaches this machine.
Result<std::string> postSignedIn(const Context& context, std::string_view route, const std::string& body) {
  auto token = textMember(TRY(readBridgeConfig()), "access_token");
  // Comes before the port lookup, so that somebody signed out reads this even while the bridge is
  // down, and no empty bearer token is sent.
  if (token.empty()) return fail("desktop bridge is not signed in yet");
  auto port = TRY(findActiveBridgePort(context));
  return postBridgeJSON(context, port, route, body, token);
}

Result<std::string> setRemoteAccess(const Call& call) {
  bool isEnabled = TRY(call.flag("enabled"));
  return postSignedIn(call.context(), "/remote-host/access", json::encode(json::object("enabled", isEnabled)));
}

Result<std::string> approveRemoteHost(const Call& call) {
  auto host = TRY(call.number("hostId"));
  if (host == 0) return fail("valid desktop host ID required");
  return postSignedIn(call.context(), "/remote-host/approve", json::encode(json::object("host_id", host)));
}

Result<std::string> openResource(platform::Desktop& desktop, const Call& call) {
  if (TRY(call.text("resourceId")) != "diagnostics") return fail("unknown bridge resource");
  return json::encode(TRY(openDiagnostics(desktop)));
}

Result<std::string> openLocalFolder(platform::Desktop& desktop, const Call& call) {
  auto given = TRY(call.text("path"));
  auto path = text::trimmed(given);
  std::error_code unreachable;
  // A relative path would depend on this program's working directory, so `src` and `~/src` are
  // refused. With an error code, a path that can't be looked at counts as no folder instead of
  // throwing.
  if (!path.starts_with('/') || !fs::is_directory(path, unreachable)) return fail("choose an existing local folder");
  TRY_IN("open local folder", desktop.openFolder(path));
  return nothing();
}

}  // namespace

Result<std::string> openDiagnostics(platform::Desktop& desktop) {
  auto written = textMember(TRY(readBridgeConfig()), "local_data_dir");
  auto data = text::isBlank(written) ? product::dataFolder() : TRY_IN("local_data_dir", fromHome(written));
  // Has to come before makeFolders, which would otherwise create a new folder where that of a
  // locked disk is missing. The default folder isn't tested and is created when missing.
  if (!text::isBlank(written) && mayBeLocked(data))
    return fail("nothing is left of {}; its disk may be locked", data.string());
  auto logs = data / "logs";
  if (auto made = files::makeFolders(logs); !made) return fail("create diagnostics folder {}", made.error().text());
  TRY_IN("open diagnostics folder", desktop.openFolder(logs));
  // Plain text; the handlers that call this encode it for pages.
  return logs.string();
}

// The handlers keep a reference to `desktop`, which must outlive the returned commands.
Commands bridgeCommands(platform::Desktop& desktop) {
  return {
      {"bridge_binary_path", Runs::inlined,
       [&](const Call&) -> Result<std::string> { return json::encode(TRY(resolveBridgeBinary(desktop.folders()))); }},
      {"bridge_get_port", Runs::asTask, getPort},
      {"bridge_sync_now", Runs::asTask, syncNow},
      {"bridge_push_auth", Runs::asTask, pushAuth},
      {"bridge_remote_access_enabled", Runs::asTask, remoteAccessEnabled},
      {"bridge_set_remote_access", Runs::asTask, setRemoteAccess},
      {"bridge_approve_remote_host", Runs::asTask, approveRemoteHost},
      {"open_bridge_resource", Runs::asTask, [&](const Call& call) { return openResource(desktop, call); }},
      {"open_diagnostics_folder", Runs::asTask,
       [&](const Call&) -> Result<std::string> { return json::encode(TRY(openDiagnostics(desktop))); }},
      {"open_local_folder_cmd", Runs::asTask, [&](const Call& call) { return openLocalFolder(desktop, call); }},
  };
}

}  // namespace pelora::shell
