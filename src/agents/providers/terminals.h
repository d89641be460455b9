#pragma once

#include "agents/cli/launcher.h"
#include "bridge/room.h"

namespace pelora::agents {

// The user's own shell beside a chat with an agent: in the page itself, or in a window of this system. One in a page
// ends with it, as with the window of any terminal.
class Terminals {
 public:
  explicit Terminals(Launcher& launcher) : launcher_(launcher), bridge_(launcher.bridge()) {}

  Room room();

 private:
  Result<fs::path> folderFor(const http::Request& request) const;
  void handleCodeAgentTerminal(http::Request& request, http::ResponseWriter& reply);
  void handleCodeAgentOpenTerminal(http::Request& request, http::ResponseWriter& reply);

  Launcher& launcher_;
  Bridge& bridge_;
};

}  // namespace pelora::agents
