#include "base/product_settings.h"

#include <pwd.h>
#include <unistd.h>

#include "base/process.h"

namespace pelora::product {

// Some agents start their servers without any variables.
fs::path homeFolder() {
  if (auto home = environmentVariable("HOME"); !home.empty()) return home;
  const auto* user = ::getpwuid(::getuid());
  return user ? user->pw_dir : "/";
}

fs::path supportFolder() { return homeFolder() / "Library" / "Application Support" / "Pelora"; }
fs::path configFile() { return supportFolder() / "config.json"; }
fs::path dataFolder() { return supportFolder() / "data"; }

}  // namespace pelora::product
