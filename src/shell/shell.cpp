#include "shell/shell.h"

#include <cstdio>

#include "shell/app_menus.h"
#include "shell/app_scheme.h"
#include "shell/bridge_supervisor.h"
#include "shell/command_access.h"
#include "shell/command_table.h"
#include "shell/deep_links.h"
#include "shell/page_events.h"
#include "shell/quick_capture.h"
#include "shell/self_update.h"
#include "shell/served_bundle.h"

namespace pelora::shell {

namespace {

void installShortcut(Shell& shell) {
  auto registered = shell.platform().menus.registerShortcut("CmdOrCtrl+Shift+N", [&shell](bool pressed) {
    if (pressed) openQuickCapture(shell);
  });
  if (registered) return;
  logLine(fmt::format("[quick-capture] global shortcut registration failed: {}", registered.error().text()));
}

// What pages may have of the program. Before the first window.
void openToPages(Shell& shell) {
  auto& pages = shell.platform().pages;
  pages.serveScheme(std::string(appScheme), [&shell](const auto& request) { return serveAppScheme(shell, request); });
  pages.addStartScript(commandAccess(shell).clientScript(), CommandAccess::pagePatterns());
  pages.onCall([&shell](platform::PageCall call, platform::PageReply reply) {
    answerCall(shell, std::move(call), std::move(reply));
  });
  pages.onNewWindowLink([&shell](const std::string& url) {
    if (!isOutsideLink(url)) return;
    auto opened = shell.platform().desktop.openLink(url);
    if (!opened) logLine(fmt::format("[shell] can't open a link: {}", opened.error().text()));
  });
}

// Each step may fail without the others, but for the window.
void setUp(Shell& shell) {
  auto& platform = shell.platform();
  if (auto made = platform.windows.create(mainWindow()); !made) {
    logLine(fmt::format("[shell] can't open the window: {}", made.error().text()));
    return platform.loop.requestExit(1);
  }
  if (shell.settings().startsBridge) bridgeSupervisor(shell).start();
  shell.atExit([&shell] { bridgeSupervisor(shell).stop(); });
  checkForUpdateAtStart(shell);
  if (auto installed = installMenus(shell); !installed) {
    logLine(fmt::format("[chrome] menu/tray setup failed: {}", installed.error().text()));
  }
  installShortcut(shell);
  platform.desktop.onOpenURLs([&shell](const std::vector<std::string>& urls) { openDeepLinks(shell, urls); });
  checkWebBundleInBackground(shell);
}

}  // namespace

Shell::Shell(platform::Platform& platform, ShellSettings settings)
    : platform_(platform), settings_(std::move(settings)) {}

int Shell::run(const std::vector<std::string>& arguments) {
  auto onSecondLaunch = [this](const std::vector<std::string>& later, const std::string&) {
    takeSecondLaunch(*this, later);
  };
  if (!platform_.desktop.claimFirstInstance(arguments, onSecondLaunch)) return 0;
  openToPages(*this);
  return platform_.loop.run([this] { setUp(*this); }, [this](platform::ExitStage) { runExitWork(); });
}

void Shell::emit(std::string_view event, std::string payloadJSON) {
  pageEvents(*this).send(event, std::move(payloadJSON));
}

void Shell::emitStringEvent(std::string_view event, std::string_view payload) { emit(event, json::encode(payload)); }

void Shell::startTask(const std::string& name, std::function<void()> work) {
  std::thread thread(std::move(work));
  ::pthread_setname_np(thread.native_handle(), name.substr(0, 15).c_str());
  thread.detach();
}

void Shell::atExit(std::function<void()> work) {
  std::lock_guard lock(mutex_);
  exitWork_.push_back(std::move(work));
}

void Shell::runExitWork() {
  std::vector<std::function<void()>> all;
  {
    std::lock_guard lock(mutex_);
    all.swap(exitWork_);
  }
  for (const auto& work : all) work();
}

void logLine(std::string_view text) {
  auto line = fmt::format("{}\n", text);
  std::fwrite(line.data(), 1, line.size(), stderr);  // in one piece, as other threads write too
}

}  // namespace pelora::shell
