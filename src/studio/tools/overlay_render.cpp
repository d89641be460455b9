#include "studio/tools/video_tools.h"

namespace pelora::studio {

Tool overlayTextTool(VideoSession&) { return {.name = "overlayText"}; }    // not built yet
Tool overlayImageTool(VideoSession&) { return {.name = "overlayImage"}; }  // not built yet

}  // namespace pelora::studio
