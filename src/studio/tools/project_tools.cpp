#include "studio/tools/video_tools.h"

namespace pelora::studio {

Tool searchDocumentsTool(VideoSession&) { return {.name = "searchDocuments"}; }  // not built yet
Tool linkScriptTool(VideoSession&) { return {.name = "linkScript"}; }            // not built yet
Tool draftScriptTool(VideoSession&) { return {.name = "draftScript"}; }          // not built yet
Tool savePreferenceTool(VideoSession&) { return {.name = "savePreference"}; }    // not built yet
Tool updateSkillTool(VideoSession&) { return {.name = "updateSkill"}; }          // not built yet
Tool saveBrandTool(VideoSession&) { return {.name = "saveBrand"}; }              // not built yet
Tool saveStyleTool(VideoSession&) { return {.name = "saveStyle"}; }              // not built yet
Tool importFilesTool(VideoSession&) { return {.name = "importFiles"}; }          // not built yet

}  // namespace pelora::studio
