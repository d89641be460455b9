#pragma once

#include "base/files.h"

namespace pelora::platform::posix {

// Unpacks a tar.gz of one folder beside `installation` and puts it in its place. When anything goes
// wrong the installation stays as it was. `program` is the name of the file that must be in both; the new one has to
// run here and to say that it is of this version. `makeWay` is called when only names are left to change, and may
// refuse that.
Result<> installUpdate(const fs::path& packageFile, const std::string& version, const fs::path& installation,
                       const std::string& program, const std::function<Result<>()>& makeWay);

}  // namespace pelora::platform::posix
