/*
 * Keeps the running configuration in step with its file, which others may edit meanwhile. text_ is
 * the file's text as last taken over and config_ is what is in use; where they differ, something
 * is still to be saved. takeOver() carries that difference onto a newer text, textToSave() puts it
 * into the text to write, and publish() swaps in a new snapshot. update() takes updating_, the
 * file's lock and changing_ in this order; mutex_ is held only briefly, for the snapshot and the
 * fault.
 */
#include "bridge/configuration.h"

#include "base/paths.h"
#include "base/product_settings.h"
#include "base/secrets.h"
#include "bridge/logs.h"
#include "bridge/record_file.h"

namespace pelora {

int Config::remoteMaxConcurrentRunsOrDefault() const {
  // A value out of range gives the default, not the nearest bound: 4 counts as 1, not 3.
  return remoteMaxConcurrentRuns >= 1 && remoteMaxConcurrentRuns <= 3 ? remoteMaxConcurrentRuns : 1;
}

int Config::remoteRunMaxMinutesOrDefault() const {
  return remoteRunMaxMinutes >= 5 && remoteRunMaxMinutes <= 120 ? remoteRunMaxMinutes : 30;
}

// With nothing but slashes, or nothing at all, npos + 1 wraps to 0 and the result is empty.
std::string Config::cloudBase() const { return apiBase.substr(0, apiBase.find_last_not_of('/') + 1); }

Result<std::unique_ptr<Configuration>> Configuration::load(const fs::path& file) {
  auto folder = files::behindLinks(file).parent_path();
  files::removeLeftovers(folder, Draft::prefix);  // they may hold the access token
  std::unique_ptr<Configuration> configuration(new Configuration(file));
  auto text = TRY(record_file::read(file));
  TRY(configuration->takeOver(text));
  TRY(files::makeFolders(folder));
  // An empty change is enough, since update() itself fills in a missing token.
  if (configuration->snapshot()->shutdownToken.empty()) TRY(configuration->update([](Config&) {}));
  return configuration;
}

std::shared_ptr<const Config> Configuration::snapshot() const {
  std::lock_guard lock(mutex_);
  return config_;
}

void Configuration::keepDataFolder(const fs::path& folder) {
  auto config = *snapshot();
  {
    // Released before publish(), which locks the same mutex.
    std::lock_guard lock(mutex_);
    dataFolderInUse_ = folder.string();
  }
  publish(std::move(config));
}

Result<> Configuration::update(const std::function<void(Config&)>& change) {
  std::lock_guard turn(updating_);
  auto lock = record_file::lock(file_);
  std::lock_guard onlyOne(changing_);
  auto stored = readSettled();
  Result<> taken = stored ? takeOver(*stored) : fail(stored.error());
  auto changed = *snapshot();
  if (changed.shutdownToken.empty()) changed.shutdownToken = randomHex(32);
  // Runs with updating_ and changing_ held, so it must not call update(), savePort() or refresh().
  change(changed);
  // Published before the errors are looked at, so the change holds in memory even when the file
  // can't be read, locked or written.
  publish(std::move(changed));

  TRY(std::move(taken));
  if (!lock) return fail(lock.error());
  auto text = textToSave();
  if (text != *stored) TRY(files::replace(file_, text));
  // Only after the write: otherwise a change that failed to be saved would no longer show as a
  // difference.
  text_ = text;
  return {};
}

Result<> Configuration::savePort(int port) {
  // Set first, as publish() copies it into the configuration; the empty update then has a port to
  // write.
  ownPort_ = port;
  auto saved = update([](Config&) {});
  if (saved) return {};
  std::lock_guard onlyOne(changing_);
  auto stored = record_file::read(file_);
  if (!stored || !takeOver(*stored)) return saved;
  auto text = textToSave();
  if (!files::overwrite(file_, text)) return saved;
  text_ = text;
  return {};
}

void Configuration::refresh() {
  // Else other programs would go on as somebody who has signed out here.
  if (takeOverMended()) orLog("save config", update([](Config&) {}));
}

// Whether there are changes that the file hasn't taken.
bool Configuration::takeOverMended() {
  std::lock_guard onlyOne(changing_);
  if (!fileChanged_.changed()) return false;
  auto text = record_file::read(file_);
  if (!text || text::isBlank(*text)) return false;
  auto taken = *text == text_ ? Result<>() : takeOver(*text);
  const bool mustSave = taken && textToSave() != text_;
  std::lock_guard lock(mutex_);
  fault_ = taken ? "" : taken.error().text();
  return mustSave;
}

std::string Configuration::fault() const {
  std::lock_guard lock(mutex_);
  return fault_;
}

Result<Config> Configuration::parse(std::string_view text) const {
  auto config = TRY(record_file::decode<Config>(file_, text));
  if (config.apiBase.empty()) config.apiBase = product::defaultAPIBase;
  auto makeAbsolute = [&](std::string_view name, std::string& folder) -> Result<> {
    if (!text::isBlank(folder)) folder = TRY_IN(fmt::format("{}: {}", file_.string(), name), fromHome(folder));
    return {};
  };
  TRY(makeAbsolute("local_data_dir", config.localDataDir));
  TRY(makeAbsolute("local_models_dir", config.localModelsDir));
  TRY(makeAbsolute("video_tools_dir", config.videoToolsDir));
  // Never written: it moves with the home folder.
  if (text::isBlank(config.localDataDir)) config.localDataDir = product::dataFolder();
  return config;
}

// An editor may be at work on the file right now; it gets 50 ms to finish.
Result<std::string> Configuration::readSettled() const {
  // Up to six reads with five pauses of 10 ms. Before any text has been taken over, the first read
  // is final.
  for (int looks = 0;; ++looks) {
    auto text = record_file::read(file_);
    bool whole = text && !text::isBlank(*text) && parse(*text);
    if (whole || text_.empty() || looks == 5) return text;
    TRY(Context().sleep(10ms));
  }
}

Result<> Configuration::takeOver(std::string text) {
  if (text::isBlank(text)) text = text_;
  auto config = TRY(parse(text));
  // Merges three states: if an unsaved change has turned write_enabled on and the new text sets
  // max_tool_turns to 8, the result has both. text_ is replaced only after each parse has
  // succeeded, so an error leaves the last good state.
  if (config_) config = TRY(parse(record_file::withChanges(text, TRY(parse(text_)), *config_)));
  text_ = std::move(text);
  publish(std::move(config));
  return {};
}

std::string Configuration::textToSave() const {
  auto text = text_;
  if (text.empty()) text = record_file::withMember(text, "api_base", json::encode(config_->apiBase));  // for people
  return record_file::withChanges(text, parse(text_).value(), *config_);
}

void Configuration::publish(Config config) {
  std::lock_guard lock(mutex_);
  config.dataFolderInUse = dataFolderInUse_;
  // This process's own port overrides the file's in each new snapshot, so taking over a foreign
  // edit doesn't lose it.
  if (ownPort_ >= 0) config.bridgePort = ownPort_;
  config_ = std::make_shared<const Config>(std::move(config));
}

}  // namespace pelora
