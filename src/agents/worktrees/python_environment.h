#pragma once

#include <filesystem>

// Virtual environments of Python contain their own path and the project's. A worktree can't just link to the user's:
// its tests would import the user's files, and installations would change the user's packages.
namespace pelora::agents {

// A project and its environment, which may lie elsewhere.
struct PythonProject {
  std::filesystem::path folder, environment;
};

// Makes the environment of a worktree. It uses the packages of the user's, and the worktree's project. New packages are
// installed into it alone.
void makePythonEnvironment(const PythonProject& users, const PythonProject& worktrees);

// That which is active in the user's shell, such as one of conda's; may be empty.
std::filesystem::path activePythonEnvironment();

}  // namespace pelora::agents
