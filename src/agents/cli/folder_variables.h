#pragma once

#include "base/process.h"

namespace pelora::agents {

// What the user's shell has in a folder and elsewhere: direnv, mise and others set variables by folder, before each
// prompt.
struct FolderVariables {
  static constexpr auto python = "VIRTUAL_ENV";

  Variables elsewhere, here;

  // Lines by which /bin/sh gets the difference, none without one. What the worktree has, too, is meant there.
  std::string script(const fs::path& checkout, const fs::path& worktree) const;
};
Result<FolderVariables> variablesOfShellIn(const Context& context, const fs::path& folder);

}  // namespace pelora::agents
