/*
 * Keeps the installation's ID and the chosen development environment in one JSON file with a copy
 * in memory. Loading sweeps away leftover drafts, sets a damaged record aside and writes an ID
 * when there is none; later reads need no disk. Storing writes the file first and memory second,
 * so a choice that could not be saved is not shown to readers.
 */
#include "bridge/device.h"

#include <unistd.h>

#include "base/secrets.h"
#include "bridge/logs.h"
#include "bridge/record_file.h"

namespace pelora {

namespace {

struct DeviceRecord {
  std::string installID;
  std::optional<DevEnvironment> environment;

  void members(auto&& json) {
    json("install_id", installID);
    json("dev_environment", environment, json::OmitEmpty);
  }
};

bool isDamaged(const fs::path& file, std::string_view text) { return !record_file::decode<DeviceRecord>(file, text); }

// What the file holds can be chosen anew; without a bridge there is nothing. Another process may have been first.
Result<> setAside(const fs::path& file) {
  auto held = TRY(record_file::lock(file));
  // The second look, under the lock, keeps a good record that another process has just written
  // from being moved away.
  if (!isDamaged(file, TRY(record_file::read(file)))) return {};
  auto kept = file.string() + ".damaged";
  // The rename replaces an earlier ".damaged" file, so just the latest damaged copy is kept.
  if (::rename(file.c_str(), kept.c_str()) != 0) return fail(Error::ofSystem(errno).in(file.string()));
  logLine(fmt::format("{} is damaged: it is kept as {}, and a fresh one takes its place", file.string(), kept));
  return {};
}

}  // namespace

Result<std::unique_ptr<DeviceState>> DeviceState::load(const fs::path& dataFolder) {
  auto file = dataFolder / "device.json";
  files::removeLeftovers(dataFolder, Draft::prefix);
  auto text = TRY(record_file::read(file));
  if (isDamaged(file, text)) {
    TRY(setAside(file));
    // What was read before is stale now, whether this process moved the file or another had
    // replaced it.
    text.clear();
  }
  auto record = TRY(record_file::decode<DeviceRecord>(file, text));
  if (text::isBlank(record.installID)) {
    // The result replaces the record read earlier, so this process goes on with the ID that is in
    // the file.
    record = TRY(record_file::update<DeviceRecord>(file, [](DeviceRecord& record) {
      if (text::isBlank(record.installID)) record.installID = newUUID();  // another process may have been first
    }));
  }
  return std::unique_ptr<DeviceState>(
      new DeviceState(file, std::move(record.installID), record.environment.value_or(DevEnvironment())));
}

DeviceState::DeviceState(fs::path file, std::string installID, DevEnvironment environment)
    : file_(std::move(file)), installID_(std::move(installID)), environment_(std::move(environment)) {}

DevEnvironment DeviceState::devEnvironment() const {
  std::lock_guard lock(mutex_);
  return environment_;
}

Result<DevEnvironment> DeviceState::storeDevEnvironment(DevEnvironment environment) {
  // A target such as "docker" turns into an empty environment, which the update below stores as no
  // environment at all.
  if (environment.target != "host" && environment.target != "wsl") environment = {};
  // Held over both the file and the memory, so that two stores can't leave them with different
  // choices. Readers take the other mutex and don't wait for the disk.
  std::lock_guard onlyWriter(writing_);
  TRY(record_file::update<DeviceRecord>(file_, [&](DeviceRecord& record) {
    record.installID = installID_;
    record.environment.reset();
    if (!environment.target.empty()) record.environment = environment;
  }));
  std::lock_guard lock(mutex_);
  environment_ = environment;
  return environment;
}

std::string bridgeHostName() {
  char name[256] = {};
  // A name that is cut off may come without its terminator; the zeroed last byte, which is never
  // offered, supplies one.
  return ::gethostname(name, sizeof name - 1) == 0 ? text::trimmed(name) : std::string();
}

}  // namespace pelora
