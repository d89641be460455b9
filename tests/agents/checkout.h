/*
 * Sets up a bare origin and a clone of it in the home folder of a fake machine, with one commit
 * pushed to main, and offers short ways to run git and to change files there. The paths are
 * members declared after the functions, yet they are initialised before the constructor's body
 * uses them.
 */
#pragma once

#include <gmock/gmock.h>

#include "agents/repositories/git_command.h"
#include "fakes/machine.h"

namespace pelora::agents {

// A user with a repository that has one commit, and the place that it was cloned from.
struct Checkout : fakes::Machine {
  Checkout() {
    // Commits need a name and an address, and the default branch must be set before the origin is
    // created, since the push below names main.
    git({"config", "--global", "user.name", "Ann"}, home());
    git({"config", "--global", "user.email", "ann@example.com"}, home());
    git({"config", "--global", "init.defaultBranch", "main"}, home());
    git({"init", "-q", "--bare", origin}, home());
    git({"clone", "-q", origin, repository}, home());
    write("app/.gitignore", "node_modules/\n.env\n");
    write("app/code", "first\n");
    commitAll("First");
    git({"push", "-q", "-u", "origin", "main"});
  }

  std::string git(std::vector<std::string> arguments, const fs::path& folder) const {
    return fakes::need(gitAnswer(patience, folder, std::move(arguments)));
  }
  std::string git(std::vector<std::string> arguments) const { return git(std::move(arguments), repository); }
  void commitAll(const std::string& message) const {
    git({"add", "-A"});
    git({"commit", "-q", "-m", message});
  }

  void write(const fs::path& file, std::string_view content) const {  // below the home folder, or anywhere
    fakes::need(files::makeFolders((home() / file).parent_path()));
    fakes::need(files::replace(home() / file, content, 0644));
  }
  // A file that can't be read gives "(none)", which a test can tell from an empty one.
  std::string read(const fs::path& file) const { return files::read(home() / file).value_or("(none)"); }

  const fs::path origin = home() / "origin.git", repository = home() / "app";
};

}  // namespace pelora::agents
