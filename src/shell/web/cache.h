#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "base/files.h"
#include "platform/desktop.h"
#include "shell/settings.h"

// The web application's downloaded releases, each in a folder named after its version. Two marker
// files beside them name the release in use and the one before it. Any thread may call anything:
// a marker is replaced as a whole.
namespace pelora::shell {

inline constexpr std::string_view bundleMetadataFile = ".pelora-bundle-manifest.json";

// The cache's folder, made when missing.
Result<fs::path> webCacheDir(const platform::Folders& folders);

// The markers are "active" and "previous".
std::optional<std::string> readBundleMarker(const fs::path& cache, std::string_view name);
Result<> writeBundleMarker(const fs::path& cache, std::string_view name, std::string_view version);

// Whether a path has a step upwards, and so may name something outside a release's folder.
bool hasParentStep(const fs::path& path);

// Whether a folder holds a release that can start: its index.html and everything this refers to.
Result<> validateBundleTree(const fs::path& folder);

// The same, and that the release fits this shell.
Result<> validateCachedBundle(const fs::path& cache, const std::string& version, const ShellSettings& settings);

// The release to show: the active one, or the previous one when that is damaged or no longer fits.
// Markers of unusable releases are cleared on the way.
std::optional<std::string> resolveActiveBundle(const fs::path& cache, const ShellSettings& settings);

// Removes all releases but those. Other files and hidden folders stay.
void removeOtherBundles(const fs::path& cache, const std::set<std::string>& kept);

}  // namespace pelora::shell
