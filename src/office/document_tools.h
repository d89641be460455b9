#pragma once

#include "bridge/toolbox.h"

namespace pelora::office {

// With which any agent describes a document for its user. The page that shows the conversation makes the file.
std::vector<Tool> tools();

}  // namespace pelora::office
