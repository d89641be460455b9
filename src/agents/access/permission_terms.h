#pragma once

#include <map>
#include <string>

#include "base/json.h"

// What everybody needs who asks whether an agent may do something.
namespace pelora::agents {

using ToolInput = std::map<std::string, json::Raw>;  // a tool's arguments by their names
using PermissionPosture = std::string;               // "ask", "auto-accept-edits", "auto", "auto-outward"
using PermissionVerdict = std::string;               // "allow", "deny", "ask"

}  // namespace pelora::agents
