#include "agents/adapters/codex/codex_call.h"

namespace pelora::agents {

void deleteCodexThread(JSONRPCProcess& codex, const Context& context, const std::string& threadID) {
  // Versions that can't do that keep it as any other.
  if (!codex.call(context, "thread/delete", CodexTurnID{threadID, {}})) unloadCodexThread(codex, context, threadID);
}

void unloadCodexThread(JSONRPCProcess& codex, const Context& context, const std::string& threadID) {
  // The only way that codex has. Should it end in between, the thread is taken back from the archive when it goes on.
  for (auto* method : {"thread/archive", "thread/unarchive"}) {
    if (!codex.call(context, method, CodexTurnID{threadID, {}})) return;
  }
}

}  // namespace pelora::agents
