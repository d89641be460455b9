#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/json.h"

namespace pelora {

// What `config.json` holds. The desktop shell reads the same file.
struct Config {
  std::string apiBase;      // never empty
  std::string accessToken;  // empty: signed out
  std::uint64_t tenantID = 0, userID = 0;
  int bridgePort = 0;
  std::string shutdownToken;
  std::string localDataDir;
  bool writeEnabled = false, allowWebAccess = false, disableGrounding = false;
  int maxToolTurns = 0;
  std::string embeddingModel;  // empty: the first installed one; "disabled": none
  std::string localModelsDir, localModelManifestURL, localModelEngine;
  int localModelCtxSize = 0;
  std::string preferredLocalModel;
  bool localModelsDisabled = false, localLoopEnabled = false, remoteAccessEnabled = false;
  std::string localLoopAccount;  // see localLoopEnabled()
  std::uint64_t remoteLastCommandSequence = 0;
  std::map<std::string, std::uint64_t>
      remoteCommandSequences;                  // the last one of each pairing, by the service's host id
  std::vector<json::Raw> remoteLocalAdapters;  // kept as they are
  int remoteMaxConcurrentRuns = 0, remoteRunMaxMinutes = 0;
  std::string sandboxImage;
  int sandboxMaxConcurrent = 0, sandboxIdleTimeoutSecs = 0, sandboxMaxIterations = 0;
  std::string videoToolsDir, videoToolManifestURL;
  std::string dataFolderInUse;  // no setting; see Configuration::keepDataFolder()

  int maxToolTurnsOrDefault() const { return maxToolTurns < 1 ? 5 : maxToolTurns; }
  int remoteMaxConcurrentRunsOrDefault() const;
  int remoteRunMaxMinutesOrDefault() const;
  std::string cloudBase() const;  // apiBase without a trailing "/"
  fs::path dataFolder() const { return dataFolderInUse.empty() ? localDataDir : dataFolderInUse; }
  bool signedIn() const { return !accessToken.empty(); }

  void members(auto&& json);
};

// The running configuration and its file, which people, other processes and this one change. Readers
// take a snapshot that never changes. Any thread may call.
class Configuration {
 public:
  // A missing file is made with the defaults. The error for a broken one has the place, not the text there.
  static Result<std::unique_ptr<Configuration>> load(const fs::path& file);

  std::shared_ptr<const Config> snapshot() const;

  // Has all go on in the folder where this process has begun, whatever is set later: half of what belongs together
  // would be looked for elsewhere.
  void keepDataFolder(const fs::path& folder);

  // Changes the configuration as the file has it now; only what differs is written. When the file is
  // broken or can't be written, the change holds all the same until the process ends, and is saved with
  // the next one, or by refresh() once the file is mended.
  Result<> update(const std::function<void(Config&)>& change);

  // As update(), but writes into the old file when the disk or the folder takes no new one: the desktop
  // shell finds the bridge by the port that stands there. So refresh() puts it into whatever others write.
  Result<> savePort(int port);

  // Takes over what others have written into the file. One system call, and the same snapshot, when that is the same.
  // While it is missing or broken, the last good state stays in use.
  void refresh();

  // Why the file, as people have changed it, isn't in use; empty when it is.
  std::string fault() const;

  const fs::path& file() const { return file_; }

 private:
  explicit Configuration(fs::path file) : file_(std::move(file)), fileChanged_(file_) {}
  Result<Config> parse(std::string_view text) const;
  Result<std::string> readSettled() const;
  Result<> takeOver(std::string text);  // a blank one counts as the last
  bool takeOverMended();
  std::string textToSave() const;
  void publish(Config config);

  const fs::path file_;
  std::mutex updating_;  // held by update(), which may wait for the file's lock while others refresh()
  std::mutex changing_;  // held by whoever reads or writes the file
  files::ChangeCheck fileChanged_;
  std::string text_;  // of the file, when it was last taken over

  std::atomic<int> ownPort_ = -1;  // none
  mutable std::mutex mutex_;
  std::string fault_, dataFolderInUse_;
  std::shared_ptr<const Config> config_;  // what that text says, and changes that couldn't be saved
};

void Config::members(auto&& json) {
  json("api_base", apiBase);
  json("access_token", accessToken, json::OmitEmpty);
  json("tenant_id", tenantID, json::OmitEmpty);
  json("user_id", userID, json::OmitEmpty);
  json("bridge_port", bridgePort, json::OmitEmpty);
  json("shutdown_token", shutdownToken, json::OmitEmpty);
  json("local_data_dir", localDataDir, json::OmitEmpty);
  json("write_enabled", writeEnabled, json::OmitEmpty);
  json("allow_web_access", allowWebAccess, json::OmitEmpty);
  json("disable_grounding", disableGrounding, json::OmitEmpty);
  json("max_tool_turns", maxToolTurns, json::OmitEmpty);
  json("embedding_model", embeddingModel, json::OmitEmpty);
  json("local_models_dir", localModelsDir, json::OmitEmpty);
  json("local_model_manifest_url", localModelManifestURL, json::OmitEmpty);
  json("local_model_engine", localModelEngine, json::OmitEmpty);
  json("local_model_ctx_size", localModelCtxSize, json::OmitEmpty);
  json("preferred_local_model", preferredLocalModel, json::OmitEmpty);
  json("local_models_disabled", localModelsDisabled, json::OmitEmpty);
  json("local_loop_enabled", localLoopEnabled, json::OmitEmpty);
  json("local_loop_account", localLoopAccount, json::OmitEmpty);
  json("remote_access_enabled", remoteAccessEnabled, json::OmitEmpty);
  json("remote_last_command_sequence", remoteLastCommandSequence, json::OmitEmpty);
  json("remote_command_sequences", remoteCommandSequences, json::OmitEmpty);
  json("remote_local_adapters", remoteLocalAdapters, json::OmitEmpty);
  json("remote_max_concurrent_runs", remoteMaxConcurrentRuns, json::OmitEmpty);
  json("remote_run_max_minutes", remoteRunMaxMinutes, json::OmitEmpty);
  json("sandbox_image", sandboxImage, json::OmitEmpty);
  json("sandbox_max_concurrent", sandboxMaxConcurrent, json::OmitEmpty);
  json("sandbox_idle_timeout_secs", sandboxIdleTimeoutSecs, json::OmitEmpty);
  json("sandbox_max_iterations", sandboxMaxIterations, json::OmitEmpty);
  json("video_tools_dir", videoToolsDir, json::OmitEmpty);
  json("video_tool_manifest_url", videoToolManifestURL, json::OmitEmpty);
}

}  // namespace pelora
