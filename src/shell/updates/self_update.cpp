#include "shell/updates/self_update.h"

#include "http/client.h"
#include "shell/bridge/supervisor.h"
#include "shell/updates/minisign.h"
#include "shell/updates/semantic_version.h"

namespace pelora::shell {

namespace {

constexpr const char* ownPlatform = "linux-x86_64";
constexpr std::size_t longestPackage = std::size_t(1) << 30;

struct Package {
  std::string url, signature;

  void members(auto&& json) {
    json("url", url);
    json("signature", signature);
  }
};

// The latest release, as the service describes it.
struct Release {
  std::string version, notes;
  std::map<std::string, Package> platforms;

  void members(auto&& json) {
    json("version", version);
    json("notes", notes);
    json("platforms", platforms);
  }
};

Result<http::ClientResponse> get(const Shell& shell, const std::string& url, std::size_t longest) {
  http::ClientRequest request{.url = url, .headTime = 30s, .quietTime = 60s, .longestBody = longest, .redirects = 5};
  request.authorities = shell.settings().authorities;
  auto response = TRY(http::fetch(Context(), request));
  if (response.status != 200) return fail("HTTP {}", response.status);
  return response;
}

// None when this is the latest one, or there is none for this system.
Result<std::optional<Release>> newerRelease(const Shell& shell) {
  auto response = TRY(get(shell, shell.settings().updateEndpoint, 1 << 20));
  auto release = TRY_IN("update manifest", json::decode<Release>(response.body));
  auto latest = TRY_IN("update manifest", SemanticVersion::parse(release.version));
  if (latest <= TRY(SemanticVersion::parse(shell.settings().version))) return std::nullopt;
  if (!release.platforms.contains(ownPlatform)) return std::nullopt;
  return release;
}

void sayUpToDate(Shell& shell) {
  shell.platform().dialogs.ask(
      {.kind = platform::Message::info,
       .title = "Up to date",
       .text = fmt::format("Pelora Desktop {} is the latest version.\n\nNothing to install.", shell.settings().version),
       .buttons = {"OK"}});
}

bool userWants(Shell& shell, const Release& release) {
  auto text = fmt::format(
      "Pelora Desktop {} is available (you have {}).\n\n{}\n\n"
      "Install the update now? The app will restart when it's done.",
      release.version, shell.settings().version, release.notes);
  return shell.platform().dialogs.ask({.kind = platform::Message::info,
                                       .title = "Update available",
                                       .text = std::move(text),
                                       .buttons = {"Install", "Later"}}) == 0;
}

// Gives the package's verified bytes.
Result<std::string> download(const Shell& shell, const Package& package) {
  http::ClientRequest request{.url = package.url, .headTime = 30s, .quietTime = 60s, .redirects = 5};
  request.authorities = shell.settings().authorities;
  std::string content;
  std::optional<std::uint64_t> total;
  auto head = [&](const http::ClientResponse& response) -> Result<> {
    if (response.status != 200) return fail("HTTP {}", response.status);
    total = text::toNumber<std::uint64_t>(response.headers.get("Content-Length"));
    return {};
  };
  auto piece = [&](std::string_view bytes) -> Result<> {
    content += bytes;
    if (content.size() > longestPackage) return fail("update package too large");
    if (total) logLine(fmt::format("[updater] downloaded {}/{} bytes", content.size(), *total));
    return {};
  };
  TRY(http::fetch(Context(), request, head, piece));
  logLine("[updater] download complete, installing");
  TRY(checkSignature(content, package.signature, shell.settings().updatePublicKey));
  return content;
}

Result<> install(Shell& shell, const Package& package) {
  auto content = TRY(download(shell, package));
  auto folder = fs::path(shell.platform().desktop.folders().appData);
  TRY(files::makeFolders(folder));
  auto file = folder / "update.tar.gz";
  TRY(files::replace(file, content));
  auto installed = shell.platform().desktop.installUpdate(file);
  (void)files::remove(file);
  return installed;
}

}  // namespace

Result<> runDesktopUpdate(Shell& shell, bool interactive) {
  auto release = TRY(newerRelease(shell));
  if (!release) {
    logLine(fmt::format("[updater] already on latest version ({})", shell.settings().version));
    if (interactive) sayUpToDate(shell);
    return {};
  }
  logLine(fmt::format("[updater] update available: {} -> {}", shell.settings().version, release->version));
  if (!userWants(shell, *release)) {
    logLine("[updater] user dismissed update prompt");
    return {};
  }

  // First, so that nothing runs that is about to be replaced.
  auto& bridge = bridgeSupervisor(shell);
  bridge.stop([] { logLine("[updater] shutting down bridge sidecar before installer hand-off"); });
  if (auto installed = install(shell, release->platforms.at(ownPlatform)); !installed) {
    bridge.start();
    return installed;
  }
  shell.platform().loop.restart();
  return {};
}

void checkForUpdateAtStart(Shell& shell) {
  if (shell.settings().updateEndpoint.empty()) return;
  shell.startTask("updates", [&shell] {
    auto checked = runDesktopUpdate(shell, false);
    if (!checked) logLine(fmt::format("[updater] check failed: {}", checked.error().text()));
  });
}

Commands updateCommands() {
  return {{"check_for_updates_now", Runs::asTask, [](Shell& shell, const Arguments&) -> Result<std::string> {
             TRY(runDesktopUpdate(shell, true));
             return nothing();
           }}};
}

}  // namespace pelora::shell
