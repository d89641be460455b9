#pragma once

#include <filesystem>

// Virtual environments of Python contain their own path and the project's. A worktree can't just link to the user's:
// its tests would import the user's files, and installations would change the user's packages.
namespace pelora::agents {

// Makes an environment at `folder` below `worktree`. It uses the packages of the one in the checkout, and the
// worktree's project. New packages are installed into it alone.
void makePythonEnvironment(const std::filesystem::path& checkout, const std::filesystem::path& worktree,
                           const std::filesystem::path& folder);

}  // namespace pelora::agents
