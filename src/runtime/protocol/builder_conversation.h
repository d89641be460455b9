#pragma once

#include <string>

#include "runtime/protocol/execution_request.h"

namespace pelora::runtime {

// Where the builder tools of an agent with this request tell what they have changed: the conversation of the artifact
// request, else the number at the end of the logical conversation ("site:12:34" is 34), else the whole of that.
std::string managedBuilderConversationID(const ExecutionRequest& request);

}  // namespace pelora::runtime
