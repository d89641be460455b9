#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "bridge/room.h"
#include "bridge/toolbox.h"

namespace pelora::office {

// Hands a document's record, as JSON, to whoever has asked this machine's assistant from elsewhere. False when nobody
// has in that conversation, or it didn't arrive.
using RelayArtifact = std::function<bool(const std::string& conversationID, const std::string& artifact)>;

// In an agent's own process: after each document the daemon puts it into the conversation.
Toolbox::Step surfaceArtifacts(Bridge& bridge);

// In the daemon: takes these in.
Room room(Bridge& bridge, RelayArtifact relay = {});

}  // namespace pelora::office
