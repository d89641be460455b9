#pragma once

#include <string_view>
#include <vector>

#include "base/files.h"

namespace pelora {

// Keeps a damaged file under another name, "cache.db.damaged-1", so that a fresh one can take its place, and
// logs it. Where several files make one, `endings` are those of their names; they go in this order.
Result<> keepDamaged(const fs::path& file, const std::vector<std::string_view>& endings = {""});

}  // namespace pelora
