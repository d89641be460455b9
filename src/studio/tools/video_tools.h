#pragma once

#include "bridge/toolbox.h"
#include "chat/skills.h"
#include "studio/workspace/workspaces.h"
#include "wiki/wiki.h"

namespace pelora::models {
class Models;
}

namespace pelora::studio {

// What the tools stand on. They run in the process that the project's agent has started for them.
struct VideoSession {
  Bridge& bridge;
  models::Models& models;
  chat::Skills& skills;
  wiki::Wiki& wiki;
  const std::uint64_t projectID;  // 0: the process works for no video project
  const bool publicOnly = true;   // fetches nothing from this machine and its network, whatever a search has found

  // Fails when the project has none.
  Result<fs::path> workspace() { return requireVideoWorkspace(bridge, projectID); }
};

// The tools of an agent that edits a video. Any thread may call.
class VideoTools {
 public:
  VideoTools(Bridge& bridge, models::Models& models, chat::Skills& skills, wiki::Wiki& wiki);

  // Lists none in a process that works for no video project.
  ToolSource tools();

 private:
  Result<json::Raw> invokeVideoTool(const Tool& tool, const Context& context, const json::Raw& arguments);

  VideoSession session_;
  const std::vector<Tool> tools_;
};

// A tool's result: what `result` holds, as text that a model reads well.
template <class T>
json::Raw videoToolResult(const T& result) {
  return textResult(json::show(result));
}

// The single tools, in files of their own.
Tool searchDocumentsTool(VideoSession& session);
Tool linkScriptTool(VideoSession& session);
Tool draftScriptTool(VideoSession& session);
Tool savePreferenceTool(VideoSession& session);
Tool updateSkillTool(VideoSession& session);
Tool saveBrandTool(VideoSession& session);
Tool saveStyleTool(VideoSession& session);
Tool importFilesTool(VideoSession& session);
Tool findMusicTool(VideoSession& session);
Tool transcribeTool(VideoSession& session);
Tool overlayTextTool(VideoSession& session);
Tool overlayImageTool(VideoSession& session);

}  // namespace pelora::studio
