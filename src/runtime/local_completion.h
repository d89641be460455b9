#pragma once

#include "runtime/protocol/adapter.h"

namespace pelora::models {
class Models;
}

namespace pelora::runtime {

// The models of this machine, as the instance "local-desktop".
std::shared_ptr<Adapter> newLocalLlamaAdapter(models::Models& models, std::string runnerID);

}  // namespace pelora::runtime
