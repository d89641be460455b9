#pragma once

#include "base/crypto.h"
#include "base/secrets.h"
#include "fakes/zip.h"
#include "shell/web/manifest.h"

namespace pelora::shell {

// A release of the web application as a publisher makes it.
struct Release {
  explicit Release(std::string version, fakes::Files files = {}) {
    if (files.empty()) {
      files = {{"index.html", R"(<script src="/_nuxt/app.js?v=1"></script>)" + version}, {"_nuxt/app.js", "//"}};
    }
    archive = fakes::zipOf(files);
    manifest.schemaVersion = 2;
    manifest.version = std::move(version);
    manifest.released = manifest.sourceRevision = "today";
    manifest.requirements = {"1.0.0", 1, 2, {}};
    describe();
  }

  // Makes the manifest tell the archive as it is.
  void describe() {
    manifest.sha256 = toHex(sha256(archive));
    manifest.sizeBytes = archive.size();
  }

  std::string archive;
  BundleManifest manifest;
};

}  // namespace pelora::shell
