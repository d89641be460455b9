#pragma once

#include <optional>

#include "bridge/bridge.h"
#include "fakes/folder.h"
#include "fakes/need.h"

namespace pelora::fakes {

// A bridge with a folder and a configuration of its own, signed in as user 7 of tenant 3. Given a folder, it goes on
// with what an earlier one left there.
class TestBridge {
 public:
  explicit TestBridge(const std::vector<Database::Schema>& schemas = {},
                      const std::function<void(Config&)>& change = {}, const fs::path& folder = {})
      : folder_(folder.empty() ? own_.emplace().path() / "Application Support" : folder),
        bridge_(parts(schemas, change)) {}

  Bridge& operator*() { return bridge_; }
  Bridge* operator->() { return &bridge_; }
  const fs::path& folder() const { return folder_; }
  Account account() const { return accountOf(*bridge_.config()); }  // that is signed in

 private:
  Bridge::Parts parts(const std::vector<Database::Schema>& schemas, const std::function<void(Config&)>& change) {
    need(files::makeFolders(folder() / "data"));
    Bridge::Parts parts;
    parts.configuration = need(Configuration::load(folder() / "config.json"));
    parts.configuration->keepDataFolder(folder() / "data");
    need(parts.configuration->update([&](Config& config) {
      config.accessToken = "access-token";
      config.tenantID = 3;
      config.userID = 7;
      if (change) change(config);
    }));
    auto key = folder() / "data" / "device.key";
    if (fs::exists(key)) parts.sealingKey = need(SealingKey::loadOrCreate(key));
    parts.device = need(DeviceState::load(folder() / "data"));
    parts.database = need(Database::open(folder() / "data" / "cache.db"));
    need(parts.database->prepare(schemas));
    return parts;
  }

  std::optional<Folder> own_;  // a killed process would leave it
  const fs::path folder_;
  Bridge bridge_;
};

}  // namespace pelora::fakes
