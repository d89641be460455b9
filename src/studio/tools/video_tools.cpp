#include "studio/tools/video_tools.h"

#include <algorithm>

#include "bridge/process_context.h"

namespace pelora::studio {

namespace {

// In the order in which agents see them.
std::vector<Tool> allTools(VideoSession& session) {
  std::vector<Tool> tools;
  for (auto make :
       {searchDocumentsTool, findMusicTool, linkScriptTool, draftScriptTool, savePreferenceTool, updateSkillTool,
        saveBrandTool, saveStyleTool, transcribeTool, overlayTextTool, overlayImageTool, importFilesTool}) {
    tools.push_back(make(session));
  }
  return tools;
}

std::uint64_t projectOfThisProcess() {
  auto scope = toolContextFromEnv().scope;
  return scope.feature == "video-project" ? scope.videoProjectID : 0;
}

}  // namespace

VideoTools::VideoTools(Bridge& bridge, models::Models& models, chat::Skills& skills, wiki::Wiki& wiki)
    : session_{bridge, models, skills, wiki, projectOfThisProcess()}, tools_(allTools(session_)) {}

ToolSource VideoTools::tools() {
  ToolSource source{.group = ToolGroup::video};
  source.list = [this](const Context&) {
    std::vector<json::Raw> definitions;
    if (session_.projectID != 0) {
      for (const auto& tool : tools_) definitions.push_back({json::encode(tool)});
    }
    return definitions;
  };
  source.run = [this](const Context& context, std::string_view name,
                      const json::Raw& arguments) -> std::optional<Result<json::Raw>> {
    auto tool = std::find_if(tools_.begin(), tools_.end(), [&](auto& each) { return each.name == name; });
    if (tool == tools_.end()) return {};
    return invokeVideoTool(*tool, context, arguments);
  };
  return source;
}

Result<json::Raw> VideoTools::invokeVideoTool(const Tool& tool, const Context& context, const json::Raw& arguments) {
  const auto& [bridge, project] = std::tie(session_.bridge, session_.projectID);
  if (project == 0) return fail("video tools are only available inside a Video Studio session");
  auto start = Clock::now();
  bridge.diagf("video_tool_start project={} tool={}", project, text::quote(tool.name));
  auto result = tool.run(context, arguments);
  auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
  bridge.diagf("video_tool_finish project={} tool={} result={} elapsed_ms={}", project, text::quote(tool.name),
               result ? "\"success\"" : "\"error\"", elapsed);
  return result;
}

}  // namespace pelora::studio
