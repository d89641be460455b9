#pragma once

#include "bridge/toolbox.h"
#include "chat/builder_tools.h"
#include "chat/skills.h"
#include "studio/tools/video_tools.h"
#include "wiki/wiki.h"

namespace pelora {

// Adds the tools of agents and local models, in the daemon or in an agent's own process. Those that propose edits or
// make documents only where a chat can show these: the daemon's callers always have one, an agent's own process may
// have none.
Result<> addTools(Toolbox& toolbox, Bridge& bridge, wiki::Wiki& wiki, chat::Skills& skills, chat::BuilderTools& builder,
                  studio::VideoTools& video, bool takesEdits = true, bool takesDocuments = true);

// The process that an agent starts for itself: it serves the tools on standard input and output until either ends.
Result<> runToolServer(Bridge& bridge);

}  // namespace pelora
