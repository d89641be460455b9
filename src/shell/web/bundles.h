#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string>

#include "base/files.h"
#include "base/queue.h"
#include "base/tasks.h"
#include "platform/platform.h"
#include "shell/pages/call.h"
#include "shell/pages/events.h"
#include "shell/settings.h"
#include "shell/web/drafts.h"
#include "shell/web/manifest.h"

namespace pelora::shell {

// How far the shell's look for a newer web bundle has come. Pages ask for it and are told of changes
// by the events "web-bundle://...".
struct WebBundleStatus {
  // "idle", "checking", "unavailable", "incompatible", "up_to_date" or "updated"
  std::string state = "idle";
  std::optional<std::string> version, reason, minimumShellVersion;

  void members(auto&& json) {
    json("state", state);
    json("version", version);
    json("reason", reason);
    json("minimumShellVersion", minimumShellVersion);
  }
};

// The web application that the windows show, and the look for newer releases of it. What has been
// downloaded waits until it is applied, or until the next start. Any thread may call.
class WebBundles {
 public:
  WebBundles(platform::Platform& platform, const ShellSettings& settings, const Drafts& drafts, PageEvents& events,
             Tasks& tasks)
      : platform_(platform), settings_(settings), drafts_(drafts), events_(events), tasks_(tasks) {}

  // The folder of the release in use; none while it is the copy built into the program. Chosen when it
  // is first asked for; as long as there are drafts, which only that can show, it is the built-in copy.
  std::optional<fs::path> servedBundleRoot();

  // Chooses anew.
  void refreshServedBundle();

  // What was in use before, the last one first. A page stays open when its user wants that, and loads its parts as it
  // needs them.
  std::vector<fs::path> formerBundleRoots();

  // Looks for a newer release and makes it the active one of the cache. Takes up to a minute or two; a
  // second call waits for the first.
  Result<> updateWebBundle(const Context& context);

  // Changes to the newest release in the cache; "no pending update" when it is in use already.
  Result<> applyWebBundleUpdate();

  // Looks for an update once. Not without an address to look at.
  void checkInBackground();

  // The same for a user who asks for it: then applies what there is, and reloads the main window. Not in
  // the middle of writing, and not without another question where the application's own pages may lose
  // something, unless the application is what was asked for.
  enum class For { updates, application };
  void checkNow(For wanted);

  // web_bundle_status, web_bundle_check_now, web_bundle_apply_update
  Commands commands();

 private:
  using Details = std::map<std::string, std::string>;

  std::optional<std::string> servedVersion();
  std::optional<fs::path> selectActiveBundle() const;
  bool showsDrafts() { return !servedBundleRoot() && drafts_.exist(); }
  void checkAndReport(const Context& context, std::string_view which);  // "background" or "manual"
  bool userIsReady();
  void reloadMainWindow();

  WebBundleStatus status() const;
  void setStatus(WebBundleStatus status);
  void publish(WebBundleStatus status, std::string_view event, const Details& details = {});
  void publishIncompatible(const BundleManifest& manifest, const std::string& reason);

  platform::Platform& platform_;
  const ShellSettings& settings_;
  const Drafts& drafts_;
  PageEvents& events_;
  Tasks& tasks_;

  TaskLock updating_;  // one update at a time
  std::once_flag chosen_;
  std::shared_mutex servedMutex_;
  std::optional<fs::path> served_;
  std::vector<fs::path> former_;
  mutable std::mutex statusMutex_;
  WebBundleStatus status_;
};

}  // namespace pelora::shell
