/*
 * Decides which release of the web application the windows get, and brings in newer ones. A check
 * runs as a task: it fetches the manifest, installs what fits into the cache and reports through
 * status and events, while pages go on with what they have. Applying is a separate step that reads
 * the cache's markers again and swaps the served folder. Served folders and status have their own
 * locks, and neither is held during file or network work.
 */
#include "shell/web/bundles.h"

#include "shell/log.h"
#include "shell/web/cache.h"
#include "shell/web/download.h"

namespace pelora::shell {

std::optional<fs::path> WebBundles::servedBundleRoot() {
  // The first caller chooses and others wait for it. With drafts `served_` stays empty, which
  // stands for the built-in copy, until an update is applied.
  std::call_once(chosen_, [this] {
    if (!drafts_.exist()) return refreshServedBundle();
    log("[web-bundle] using embedded asset resolver (it has drafts)");
  });
  std::shared_lock lock(servedMutex_);
  return served_;
}

std::optional<std::string> WebBundles::servedVersion() {
  auto root = servedBundleRoot();
  if (!root) return {};
  return root->filename().string();
}

void WebBundles::refreshServedBundle() {
  // Reading and checking the cache takes a while, so it happens before the lock: whoever asks
  // meanwhile gets the old folder.
  auto root = selectActiveBundle();
  std::unique_lock lock(servedMutex_);
  // Going from 1.2 to 1.3 puts 1.2 in front of the former ones. The built-in copy has no folder to
  // remember, and choosing the same release again adds nothing.
  if (served_ && served_ != root) former_.insert(former_.begin(), *served_);
  served_ = std::move(root);
}

std::vector<fs::path> WebBundles::formerBundleRoots() {
  std::shared_lock lock(servedMutex_);
  return former_;
}

std::optional<fs::path> WebBundles::selectActiveBundle() const {
  auto useBuiltIn = [](std::string_view reason) -> std::optional<fs::path> {
    logf("[web-bundle] using embedded asset resolver ({})", reason);
    return {};
  };
  auto cache = webCacheDir(platform_.desktop.folders());
  if (!cache) return useBuiltIn(cache.error().text());
  // The method is const, but the disk may change: resolving can clear or rewrite markers.
  auto version = resolveActiveBundle(*cache, settings_);
  if (!version) return useBuiltIn("no valid active bundle marker");
  auto folder = *cache / *version;
  logf("[web-bundle] serving cached version {} from {}", *version, folder.string());
  return folder;
}

Result<> WebBundles::updateWebBundle(const Context& context) {
  auto held = TRY(updating_.take(context));
  servedBundleRoot();  // chosen before there is anything newer
  publish({.state = "checking"}, "checking");

  auto cache = TRY(webCacheDir(platform_.desktop.folders()));
  auto active = resolveActiveBundle(cache, settings_);
  logf("[web-bundle] current active: {}", active.value_or("(none)"));
  bool waitsForDrafts = active && showsDrafts();  // it can be opened, whatever comes of the look for a newer one
  // Said early, so that a failure or an unfit newer release doesn't hide the one that is ready:
  // the branches below keep quiet then, and checkAndReport() replaces no state but "checking".
  if (waitsForDrafts) publish({"updated", active}, "updated", {{"version", *active}});
  auto manifest = TRY(fetchBundleManifest(context, settings_));
  const auto& version = manifest.version;
  // An unfit release is an answer, not a failure: pages learn of it by the status, and nothing is
  // downloaded.
  if (auto fits = validateBundleManifest(manifest, settings_); !fits) {
    if (!waitsForDrafts) publishIncompatible(manifest, fits.error().text());
    return {};
  }
  if (active == version) {
    logf("[web-bundle] already on latest ({})", version);
    if (!waitsForDrafts) publish({"up_to_date", version}, "up-to-date");
    return {};
  }

  logf("[web-bundle] new version available: {} -> {}", active.value_or("(none)"), version);
  TRY(installBundle(context, settings_, manifest, cache));
  logf("[web-bundle] cached version {} ready", version);
  publish({"updated", version}, "updated", {{"version", version}});

  std::set<std::string> kept{version};
  // `active` is still the release from before the install. With 1.1 on show, 1.2 active and 1.3
  // new, all three stay.
  for (const auto& other : {active, servedVersion(), readBundleMarker(cache, "previous")}) {
    if (other) kept.insert(*other);
  }
  for (const auto& former : formerBundleRoots()) kept.insert(former.filename());
  removeOtherBundles(cache, kept);
  return {};
}

Result<> WebBundles::applyWebBundleUpdate() {
  auto cache = TRY(webCacheDir(platform_.desktop.folders()));
  auto active = resolveActiveBundle(cache, settings_);
  if (!active || active == servedVersion()) return fail("no pending update");
  refreshServedBundle();
  setStatus({"up_to_date", active});
  return {};
}

void WebBundles::checkInBackground() {
  if (settings_.bundleManifestURL.empty()) return;
  auto check = [this](const Context& context) { checkAndReport(context, "background"); };
  orLog("[web-bundle] background update check failed", tasks_.start("web-bundle", check));
}

void WebBundles::checkNow(For wanted) {
  auto check = [this, wanted](const Context& context) {
    checkAndReport(context, "manual");
    if (wanted == For::updates && showsDrafts()) return;
    // Asked before the change, since applying alters what servedBundleRoot() answers.
    bool mayLoseText = wanted == For::updates && servedBundleRoot();  // the built-in page keeps what is written there
    // Tried even after a failed check, as an earlier download may still be waiting. With nothing
    // pending it ends here, without a reload.
    if (!applyWebBundleUpdate()) return;
    // By now the release is in use, whatever the user answers; "Later" merely leaves the window
    // with its old page.
    if (!mayLoseText || userIsReady()) platform_.loop.post([this] { reloadMainWindow(); });
  };
  orLog("[web-bundle] manual update check failed", tasks_.start("web-bundle", check));
}

void WebBundles::checkAndReport(const Context& context, std::string_view which) {
  auto updated = updateWebBundle(context);
  if (updated || context.ended()) return;
  const auto& reason = updated.error().text();
  logf("[web-bundle] {} update check failed: {}", which, reason);
  if (status().state == "checking") publish({.state = "unavailable"}, "unavailable", {{"reason", reason}});
}

// The release has taken its time, in which people write on.
bool WebBundles::userIsReady() {
  return platform_.dialogs.ask({.title = "New pages are ready",
                                .text = "To show them, Pelora loads this window anew. Save what you are writing first.",
                                .buttons = {"Later", "Reload"}}) == 1;
}

void WebBundles::reloadMainWindow() {
  if (!platform_.windows.exists("main")) return;
  if (auto reloaded = platform_.windows.reload("main"); !reloaded) {
    logf("[web-bundle] manual update reload failed: {}", reloaded.error().text());
  }
}

WebBundleStatus WebBundles::status() const {
  std::lock_guard lock(statusMutex_);
  return status_;
}

void WebBundles::setStatus(WebBundleStatus status) {
  std::lock_guard lock(statusMutex_);
  status_ = std::move(status);
}

// The status first: pages may ask for it at once.
void WebBundles::publish(WebBundleStatus status, std::string_view event, const Details& details) {
  setStatus(std::move(status));
  events_.send(fmt::format("web-bundle://{}", event), details.empty() ? "null" : json::encode(details));
}

void WebBundles::publishIncompatible(const BundleManifest& manifest, const std::string& reason) {
  const auto& needed = manifest.requirements.minimumShellVersion;
  logf("[web-bundle] incompatible bundle {}: {}", manifest.version, reason);
  publish({"incompatible", manifest.version, reason, needed}, "incompatible",
          {{"version", manifest.version}, {"minimumShellVersion", needed}, {"reason", reason}});
}

Commands WebBundles::commands() {
  return {
      {"web_bundle_status", Runs::inlined, [this](const Call&) { return json::encode(status()); }},
      {"web_bundle_check_now", Runs::inlined,
       [this](const Call& call) -> Result<std::string> {
         // Without the flag it counts as asked for, which skips both the stop for drafts and the
         // question. The check goes on as a task after this call, so its outcome comes by status
         // and events.
         checkNow(TRY(call.maybeFlag("asked")).value_or(true) ? For::application : For::updates);
         return nothing();
       }},
      {"web_bundle_apply_update", Runs::inlined,
       [this](const Call&) -> Result<std::string> {
         TRY(applyWebBundleUpdate());
         return nothing();
       }},
  };
}

}  // namespace pelora::shell
