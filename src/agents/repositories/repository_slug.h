#pragma once

#include <string>
#include <string_view>

#include "base/context.h"
#include "base/files.h"

// Names of remote repositories, and of the folders that hold their clones.
namespace pelora::agents {

// "host/org/repo" for each way to write its address, by which two of them are compared.
std::string gitRemoteHostPath(std::string_view url);

// "repo" for "https://host/org/repo.git".
std::string repoLastSegment(std::string_view url);

// "host-org-repo" for "https://host/Org/Repo.git". No sign-in that the address may hold is in it.
std::string repoSlug(std::string_view url);

// Where below `root` the clone of a repository is or belongs: in the folder `name`, unless that has the clone of
// another one whose address gives the same name. Asked while nobody else clones into a folder of that name.
fs::path cloneFolder(const Context& context, const fs::path& root, const std::string& name, std::string_view url);

}  // namespace pelora::agents
