#pragma once

#include <string>
#include <vector>

#include "base/files.h"

namespace pelora {

// The folders in it, named by versions: newer ones first.
std::vector<fs::path> versionFolders(const fs::path& folder);

// Where installers put programs, as a search path. The one of this process may lack them, as what is started from a
// menu knows neither what only terminals are told nor folders that were made since the user has logged in.
std::string usualProgramFolders();

// The search path with which to start the program: those of Node.js need the one that they were installed with.
std::string searchPathFor(const fs::path& program, const std::string& path);

}  // namespace pelora
