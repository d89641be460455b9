#pragma once

#include <filesystem>

// Python's virtual environments know their own place and that of the project, so a worktree can't just have links to
// one: its tests would import the user's files, and installations would change what the user runs.
namespace pelora::agents {

// Makes one at `folder` below `worktree`. It finds the packages of that which the checkout has there, and the project
// itself in the worktree. What is installed is its own.
void makePythonEnvironment(const std::filesystem::path& checkout, const std::filesystem::path& worktree,
                           const std::filesystem::path& folder);

}  // namespace pelora::agents
