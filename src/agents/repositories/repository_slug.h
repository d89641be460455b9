#pragma once

#include <string>
#include <string_view>

#include "base/context.h"
#include "base/files.h"

// Names of remote repositories, and of the folders that hold their clones.
namespace pelora::agents {

// "host/org/my repo", whatever form the address has, to compare two of them.
std::string gitRemoteHostPath(std::string_view url);

// "repo" for "https://host/org/repo.git".
std::string repoLastSegment(std::string_view url);

// "host-org-repo" for "https://host/Org/Repo.git", without user and password.
std::string repoSlug(std::string_view url);

// The folder below `root` for the clone of a repository: `name`, or a longer name if that has the clone of another
// repository. Nobody else may clone into `name` meanwhile.
fs::path cloneFolder(const Context& context, const fs::path& root, const std::string& name, std::string_view url);

}  // namespace pelora::agents
