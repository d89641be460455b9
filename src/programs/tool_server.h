#pragma once

#include "bridge/toolbox.h"
#include "chat/builder_tools.h"
#include "chat/skills.h"
#include "studio/tools/video_tools.h"
#include "wiki/wiki.h"

namespace pelora {

// What agents and local models may call, whichever of the two processes of the bridge they ask. Edits are proposed, and
// documents made, only where somebody takes them: the daemon is asked by local chats and by the web application, an
// agent's own process may have no chat.
Result<> addTools(Toolbox& toolbox, Bridge& bridge, wiki::Wiki& wiki, chat::Skills& skills, chat::BuilderTools& builder,
                  studio::VideoTools& video, bool takesEdits = true, bool takesDocuments = true);

// The process that an agent starts for itself: it serves the tools on standard input and output until either ends.
Result<> runToolServer(Bridge& bridge);

}  // namespace pelora
