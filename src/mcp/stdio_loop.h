#pragma once

#include "base/files.h"
#include "bridge/toolbox.h"

namespace pelora::mcp {

// Serves MCP over a pair of descriptors, one JSON-RPC message a line, until the input ends or the bridge's
// context does. Calls run beside each other, so that a ping isn't stuck behind a question to the user. At the
// end of the input those that run are still answered; when nobody reads the output any more they end.
// Afterwards the bridge's tasks have ended.
void serveLines(Bridge& bridge, const Toolbox& toolbox, int input, Descriptor output);

// Takes standard output for the messages alone: whatever else this process or its children print
// goes to standard error from here on.
Descriptor claimStandardOutput();

}  // namespace pelora::mcp
