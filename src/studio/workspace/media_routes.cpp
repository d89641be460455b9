#include "studio/workspace/media_routes.h"

namespace pelora::studio {

void addMediaRoutes(Room&, VideoWorkspaces&) {}  // not built yet

}  // namespace pelora::studio
