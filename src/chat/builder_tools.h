#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/kept_answer.h"
#include "base/queue.h"
#include "bridge/room.h"
#include "bridge/toolbox.h"
#include "chat/builder_event.h"

namespace pelora::chat {

// The tools with which agents build sites and design systems. The service has them; an agent's MCP server passes
// the calls on and tells the daemon what they have changed, so that those who watch the conversation see it at
// once. Any thread may call.
class BuilderTools {
 public:
  // A list of tools waits no longer than `patience` for the service: agents give up a server that is slow to tell.
  explicit BuilderTools(Bridge& bridge, Duration patience = 10s);

  Room room();  // takes what MCP servers tell

  // Puts in those of the service, in the MCP server of an agent that builds. After all others: a name that nobody else
  // has may be one that the service hasn't told yet.
  void addTo(Toolbox& toolbox);

  // An MCP server needs a nonce of the conversation. This one is for an agent that starts now; it holds until it is
  // released or the next agent starts there.
  std::string newLocalToolNonce(std::string_view conversationID);
  void releaseLocalToolNonce(std::string_view conversationID, std::string_view nonce);

  // This one is for all that managed providers start for the conversation, as long as this process lives.
  std::string managedBuilderToolNonce(std::string_view conversationID);

  // What happens in a conversation, for as long as the caller keeps the queue. Only the latest listener gets it, and
  // misses some when it falls 16 behind.
  using Listener = std::shared_ptr<Queue<BuilderEvent>>;
  Listener listen(std::string_view conversationID);

 private:
  struct Conversation {
    std::string localNonce, managedNonce;
    std::weak_ptr<Queue<BuilderEvent>> listener;

    bool knows(std::string_view nonce) const;
  };

  void handleInternalBuilderEvent(http::Request& request, http::ResponseWriter& reply);

  std::vector<json::Raw> listTools(const Context& context, Toolbox& toolbox);

  Bridge& bridge_;
  const Duration patience_;
  std::mutex mutex_;
  std::map<std::string, Conversation> conversations_;  // by their ids
  KeptAnswer<std::string> catalogue_;                  // JSON: the definitions of the service's tools
};

}  // namespace pelora::chat
