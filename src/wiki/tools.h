#pragma once

#include "bridge/toolbox.h"
#include "wiki/wiki.h"

namespace pelora::wiki {

// What agents and local models can do with the wiki: search and read it, propose edits, write where
// that is switched on, and look at the web. Edits are proposed only in a chat, which shows them.
std::vector<Tool> tools(Wiki& wiki, bool inChat = true);

}  // namespace pelora::wiki
