#pragma once

#include "base/process.h"
#include "fakes/bridge.h"
#include "fakes/patience.h"
#include "fakes/variable.h"

namespace pelora::fakes {

// A user's machine with a home and programs of its own.
struct Machine {
  explicit Machine(const std::vector<Database::Schema>& schemas = {}, const std::function<void(Config&)>& change = {})
      : bridge(schemas, change) {
    need(files::replace(home() / ".bash_profile", "PATH=\"$HOME/path:$PATH\"\n"));
  }
  ~Machine() {
    bridge->tasks().stop();
    Environment::complete({});  // the next one's user has another shell
  }

  // A program in the home folder, given as a shell script.
  fs::path program(const fs::path& name, const std::string& script) const {
    auto file = home() / name;
    need(files::makeFolders(file.parent_path()));
    need(files::replace(file, "#!/bin/sh\n" + script + "\n", 0755));
    return file;
  }
  const fs::path& home() const { return folder.path(); }

  Folder folder;
  Variable homeVariable{"HOME", folder.path()};
  Variable path{"PATH", (folder.path() / "path").string() + ":/usr/bin:/bin"};
  Variable shell{"SHELL", "/bin/bash"};
  TestBridge bridge;
  const Context patience = fakes::patience();
};

}  // namespace pelora::fakes
