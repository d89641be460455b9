#include "base/product_settings.h"

#include "base/process.h"

namespace pelora::product {

fs::path supportFolder(const fs::path& home) { return home / "Library" / "Application Support" / "Pelora"; }
fs::path supportFolder() { return supportFolder(environmentVariable("HOME")); }
fs::path configFile() { return supportFolder() / "config.json"; }
fs::path dataFolder() { return supportFolder() / "data"; }

}  // namespace pelora::product
