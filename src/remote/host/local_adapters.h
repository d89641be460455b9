#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "bridge/configuration.h"

namespace pelora::remote {

// A model server that the user runs on this machine, with one of its models. The service learns its id, label and kind
// only.
struct RemoteLocalAdapter {
  std::string id, label;
  std::string kind;     // "ollama" or "openai-compatible"
  std::string baseURL;  // without "/v1" and a "/" at its end
  std::string model;

  void members(auto&& json) {
    json("id", id);
    json("label", label);
    json("kind", kind);
    json("base_url", baseURL);
    json("model", model);
  }
};

// As it is used. Fails for what the service can't take as a name, and for a server that isn't on this machine.
Result<RemoteLocalAdapter> normaliseRemoteLocalAdapter(RemoteLocalAdapter adapter);

// Those of `remote_local_adapters` that can be used, in their order and the first of each id.
std::vector<RemoteLocalAdapter> remoteLocalAdapters(const Config& config);

}  // namespace pelora::remote
