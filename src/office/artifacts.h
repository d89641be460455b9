#pragma once

#include <functional>
#include <string>

#include "bridge/account.h"
#include "bridge/room.h"
#include "bridge/toolbox.h"

namespace pelora::office {

// Hands a document, as JSON, to whoever has asked this machine's assistant from elsewhere. Fails when nobody has in
// that conversation.
using RelayArtifact =
    std::function<Result<>(const Account& account, const std::string& conversationID, const std::string& artifact)>;

// In an agent's own process: has the daemon put each document into the conversation. Where nobody would see it, the
// agent is told.
Toolbox::Step surfaceArtifacts(Bridge& bridge);

// In the daemon: takes these in.
Room room(Bridge& bridge, RelayArtifact relay = {});

}  // namespace pelora::office
