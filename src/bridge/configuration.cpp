#include "bridge/configuration.h"

#include "base/product_settings.h"
#include "base/secrets.h"
#include "bridge/record_file.h"

namespace pelora {

int Config::remoteMaxConcurrentRunsOrDefault() const {
  return remoteMaxConcurrentRuns >= 1 && remoteMaxConcurrentRuns <= 3 ? remoteMaxConcurrentRuns : 1;
}

int Config::remoteRunMaxMinutesOrDefault() const {
  return remoteRunMaxMinutes >= 5 && remoteRunMaxMinutes <= 120 ? remoteRunMaxMinutes : 30;
}

std::string Config::cloudBase() const { return apiBase.substr(0, apiBase.find_last_not_of('/') + 1); }

std::string newShutdownToken() { return randomHex(32); }

Result<std::unique_ptr<Configuration>> Configuration::load(const fs::path& file) {
  auto config = TRY(loadRecord<Config>(file, [](Config& config) {
    if (config.apiBase.empty()) config.apiBase = product::defaultAPIBase;
    if (!config.shutdownToken.empty()) return false;
    config.shutdownToken = newShutdownToken();
    return true;
  }));
  if (text::isBlank(config.localDataDir)) config.localDataDir = product::dataFolder();
  return std::unique_ptr<Configuration>(new Configuration(file, std::move(config)));
}

Configuration::Configuration(fs::path file, Config config)
    : file_(std::move(file)), config_(std::make_shared<const Config>(std::move(config))) {}

std::shared_ptr<const Config> Configuration::snapshot() const {
  std::lock_guard lock(mutex_);
  return config_;
}

Result<> Configuration::update(const std::function<void(Config&)>& change) {
  std::lock_guard onlyWriter(writing_);
  auto changed = std::make_shared<Config>(*snapshot());
  change(*changed);
  {
    std::lock_guard lock(mutex_);
    config_ = changed;
  }
  return saveRecord(file_, *changed);
}

}  // namespace pelora
