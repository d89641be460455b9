#pragma once

#include "bridge/toolbox.h"
#include "wiki/wiki.h"

namespace pelora::wiki {

// What agents and local models can do with the wiki: search and read it, propose edits, write where
// that is switched on, and look at the web.
std::vector<Tool> tools(Wiki& wiki);

}  // namespace pelora::wiki
