#include "shell/updates/self_update.h"

#include <unistd.h>

#include "http/client.h"
#include "shell/bridge/client.h"
#include "shell/log.h"
#include "shell/updates/minisign.h"
#include "shell/updates/semantic_version.h"

namespace pelora::shell {

namespace {

constexpr const char* ownPlatform = "linux-x86_64";
constexpr std::size_t longestPackage = std::size_t(1) << 30;

constexpr ErrorKind alreadyShown{"told already"};  // the user has seen why
constexpr ErrorKind postponed{"postponed"};        // by the user

http::ClientRequest downloadRequest(const ShellSettings& settings, const std::string& url) {
  http::ClientRequest request{.url = url, .headTime = 30s, .quietTime = 60s, .redirects = 5};
  request.authorities = settings.authorities;
  return request;
}

}  // namespace

struct SelfUpdate::Package {
  std::string url, signature;

  void members(auto&& json) {
    json("url", url);
    json("signature", signature);
  }
};

// The latest release, as the service describes it.
struct SelfUpdate::Release {
  std::string version, notes;
  std::map<std::string, Package> platforms;

  void members(auto&& json) {
    json("version", version);
    json("notes", notes);
    json("platforms", platforms);
  }
};

Result<> SelfUpdate::runDesktopUpdate(const Context& context, bool interactive) {
  auto held = updating_.take(context);
  if (!held) return {};  // the program ends
  auto release = TRY(newerRelease(context));
  if (!release) {
    logf("[updater] already on latest version ({})", settings_.version);
    if (interactive) showUpToDate();
    return {};
  }
  logf("[updater] update available: {} -> {}", settings_.version, release->version);
  if (!userWants(*release)) {
    log("[updater] user dismissed update prompt");
    return {};
  }

  auto installed = install(context, *release);
  if (installed) {
    installed_ = std::move(*held);
    platform_.loop.restart();
  } else if (installed.error().is(postponed)) {
    log("[updater] user dismissed update prompt");
    return {};
  } else if (!context.ended()) {
    showFailure(fmt::format("Pelora Desktop {} could not be installed. The version you have goes on working.",
                            release->version),
                installed.error());
    return fail(alreadyShown, "{}", installed.error().text());
  }
  return installed;
}

void SelfUpdate::checkAtStart() {
  auto place = fs::path(platform_.desktop.folders().executableFolder).parent_path();
  bool isForAll = ::access(place.c_str(), W_OK) != 0 && errno != ENOENT;  // who has installed it updates it, too
  if (settings_.updateEndpoint.empty() || isForAll) return;
  auto check = [this](const Context& context) { orLog("[updater] check failed", runDesktopUpdate(context, false)); };
  orLog("[updater] check failed", tasks_.start("updates", check));
}

void SelfUpdate::checkNow() {
  auto check = [this](const Context& context) {
    auto checked = runDesktopUpdate(context, true);
    orLog("[updater] manual check failed", checked);
    if (!checked && !checked.error().is(alreadyShown))
      showFailure("Pelora could not look for updates.", checked.error());
  };
  orLog("[updater] manual check failed", tasks_.start("updates", check));
}

// None when this is the latest one, or there is none for this system.
Result<std::optional<SelfUpdate::Release>> SelfUpdate::newerRelease(const Context& context) const {
  auto request = downloadRequest(settings_, settings_.updateEndpoint);
  request.longestBody = 1 << 20;
  auto response = TRY(http::fetch(context, request));
  if (response.status != 200) return fail("HTTP {}", response.status);
  auto release = TRY_IN("update manifest", json::decode<Release>(response.body));
  auto latest = TRY_IN("update manifest", SemanticVersion::parse(release.version));
  if (latest <= TRY(SemanticVersion::parse(settings_.version))) return std::nullopt;
  if (!release.platforms.contains(ownPlatform)) return std::nullopt;
  return release;
}

void SelfUpdate::showUpToDate() {
  platform_.dialogs.ask(
      {.kind = platform::Message::info,
       .title = "Up to date",
       .text = fmt::format("Pelora Desktop {} is the latest version.\n\nNothing to install.", settings_.version),
       .buttons = {"OK"}});
}

void SelfUpdate::showFailure(const std::string& what, const Error& reason) {
  platform_.dialogs.ask({.kind = platform::Message::error,
                         .title = "Not updated",
                         .text = fmt::format("{}\n\n{}", what, reason.text()),
                         .buttons = {"OK"}});
}

bool SelfUpdate::userWants(const Release& release) {
  auto text = fmt::format(
      "Pelora Desktop {} is available (you have {}).\n\n{}\n\n"
      "Install the update now? The app will restart when it's done.",
      release.version, settings_.version, release.notes);
  return platform_.dialogs.ask({.kind = platform::Message::info,
                                .title = "Update available",
                                .text = std::move(text),
                                .buttons = {"Install", "Later"}}) == 0;
}

bool SelfUpdate::userIsReady(const Release& release, bool agentsWork) {
  auto text = fmt::format(
      "Installing Pelora Desktop {} restarts Pelora. Save what you are writing first.{}\n\n"
      "With \"Later\" Pelora offers the update again when it is started next.",
      release.version, agentsWork ? " Agents are still at work, and would stop." : "");
  return platform_.dialogs.ask({.kind = platform::Message::info,
                                .title = "Update ready",
                                .text = std::move(text),
                                .buttons = {"Later", "Install"}}) == 1;
}

// People write on while the update comes, and agents may begin to work while the question waits for its answer.
bool SelfUpdate::mayRestart(const Context& context, const Release& release) {
  bool knowsOfAgents = false;
  do {
    knowsOfAgents = hasWorkingAgents(context);
    if (!userIsReady(release, knowsOfAgents)) return false;
  } while (!knowsOfAgents && hasWorkingAgents(context));
  return true;
}

// Gives the package's verified bytes.
Result<std::string> SelfUpdate::download(const Context& context, const Package& package) const {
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
    if (total) logf("[updater] downloaded {}/{} bytes", content.size(), *total);
    return {};
  };
  TRY(http::fetch(context, downloadRequest(settings_, package.url), head, piece));
  log("[updater] download complete, installing");
  TRY(checkSignature(content, package.signature, settings_.updatePublicKey));
  return content;
}

Result<> SelfUpdate::install(const Context& context, const Release& release) {
  auto content = TRY(download(context, release.platforms.at(ownPlatform)));
  auto folder = fs::path(platform_.desktop.folders().appData);
  TRY(files::makeFolders(folder));
  auto file = folder / "update.tar.gz";
  TRY(files::replace(file, content));
  bool hasStopped = false;
  auto installed = platform_.desktop.installUpdate(file, release.version, [&]() -> Result<> {
    if (!mayRestart(context, release)) return fail(postponed, "somebody is at work");
    bridge_.stop();
    hasStopped = true;
    return {};
  });
  (void)files::remove(file);
  if (!installed && hasStopped && !context.ended()) bridge_.start();
  return installed;
}

Commands SelfUpdate::commands() {
  return {{"check_for_updates_now", Runs::asTask, [this](const Call& call) -> Result<std::string> {
             TRY(runDesktopUpdate(call.context(), true));
             return nothing();
           }}};
}

}  // namespace pelora::shell
