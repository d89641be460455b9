#pragma once

#include <string>
#include <string_view>

#include "agents/access/model_access.h"
#include "bridge/bridge.h"

// How the programs of claude and codex are sent to another model service than their makers'. Programs are named in
// lower case: "codex".
namespace pelora::agents {

struct ModelService {
  std::string baseURL, model, apiKey;

  bool active() const;  // has a key and an address; the model may be missing
};

// "local", "subscription", "opencode-go" or "openrouter", which any other word means.
std::string normalizeEngineProvider(std::string_view word);

// Opens a key or sign-in that was sealed for this device; the caller must wipe it. Errors call it `name`, such as "the
// selected opencode credential", and don't say why it can't be opened: that is logged behind `log`, if given.
Result<std::string> openCredential(Bridge& bridge, std::string_view sealed, std::string_view name,
                                   std::string_view log = {});

// The one that a chat asks for, with its key opened. Inactive when it asks for none.
Result<ModelService> resolveOpenRouterOverride(Bridge& bridge, const ModelAccess& access);

// The service behind an agent's program for which the request has to bring a key. Errors speak of opencode.
Result<ModelService> unsealOpenRouter(Bridge& bridge, const ModelAccess& access);

// The service's address in the form that the program takes; that of OpenRouter has two.
std::string openRouterAddress(std::string_view cli, std::string_view baseURL);

}  // namespace pelora::agents
