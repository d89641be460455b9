#pragma once

#include <string_view>

#include "base/context.h"
#include "base/files.h"
#include "shell/settings.h"
#include "shell/web/manifest.h"

namespace pelora::shell {

// The latest release, as the service describes it.
Result<BundleManifest> fetchBundleManifest(const Context& context, const ShellSettings& settings);

// Puts a release into the cache as the active one: fetched, verified, unpacked and checked, or not at
// all. Takes up to a minute.
Result<> installBundle(const Context& context, const ShellSettings& settings, const BundleManifest& manifest,
                       const fs::path& cache);

// Unpacks a release into `folder`. Names that lead out of it are left out; an archive that unpacks to
// more than any release needs is refused.
Result<> extractBundleZip(std::string_view archive, const fs::path& folder);

}  // namespace pelora::shell
