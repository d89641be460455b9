#include "office/artifacts.h"

namespace pelora::office {

// Not built yet.
Toolbox::Step surfaceArtifacts(Bridge&) {
  return [](const Context&, std::string_view, const json::Raw&) {};
}
Room room(Bridge&, RelayArtifact) { return {}; }

}  // namespace pelora::office
