#pragma once

#include "agents/worktrees/copies.h"

// Virtual environments of Python contain their own path and the project's. A worktree can't just link to the user's:
// its tests would import the user's files, and installations would change the user's packages.
namespace pelora::agents {

// Makes the environment of a worktree. It uses the packages of the user's, which may lie anywhere, and the worktree's
// project, by `places` as of placesOf(). New packages are installed into it alone.
void makePythonEnvironment(const std::vector<Copy>& places, const Copy& environment);

// Makes only the packages of a Python, as for PYTHONUSERBASE. Whether some lead to the project, such as those that
// "pip install --editable" leaves.
bool makePythonPackages(const std::vector<Copy>& places, const Copy& python);

// That which is active in the user's shell, such as one of conda's; may be empty.
fs::path activePythonEnvironment();

}  // namespace pelora::agents
