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

// The service's tools for sites and design systems. An agent's MCP server forwards the calls to the service and reports
// changes to the daemon, which hands them to clients of the conversation. Any thread may call.
class BuilderTools {
 public:
  // A list of tools waits no longer than `patience` for the service: agents give up on slow servers.
  explicit BuilderTools(Bridge& bridge, Duration patience = 10s);

  Room room();  // receives the reports of MCP servers

  // For an agent's MCP server: adds the service's tools. Call it after the other rooms have added theirs: a name that
  // nobody has may be one that the service has added since its last list.
  void addTo(Toolbox& toolbox);

  // The nonce with which the MCP server of the agent that starts next may report changes. Valid until it is released,
  // or another agent starts in the conversation.
  std::string newLocalToolNonce(std::string_view conversationID);
  void releaseLocalToolNonce(std::string_view conversationID, std::string_view nonce);

  // The same for all agents that managed providers start in the conversation, valid as long as this process lives.
  std::string managedBuilderToolNonce(std::string_view conversationID);

  // The changes in a conversation, as long as the caller keeps the queue. Only the latest listener gets them, and loses
  // some when 16 wait.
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
