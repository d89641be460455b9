#pragma once

#include <string>

#include "models/model_catalogue.h"
#include "models/model_folders.h"

namespace pelora::models {

// `file` is "model", or "mmproj" for its projector.
using Progress = http::DownloadProgress;
using http::ReportProgress;

// Downloads a model into `folder`. A file gets its name there when it is whole and has the digest that the
// catalogue tells; until then the one that had the name stays. A download that was cut short, however it was,
// goes on where it ended. Whoever installs the same model at the same time waits for the first.
Result<> installModel(const Context& context, const fs::path& folder, const ManifestModel& model,
                      const ReportProgress& report);

// Removes what a download of the model has left when it was cut short. Fails while one goes on.
Result<> removeUnfinished(const Context& context, const fs::path& folder, const std::string& modelID);

}  // namespace pelora::models
