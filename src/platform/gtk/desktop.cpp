#include "platform/gtk/desktop.h"

#include <unistd.h>

#include "base/process.h"
#include "platform/gtk/dialogs.h"
#include "platform/gtk/notifications.h"
#include "platform/posix/install_update.h"
#include "platform/posix/start.h"

namespace pelora::platform::gtk {

namespace {

// What opens may live longer than this program, so it gets a session of its own and none of its pipes.
// Some openers last as long as what they open; those that fail have done so by then.
Result<> open(const std::string& target) {
  if (!findProgram("xdg-open", environmentVariable("PATH"))) return fail(errors::notFound, "xdg-open isn't installed");
  const char script[] = "exec setsid --fork --wait xdg-open \"$0\" >/dev/null 2>&1";
  auto opened = run(Context().within(3s), {"sh", {"-c", script, target}}).succeeded();
  if (opened || opened.error().is(errors::timedOut)) return {};
  return fail("no program on this system opens {}", target);
}

std::string activationOfThisStart() {
  auto token = environmentVariable("XDG_ACTIVATION_TOKEN");
  return token.empty() ? environmentVariable("DESKTOP_STARTUP_ID") : token;
}

// Where instances that have their data in that folder meet: on this computer alone. A home may lie on a server, where
// others have it too, and not every server takes sockets.
fs::path meetingPlace(const std::string& data) {
  const fs::path local = fmt::format("/run/user/{}", ::geteuid());
  if (::access(local.c_str(), W_OK) != 0) return data;
  return local / fmt::format("pelora-{:x}", fs::hash_value(data));
}

}  // namespace

Result<> Desktop::openLink(const std::string& url) {
  if (url.starts_with('-')) return fail("{} is no link", url);
  return open(url);
}

Result<> Desktop::openFolder(const std::string& path) {
  std::error_code unreadable;
  if (!fs::is_directory(path, unreadable)) return fail("{} is no folder", path);
  return open(fs::absolute(path));
}

Result<> Desktop::notify(const std::string& title, const std::string& body) { return showNotification(title, body); }

bool Desktop::claimFirstInstance(std::vector<std::string> arguments,
                                 std::function<void(std::vector<std::string>)> onSecondLaunch) {
  auto onStart = [this, onSecondLaunch](posix::Start start, std::function<void()> taken) {
    loop_.post([=, this]() mutable {
      if (loop_.leaving()) return;
      taken();
      windows_.setActivation(start.activation);
      auto urls = posix::takeOpenedURLs(start.arguments);
      urls.empty() ? onSecondLaunch(start.arguments) : openURLs(std::move(urls));
    });
  };
  auto mayMoveHere = [this] {
    if (!::gtk_init_check(nullptr, nullptr)) return false;
    int answer = Dialogs(loop_, windows_)
                     .ask({.title = fmt::format("{} is open on another screen.", name_),
                           .text = "If you open it here, it closes there. Agents that work on projects stop.",
                           .buttons = {"Open here", "Cancel"}});
    ::gdk_display_flush(::gdk_display_get_default());  // the question vanishes now, however long the other takes to end
    return answer == 0;
  };
  (void)files::makeFolders(folders_.appData);  // the web view would let other users read there
  auto meeting = meetingPlace(folders_.appData);
  auto instance = posix::FirstInstance::claim(meeting, {arguments, activationOfThisStart()}, onStart, mayMoveHere);
  if (instance && !*instance) return false;
  if (instance) instance_ = std::move(*instance);
  if (!instance) fmt::print(stderr, "[instance] {}\n", instance.error().text());  // two are better than none
  openURLs(posix::takeOpenedURLs(arguments));
  return true;
}

void Desktop::onOpenURLs(std::function<void(std::vector<std::string> urls)> handler) {
  onOpenURLs_ = std::move(handler);
  openURLs(std::exchange(unopened_, {}));
}

void Desktop::openURLs(std::vector<std::string> urls) {
  if (urls.empty()) return;
  if (onOpenURLs_) return onOpenURLs_(std::move(urls));
  unopened_.insert(unopened_.end(), urls.begin(), urls.end());
}

Result<> Desktop::installUpdate(const std::string& packageFile, const std::string& version,
                                const std::function<Result<>()>& makeWay) {
  return posix::installUpdate(packageFile, version, folders_.executableFolder, fs::path(folders_.executable).filename(),
                              makeWay);
}

}  // namespace pelora::platform::gtk
