#pragma once

#include "bridge/toolbox.h"

namespace pelora::chat {

// The tools that the service has beyond those of this program, and runs itself. Their definitions come with the
// synchronisation of the wiki.
ToolSource cloudTools(Bridge& bridge);

// Tells the toolbox when the daemon, another process, has brought others. Looks again after each pause.
void watchCloudTools(Toolbox& toolbox, Bridge& bridge, const Context& context, Duration pause = 60s);

}  // namespace pelora::chat
