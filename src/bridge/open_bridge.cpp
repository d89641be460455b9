/*
 * Builds the bridge's parts in the order they need each other: the configuration gives the data
 * folder, and the folder holds the rest. A failure of the configuration, device state or database
 * ends the opening, while the diagnostic log and the sealing key may be absent.
 */
#include "bridge/open_bridge.h"

#include "base/product_settings.h"
#include "bridge/daemon_lock.h"
#include "bridge/database_file.h"
#include "bridge/process_context.h"

namespace pelora {

Result<std::unique_ptr<Bridge>> openBridge(const CommandLine& line, const Context& context) {
  Bridge::Parts parts{.profile = line.runtime, .context = context};
  if (line.mode != "daemon") parts.onlyFor = toolContextFromEnv().account;
  parts.configuration =
      TRY_IN("load config", Configuration::load(line.config.empty() ? product::configFile() : fs::path(line.config)));
  auto data = line.mode == "daemon" ? parts.configuration->snapshot()->dataFolder()
                                    : daemon_lock::dataFolder(*parts.configuration);
  // An encrypted disk that is locked leaves an empty folder, or none. The one beside the settings is removed by people.
  const auto lastDaemon = daemon_lock::fileOf(*parts.configuration);
  // Only a folder that isn't the default and that the last daemon's file names counts as used, so
  // a first start isn't mistaken for a loss.
  bool wasUsed = data != product::dataFolder() && files::read(lastDaemon).value_or("") == data;
  // This must come before the parts below, which create folders and files and would begin a new
  // identity in the empty place.
  if (wasUsed && database_file::isGone(data / "cache.db")) {
    return fail("the data folder {} is gone; its disk may be locked. To begin anew there, remove {}", data.string(),
                lastDaemon.string());
  }
  parts.configuration->keepDataFolder(data);
  auto log = data / "logs" / (line.mode == "daemon" ? "pelora-bridge.log" : "pelora-bridge-tools.log");
  parts.diagnostics = orWarn("diagnostic log unavailable", DiagnosticLog::open(log)).value_or(nullptr);
  parts.device = TRY_IN("load device state", DeviceState::load(data));
  parts.sealingKey = orWarn("device key unavailable", SealingKey::loadOrCreate(data / "device.key"));
  parts.database = TRY_IN("open db", Database::open(data / "cache.db"));
  return std::make_unique<Bridge>(std::move(parts));
}

}  // namespace pelora
