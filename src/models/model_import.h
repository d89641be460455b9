#pragma once

#include <string>

#include "base/files.h"

namespace pelora::models {

// Copies a model file of the user's, and its projector if there is one, into `folder`, and tells the id that
// the model got: its file's name in plain letters. When another model has that already, a few digits follow,
// always the same for the same file, which so replaces its earlier copy.
Result<std::string> importModel(const Context& context, const fs::path& folder, const fs::path& model,
                                const fs::path& projector = {});

}  // namespace pelora::models
