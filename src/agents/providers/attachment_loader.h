#pragma once

#include "agents/adapters/turn_needs.h"
#include "bridge/bridge.h"

namespace pelora::agents {

// Brings the file that a turn's attachment names from the service to this machine, for agents to look at: only while
// `account` is signed in, whose attachment it is. Copies are kept in the folder "attachments" of `root`, one for each
// file and media type. Any thread may call.
Result<TurnFile> loadAttachment(const Context& context, Bridge& bridge, const fs::path& root, const Account& account,
                                const runtime::AttachmentRef& attachment);

}  // namespace pelora::agents
