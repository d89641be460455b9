#pragma once

#include <string_view>
#include <vector>

#include "agents/adapters/opencode/opencode_client.h"
#include "runtime/protocol/provider_instance.h"

namespace pelora::agents {

// What OpenCode's server can work with, sorted by id: "<provider>/<model>". Fails when there is nothing.
Result<std::vector<runtime::ModelDescriptor>> discoverModels(const Context& context, const OpencodeClient& client);

// The models of a page that lists providers. Where the page tells which of them are connected, only those count.
std::vector<runtime::ModelDescriptor> parseModels(std::string_view page);

}  // namespace pelora::agents
