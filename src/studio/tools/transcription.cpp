#include "studio/tools/video_tools.h"

namespace pelora::studio {

Tool transcribeTool(VideoSession&) { return {.name = "transcribe"}; }  // not built yet

}  // namespace pelora::studio
