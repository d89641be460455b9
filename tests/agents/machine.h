#pragma once

#include "agents/cli/launcher.h"
#include "fakes/bridge.h"
#include "fakes/variable.h"

namespace pelora::agents {

// A user's machine with a home and programs of its own.
struct Machine {
  explicit Machine(const std::vector<Database::Schema>& schemas = {}, const std::function<void(Config&)>& change = {})
      : bridge(schemas, change) {}
  ~Machine() { bridge->tasks().stop(); }

  // A program in the home folder, given as a shell script.
  fs::path program(const fs::path& name, const std::string& script) const {
    auto file = home() / name;
    EXPECT_TRUE(files::makeFolders(file.parent_path()));
    EXPECT_TRUE(files::replace(file, "#!/bin/sh\n" + script + "\n", 0755));
    return file;
  }
  const fs::path& home() const { return folder.path(); }

  fakes::Folder folder;
  fakes::Variable homeVariable{"HOME", folder.path()};
  fakes::Variable path{"PATH", (folder.path() / "path").string() + ":/usr/bin:/bin"};
  fakes::Variable shell{"SHELL", "/bin/bash"};
  fakes::TestBridge bridge;
  Launcher launcher{*bridge, {.patience = 30s}};
  const Context patience = Context().within(60s);
};

}  // namespace pelora::agents
