#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "models/model_catalogue.h"
#include "models/model_folders.h"

namespace pelora::models {

// How far an install has come.
struct Progress {
  std::string_view file;   // "model", or "mmproj" for its projector
  std::string_view phase;  // "downloading", "verifying", "done" or "error"
  std::int64_t bytes = 0;  // of the file that are here
  std::int64_t total = 0;  // -1 when the server doesn't tell
  double percent = 0;
  std::string error;

  void members(auto&& json) {
    json("file", file);
    json("phase", phase);
    json("bytes", bytes);
    json("total", total);
    json("percent", percent);
    json("error", error, json::OmitEmpty);
  }
};
using ReportProgress = std::function<void(const Progress&)>;

// Downloads a model into `folder`. A file gets its name there when it is whole and has the digest that the
// catalogue tells; until then the one that had the name stays. A download that was cut short, however it was,
// goes on where it ended. Whoever installs the same model at the same time waits for the first.
Result<> installModel(const Context& context, const fs::path& folder, const ManifestModel& model,
                      const ReportProgress& report);

// Removes what a download of the model has left when it was cut short. Fails while one goes on.
Result<> removeUnfinished(const Context& context, const fs::path& folder, const std::string& modelID);

}  // namespace pelora::models
