/*
 * Decides which copy of the web application is shown, the built-in one or a release from the
 * cache, and changes over to a newer one. The chosen folder is shared between threads: it is
 * picked on first use, read under a shared lock and replaced under an exclusive one. A check for
 * updates leaves that choice alone; applying compares the cache's active release with the one in
 * use and then chooses again.
 */
#include "shell/web/served_bundle.h"

#include <mutex>
#include <shared_mutex>

#include "shell/web/cache.h"
#include "shell/web/status.h"
#include "shell/web/update.h"

namespace pelora::shell {

namespace {

struct ServedBundle {
  std::once_flag chosen;
  std::shared_mutex mutex;
  std::optional<fs::path> root;
};

ServedBundle& servedBundle(Shell& shell) {
  return shell.component<ServedBundle>([] { return std::make_unique<ServedBundle>(); });
}

// A missing cache folder or active release is no error for the caller: the reason goes to the log,
// and the empty result stands for the built-in copy.
std::optional<fs::path> selectActiveBundle(Shell& shell) {
  auto useBuiltIn = [](std::string_view reason) -> std::optional<fs::path> {
    logLine(fmt::format("[web-bundle] using embedded asset resolver ({})", reason));
    return {};
  };
  auto cache = webCacheDir(shell);
  if (!cache) return useBuiltIn(cache.error().text());
  auto version = resolveActiveBundle(*cache, shell.settings());
  if (!version) return useBuiltIn("no valid active bundle marker");
  auto folder = *cache / *version;
  logLine(fmt::format("[web-bundle] serving cached version {} from {}", *version, folder.string()));
  return folder;
}

// `which` names the check in the log: "background" or "manual".
void checkAndReport(Shell& shell, std::string_view which) {
  auto updated = updateWebBundle(shell);
  if (updated) return;
  const auto& reason = updated.error().text();
  logLine(fmt::format("[web-bundle] {} update check failed: {}", which, reason));
  setWebBundleStatus(shell, {.state = "unavailable"});
  announceWebBundle(shell, "unavailable", {{"reason", reason}});
}

void reloadMainWindow(Shell& shell) {
  auto& windows = shell.platform().windows;
  if (!windows.exists("main")) return;
  if (auto reloaded = windows.reload("main"); !reloaded) {
    logLine(fmt::format("[web-bundle] manual update reload failed: {}", reloaded.error().text()));
  }
}

}  // namespace

std::optional<fs::path> servedBundleRoot(Shell& shell) {
  auto& served = servedBundle(shell);
  // Callers that arrive during the first choice wait for it, so none reads the root too early. The
  // shared lock has to come after this, because refreshServedBundle() takes the same mutex
  // exclusively.
  std::call_once(served.chosen, [&] { refreshServedBundle(shell); });
  std::shared_lock lock(served.mutex);
  return served.root;
}

std::optional<std::string> servedVersion(Shell& shell) {
  auto root = servedBundleRoot(shell);
  if (!root) return {};
  return root->filename().string();
}

void refreshServedBundle(Shell& shell) {
  auto root = selectActiveBundle(shell);
  auto& served = servedBundle(shell);
  // Taken after the cache has been examined, so readers wait no longer than it takes to move a
  // path.
  std::unique_lock lock(served.mutex);
  served.root = std::move(root);
}

Result<> applyWebBundleUpdate(Shell& shell) {
  auto cache = TRY(webCacheDir(shell));
  auto active = resolveActiveBundle(cache, shell.settings());
  // While the built-in copy is in use the served version is empty, so any active release counts as
  // pending. If nothing had been chosen yet, asking for the version picks the active release
  // itself, and nothing is left to apply.
  if (!active || active == servedVersion(shell)) return fail("no pending update");
  refreshServedBundle(shell);
  setWebBundleStatus(shell, {"up_to_date", active});
  return {};
}

void checkWebBundleInBackground(Shell& shell) {
  if (shell.settings().bundleManifestURL.empty()) return;
  shell.startTask("web-bundle", [&shell] { checkAndReport(shell, "background"); });
}

void checkWebBundleNow(Shell& shell) {
  shell.startTask("web-bundle", [&shell] {
    checkAndReport(shell, "manual");
    // With nothing new to apply, the window keeps its page. Otherwise the reload comes after the
    // change of root, and is posted to the platform's loop because this runs in a task.
    if (!applyWebBundleUpdate(shell)) return;
    shell.platform().loop.post([&shell] { reloadMainWindow(shell); });
  });
}

Commands bundleCommands() {
  return {
      {"web_bundle_status", Runs::inlined,
       [](Shell& shell, const Arguments&) -> Result<std::string> { return json::encode(webBundleStatus(shell)); }},
      {"web_bundle_check_now", Runs::inlined,
       [](Shell& shell, const Arguments&) -> Result<std::string> {
         checkWebBundleNow(shell);
         return nothing();
       }},
      {"web_bundle_apply_update", Runs::inlined,
       [](Shell& shell, const Arguments&) -> Result<std::string> {
         TRY(applyWebBundleUpdate(shell));
         return nothing();
       }},
  };
}

}  // namespace pelora::shell
