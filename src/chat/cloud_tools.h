#pragma once

#include "bridge/toolbox.h"

namespace pelora::chat {

// The tools that the service has beyond those of this program, and runs itself. Their definitions come with the
// synchronisation of the wiki.
ToolSource cloudTools(Bridge& bridge);

}  // namespace pelora::chat
