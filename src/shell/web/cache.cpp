/*
 * Judges and tidies the folder of downloaded releases. A release passes when its index.html and
 * the assets named there are present and, if it has metadata, when its manifest fits the settings.
 * resolveActiveBundle() ties this together: it reads the markers, checks the releases they name
 * and repairs the markers, so a call that looks like a query may write to disk. Between calls
 * everything rests in the folders and marker files.
 */
#include "shell/web/cache.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/text.h"
#include "shell/log.h"
#include "shell/web/manifest.h"

namespace pelora::shell {

namespace {

// The files below "_nuxt/" that a page names in `src` and `href`, without query and fragment.
std::vector<std::string> assetReferences(std::string_view page) {
  // `src="/_nuxt/entry.js?v=1"` gives "_nuxt/entry.js": leading slashes are dropped, so that the
  // result can be joined to the release's folder. Addresses with a host don't match.
  static const re2::RE2 pattern(R"re((?:src|href)=["']/*(_nuxt/[^"'?#]*))re");
  std::vector<std::string> references;
  re2::StringPiece rest(page.data(), page.size());
  for (std::string file; re2::RE2::FindAndConsume(&rest, pattern, &file);) references.push_back(file);
  return references;
}

Result<std::string> readText(const fs::path& file) {
  auto text = files::read(file);
  if (!text) return fail("read {}", text.error().text());
  if (!text::isValid(*text)) return fail("read {}: not UTF-8", file.string());
  return text;
}

}  // namespace

// Compares whole steps: "a/../b" has one, "a..b" has none.
bool hasParentStep(const fs::path& path) { return std::find(path.begin(), path.end(), "..") != path.end(); }

Result<fs::path> webCacheDir(const platform::Folders& folders) {
  // An empty name would make the cache a path relative to the working directory.
  if (folders.appData.empty()) return fail("app_local_data_dir: unknown");
  auto cache = fs::path(folders.appData) / "web-cache";
  TRY_IN("mkdir cache", files::makeFolders(cache));
  return cache;
}

std::optional<std::string> readBundleMarker(const fs::path& cache, std::string_view name) {
  auto content = files::read(cache / name);
  if (!content || text::isBlank(*content)) return {};
  return text::trimmed(*content);
}

Result<> writeBundleMarker(const fs::path& cache, std::string_view name, std::string_view version) {
  TRY_IN(fmt::format("write {}.tmp", name), files::replace(cache / name, version));
  return {};
}

Result<> validateBundleTree(const fs::path& folder) {
  auto page = TRY(readText(folder / "index.html"));
  auto references = assetReferences(page);
  if (references.empty()) return fail("root index.html has no _nuxt asset references");
  for (const auto& reference : references) {
    if (hasParentStep(reference)) return fail("invalid asset path in root index.html: {}", reference);
    std::error_code missing;
    // With the error code this doesn't throw; a file that can't be looked at counts as missing.
    if (!fs::is_regular_file(folder / reference, missing)) {
      return fail("missing asset referenced by root index.html: {}", reference);
    }
  }
  return {};
}

Result<> validateCachedBundle(const fs::path& cache, const std::string& version, const ShellSettings& settings) {
  auto folder = cache / version, metadata = folder / bundleMetadataFile;
  TRY(validateBundleTree(folder));
  std::error_code missing;
  // Without metadata the tree alone decides.
  if (!fs::is_regular_file(metadata, missing)) return {};
  auto text = TRY(readText(metadata));
  auto manifest = TRY_IN(fmt::format("parse {}", metadata.string()), readBundleManifest(text));
  return validateBundleManifest(manifest, settings);
}

std::optional<std::string> resolveActiveBundle(const fs::path& cache, const ShellSettings& settings) {
  auto isUsable = [&](const char* marker, const std::string& version) {
    auto valid = validateCachedBundle(cache, version, settings);
    if (valid) return true;
    logf("[web-bundle] clearing invalid {} bundle {}: {}", marker, version, valid.error().text());
    (void)files::remove(cache / marker);
    return false;
  };
  auto active = readBundleMarker(cache, "active");
  if (active && isUsable("active", *active)) return active;
  auto previous = readBundleMarker(cache, "previous");
  if (!previous || !isUsable("previous", *previous)) return {};
  // With 1.3 damaged and 1.2 whole, 1.2 becomes active again and stays "previous" as well. If the
  // marker can't be written, 1.2 is still returned, and the next call can find it the same way.
  if (auto restored = writeBundleMarker(cache, "active", *previous); !restored) {
    logf("[web-bundle] could not restore previous bundle {}: {}", *previous, restored.error().text());
  }
  return previous;
}

void removeOtherBundles(const fs::path& cache, const std::set<std::string>& kept) {
  std::error_code error, ignored;
  for (fs::directory_iterator entry(cache, error), end; !error && entry != end; entry.increment(error)) {
    auto name = entry->path().filename().string();
    // Names with a dot in front include the staging folders; the marker files are passed over
    // because they aren't folders.
    if (name.starts_with('.') || kept.contains(name) || !entry->is_directory(ignored)) continue;
    logf("[web-bundle] gc removing old version: {}", name);
    fs::remove_all(entry->path(), ignored);
  }
}

}  // namespace pelora::shell
