#pragma once

#include "bridge/toolbox.h"

namespace pelora::chat {

// The tools that the service has beyond those of this program, and runs itself. Their definitions come with the
// synchronisation of the wiki.
ToolSource cloudTools(Bridge& bridge);

// For an agent's MCP server: announces when the daemon has synchronised other definitions. Checks after each pause.
void watchCloudTools(Toolbox& toolbox, Bridge& bridge, const Context& context, Duration pause = 60s);

}  // namespace pelora::chat
