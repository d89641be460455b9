#pragma once

#include "fakes/machine.h"
#include "studio/tools/video_tools.h"

namespace pelora::studio {

// A video project's workspace, and its agent that calls tools.
struct TestSession {
  // The texts of the result, or the error's.
  std::string call(Tool (*tool)(VideoSession&), const std::string& arguments) {
    auto result = tool(session).run(machine.patience, {arguments});
    return result ? result->text : result.error().text();
  }
  // Puts a file into the workspace.
  fs::path put(const fs::path& name, std::string_view content) const {
    fakes::need(files::makeFolders((workspace / name).parent_path()));
    fakes::need(files::replace(workspace / name, content));
    return workspace / name;
  }
  std::string content(const fs::path& name) const { return files::read(workspace / name).value_or("missing"); }

  fakes::Machine machine;
  models::Models models{*machine.bridge};
  chat::Skills skills{*machine.bridge};
  VideoSession session{*machine.bridge, models, skills, VideoWorkspaces(*machine.bridge), 1};
  const fs::path workspace = fakes::need(session.workspaces.ensureVideoWorkspace(1, "a")).folder;
};

}  // namespace pelora::studio
