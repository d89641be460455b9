#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace pelora::agents {

// "add-the-login-form" for "Add: the LOGIN form!!"; `otherwise` where nothing is left.
std::string slugOf(std::string_view name, std::size_t longest, std::string_view otherwise);

// "pelora-agent/add-the-login-form-7-…", with a new UUID.
std::string deriveBranchName(std::string_view task, std::uint64_t runNumber);

// Whether it is a main or release branch, on which no agent may work: "main", "production".
bool isProtectedBranch(std::string_view branch);

// Whether it can be the name of a branch or commit. Git would take some names in requests for options.
bool isRevisionName(std::string_view name);

}  // namespace pelora::agents
