#include "shell/web/app_scheme.h"

#include "base/files.h"
#include "base/text.h"
#include "shell/log.h"
#include "shell/web/built_in_content.h"
#include "shell/web/cache.h"
#include "shell/web/media_types.h"

namespace pelora::shell {

namespace {

using platform::SchemeResponse;

// Part of the built-in page, and no file: it has the drafts before it runs.
constexpr std::string_view draftsModule = "_nuxt/stored_drafts.js";

// An earlier web application may have left a service worker that answers from its own cache. The web
// view asks for it anew, gets this one, and so is rid of both.
constexpr std::string_view serviceWorkerRemover =
    R"(// Replaces an old service worker, then goes.
self.addEventListener("install", () => self.skipWaiting());
self.addEventListener("activate", (event) => event.waitUntil(removeAll()));

async function removeAll() {
  const tolerate = async (step) => { try { return await step(); } catch {} };
  const names = (await tolerate(() => caches.keys())) || [];
  await Promise.all(names.map((name) => tolerate(() => caches.delete(name))));
  await tolerate(() => self.registration.unregister());
  if (names.length === 0) return;
  const pages = (await tolerate(() => self.clients.matchAll({ type: "window" }))) || [];
  await Promise.all(pages.map((page) => tolerate(() => page.navigate(page.url))));
}
)";

SchemeResponse found(std::string content, std::string_view fileName) {
  return {200,
          {{"content-type", std::string(webMediaTypeOf(fileName))}, {"cache-control", "no-cache"}},
          std::move(content)};
}

SchemeResponse notFound(std::string_view message) {
  logf("[web-bundle] 404: {}", message);
  return {404, {{"content-type", "text/plain"}}, fmt::format("not found: {}", message)};
}

SchemeResponse resolveEmbeddedAsset(std::string_view relative) {
  for (const auto& candidate : bundlePathCandidates(relative)) {
    auto key = "/" + text::replaceAll(candidate, "\\", "/");
    if (auto content = builtInContent().lookup(key)) return found(std::move(*content), key);
  }
  return notFound(fmt::format("embedded asset /{} not found", relative));
}

std::optional<SchemeResponse> findCachedAsset(const fs::path& root, std::string_view relative) {
  for (const auto& candidate : bundlePathCandidates(relative)) {
    std::error_code missing;
    auto file = root / candidate;
    if (!fs::is_regular_file(file, missing)) continue;
    auto content = files::read(file);
    if (!content) return notFound(fmt::format("read {}", content.error().text()));
    return found(std::move(*content), candidate);
  }
  return {};
}

}  // namespace

SchemeResponse serveAppScheme(WebBundles& bundles, const Drafts& drafts, std::string_view path) {
  auto relative = path.substr(std::min(path.find_first_not_of('/'), path.size()));
  if (relative == "splash.html") return resolveEmbeddedAsset(relative);
  if (relative == "sw.js") {
    auto response = found(std::string(serviceWorkerRemover), relative);
    response.headers.emplace_back("service-worker-allowed", "/");
    return response;
  }
  auto root = bundles.servedBundleRoot();
  if (!root && relative == draftsModule) return found(drafts.asModule(), relative);
  if (!root) return resolveEmbeddedAsset(relative);
  std::error_code missing;
  if (!fs::exists(*root / "index.html", missing)) {
    bundles.refreshServedBundle();
    return resolveEmbeddedAsset(relative);
  }
  if (auto asset = findCachedAsset(*root, relative)) return *asset;
  for (const auto& former : bundles.formerBundleRoots()) {
    if (auto asset = findCachedAsset(former, relative)) return *asset;
  }
  return notFound(fmt::format("cached asset /{} not found", relative));
}

std::vector<std::string> bundlePathCandidates(std::string_view relative) {
  if (relative.empty()) return {"index.html"};
  if (hasParentStep(relative)) return {};
  std::vector<std::string> candidates{std::string(relative)};
  while (relative.ends_with('/')) relative.remove_suffix(1);
  fs::path path(relative);
  if (path.has_extension()) return candidates;
  for (; !path.empty(); path = path.parent_path()) candidates.push_back(path / "index.html");
  candidates.emplace_back("index.html");
  return candidates;
}

}  // namespace pelora::shell
