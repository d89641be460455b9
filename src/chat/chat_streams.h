#pragma once

#include <functional>

#include "bridge/bridge.h"
#include "bridge/generations.h"
#include "http/message.h"

// How clients watch and stop the jobs of the generation registry, by the id of their conversation.
namespace pelora::chat {

// Sends the frames to the client until the job is done or the client has gone. The stream ends with "[DONE]".
void relay(const Context& client, const Generation& generation, const Generation::Subscriber& frames,
           http::ResponseWriter& reply);

// Runs `work` in the background and sends the client what it records in `generation`, from the first frame on. The
// client may leave before it's done. Answers with 503 when the bridge is ending.
void runAndRelay(Bridge& bridge, const Context& client, Generation& generation, std::function<void()> work,
                 http::ResponseWriter& reply);

// For a client that joins: the text so far, then all that follows. `generation` may be null. `more` gives further
// events that the client needs; it is called when no later one can be missed.
void attach(const Context& client, const std::shared_ptr<Generation>& generation, http::ResponseWriter& reply,
            const std::function<std::vector<std::string>()>& more = {});

void handleChatActive(http::Request& request, http::ResponseWriter& reply, Bridge& bridge);  // GET ?conversationId=
void handleChatAttach(http::Request& request, http::ResponseWriter& reply, Bridge& bridge);  // GET ?conversationId=
void handleChatStop(http::Request& request, http::ResponseWriter& reply, Bridge& bridge);    // POST

}  // namespace pelora::chat
