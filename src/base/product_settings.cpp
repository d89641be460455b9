#include "base/product_settings.h"

#include "base/process.h"

namespace pelora::product {

fs::path supportFolder() {
  return fs::path(environmentVariable("HOME")) / "Library" / "Application Support" / "Pelora";
}
fs::path configFile() { return supportFolder() / "config.json"; }
fs::path dataFolder() { return supportFolder() / "data"; }

}  // namespace pelora::product
