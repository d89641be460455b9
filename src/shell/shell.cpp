#include "shell/shell.h"

#include "http/proxies.h"
#include "shell/bridge/agents.h"
#include "shell/bridge/commands.h"
#include "shell/bridge/supervisor.h"
#include "shell/capture/commands.h"
#include "shell/log.h"
#include "shell/pages/command_table.h"
#include "shell/pages/desktop_commands.h"
#include "shell/pages/info.h"
#include "shell/pages/pdf.h"
#include "shell/pages/pickers.h"
#include "shell/updates/self_update.h"
#include "shell/web/app_scheme.h"
#include "shell/web/bundles.h"
#include "shell/window/deep_links.h"
#include "shell/window/menus.h"
#include "shell/window/windows.h"

namespace pelora::shell {

namespace {

// What pages may have of the program. Before the first window.
void openToPages(platform::Platform& platform, WebBundles& bundles, const Drafts& drafts, const CommandAccess& access,
                 const CommandTable& commands) {
  auto& pages = platform.pages;
  pages.serveScheme(std::string(appScheme), [&](const auto& path) { return serveAppScheme(bundles, drafts, path); });
  pages.setStartScript(access.clientScript(), CommandAccess::pagePatterns());
  pages.onCall(
      [&](platform::PageCall call, platform::PageReply reply) { commands.answer(std::move(call), std::move(reply)); });
}

Result<> openOutside(platform::Platform& platform, const std::string& url) {
  if (!isOutsideLink(url)) return fail("Pelora opens only web, mail and telephone links, not {}", url);
  return platform.desktop.openLink(url);
}

// Own pages have the main window, whatever window a link wants for them. A sign-in link only counts when the system
// hands it over: a stranger's frame within a page may follow links, too.
void openLinks(platform::Platform& platform, DeepLinks& links, Tasks& tasks) {
  platform.pages.onNewWindowLink([&](const std::string& url) {
    if (url.starts_with("pelora://documents/")) return links.open({url});
    if (url.starts_with(fmt::format("{}/", appOrigin))) {
      showMainWindow(platform.windows);
      return (void)platform.windows.runScript("main", fmt::format("location.assign({})", json::encode(url)));
    }
    auto open = [&platform, url](const Context&) {
      auto opened = openOutside(platform, url);
      if (!opened) platform.dialogs.ask({platform::Message::error, "Link not opened", opened.error().text(), {"OK"}});
    };
    orLog("[shell] can't open a link", tasks.start("link", open));
  });
}

// People look for the file where they are told, and it may have got another name.
void tellOfDownloads(platform::Platform& platform, Tasks& tasks) {
  platform.pages.onDownload([&](const Result<std::string>& path) {
    platform::Message message{.title = "Downloaded", .text = path.value_or(""), .buttons = {"OK"}};
    if (!path) message = {platform::Message::error, "Not downloaded", path.error().text(), {"OK"}};
    auto tell = [&platform, message](const Context&) {
      if (!platform.desktop.notify(message.title, message.text)) platform.dialogs.ask(message);
    };
    orLog("[shell] can't tell of a download", tasks.start("download", tell));
  });
}

// Each call of a page would wait 25 s for a company's silent script, and then fail.
void bypassSilentProxies(platform::Platform& platform, Tasks& tasks) {
  auto watch = [&platform](const Context& context) {
    bool bypassed = false;
    do {
      bool silent = http::areProxiesSilent(context);
      if (silent == std::exchange(bypassed, silent)) continue;
      platform.loop.post([&platform, silent] { platform.pages.bypassProxies(silent); });
    } while (context.sleep(1min));
  };
  orLog("[shell] can't watch the proxies", tasks.start("proxies", watch));
}

Result<> installShortcut(platform::Platform& platform) {
  return platform.menus.registerShortcut("CmdOrCtrl+Shift+N", [&](bool pressed) {
    if (pressed) showQuickCapture(platform.windows);
  });
}

}  // namespace

int runDesktop(platform::Platform& platform, const ShellSettings& settings, const std::vector<std::string>& arguments) {
  Tasks tasks;
  PageEvents events(platform.loop, platform.windows);
  DeepLinks links(platform.windows, events);
  if (!platform.desktop.claimFirstInstance(arguments, [&](const auto& later) { links.handleSecondLaunch(later); })) {
    log("Pelora runs already. To see here what it says, quit it first.");
    return 0;
  }
  // Not before: until now, the window of another start may have been open, with somebody writing in it.
  Drafts drafts(platform.desktop.folders());
  WebBundles bundles(platform, settings, drafts, events, tasks);
  BridgeSupervisor bridge(platform.desktop, events);
  SelfUpdate updates(platform, settings, bridge, tasks);
  CaptureSupervisor capture(platform.audio, events);
  AgentRegistration codex(codexCLI), claude(claudeCLI);
  bool hasShortcut = false;  // the desktop may have none
  const Commands shortcut = {
      {"has_quick_capture_shortcut", Runs::inlined, [&](const Call&) { return json::encode(hasShortcut); }}};

  CommandAccess access;
  CommandTable commands(access, tasks);
  auto listed = commands.add(
      {shellInfoCommands(settings), desktopCommands(platform, settings, events), bundles.commands(), drafts.commands(),
       bridgeCommands(platform.desktop), updates.commands(), links.commands(), capture.commands(), codex.commands(),
       claude.commands(), shortcut, pickerCommands(platform.dialogs), pdfCommands(platform.dialogs)});
  if (!listed) {
    logf("[shell] {}", listed.error().text());
    return 1;
  }

  openToPages(platform, bundles, drafts, access, commands);
  openLinks(platform, links, tasks);
  tellOfDownloads(platform, tasks);
  int status = platform.loop.run([&] {
    if (!showMainWindow(platform.windows)) return platform.loop.requestExit(1);
    if (!settings.bundleManifestURL.empty()) bypassSilentProxies(platform, tasks);  // its own page calls nobody else
    if (settings.startsBridge) bridge.start();
    updates.checkAtStart();
    orLog("[chrome] menu/tray setup failed", installMenus(platform, events, bundles, updates, tasks));
    auto installed = installShortcut(platform);
    hasShortcut = installed.has_value();
    orLog("[quick-capture] global shortcut registration failed", installed);
    platform.desktop.onOpenURLs([&](const auto& urls) { links.open(urls); });
    links.openFrom(arguments);
    bundles.checkInBackground();
  });
  tasks.stop();  // before anything goes that they use
  orLog("[drafts] not stored", drafts.store());
  return status;
}

}  // namespace pelora::shell
