#pragma once

#include <memory>
#include <string_view>

#include "agents/access/model_gateway.h"
#include "agents/access/model_service.h"

namespace pelora::agents {

// A model service as an agent's program sees it: behind the gateway, with a grant in the key's place. Whatever the
// program knows, the commands of its agent can print, for the model to read.
struct LentService {
  ModelService service;
  std::shared_ptr<const void> grant;  // ends with this
};

// An inactive service stays as it is. `agent` is named in lower case; one in WSL could not reach this process.
Result<LentService> lendService(Bridge& bridge, ModelGateway& gateway, std::string_view agent,
                                const ModelService& service);

}  // namespace pelora::agents
