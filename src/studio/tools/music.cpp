#include "studio/tools/video_tools.h"

namespace pelora::studio {

Tool findMusicTool(VideoSession&) { return {.name = "findMusic"}; }  // not built yet

}  // namespace pelora::studio
