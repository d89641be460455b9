#include "chat/chat_streams.h"

#include "base/json_object.h"
#include "base/text.h"
#include "http/replies.h"

namespace pelora::chat {

namespace {

constexpr std::string_view endData = "[DONE]";

struct StopRequest {
  std::string conversationID;
  void members(auto&& json) { json("conversationId", conversationID); }
};

std::shared_ptr<Generation> generationFor(const http::Request& request, Bridge& bridge) {
  return bridge.generations().get(accountOf(*bridge.config()), text::trimmed(request.parameter("conversationId")));
}

}  // namespace

void relay(const Context& client, const Generation& generation, const Generation::Subscriber& frames,
           http::ResponseWriter& reply) {
  const auto endFrame = http::eventFrame({}, endData);
  bool ended = false;
  while (auto frame = frames->pop(client)) {
    // What has come meanwhile goes out with it.
    for (; frame; frame = frames->poll()) {
      if (!reply.write(**frame)) return;
      ended = **frame == endFrame;
    }
    if (!reply.flush()) return;
  }
  // A client that joins while the answer is being stored comes too late for the job's own end frame.
  if (!ended && generation.isDone()) (void)http::writeSSE(reply, {}, endData);
}

void runAndRelay(Bridge& bridge, const Context& client, Generation& generation, std::function<void()> work,
                 http::ResponseWriter& reply) {
  auto frames = generation.subscribe().frames;  // before it can have failed
  auto started = bridge.tasks().start("chat", [work = std::move(work)](const Context&) { work(); });
  if (!started) {
    generation.finish(started.error());
    return http::writeError(reply, 503, started.error().text());
  }
  http::startEventStream(reply);
  relay(client, generation, frames, reply);
  generation.unsubscribe(frames);
}

void attach(const Context& client, const std::shared_ptr<Generation>& generation, http::ResponseWriter& reply,
            const std::function<std::vector<std::string>()>& more) {
  http::startEventStream(reply);
  auto joined = generation ? generation->subscribe() : Generation::Joined{.done = true};
  if (!joined.grounding.empty()) (void)http::writeSSE(reply, "grounding_sources", joined.grounding);
  if (!joined.text.empty()) (void)http::forwardContentChunk(reply, joined.text);
  if (joined.done) return (void)http::writeSSE(reply, {}, endData);
  if (more) {
    for (const auto& event : more()) (void)reply.write(event);
    (void)reply.flush();
  }
  relay(client, *generation, joined.frames, reply);
  generation->unsubscribe(joined.frames);
}

void handleChatActive(http::Request& request, http::ResponseWriter& reply, Bridge& bridge) {
  auto generation = generationFor(request, bridge);
  auto now = generation ? generation->snapshot() : Generation::Snapshot();
  http::writeJSON(
      reply, 200,
      json::object("active", now.running, "state", now.state, "contentSoFar", now.text, "model", now.model));
}

void handleChatAttach(http::Request& request, http::ResponseWriter& reply, Bridge& bridge) {
  attach(request.context, generationFor(request, bridge), reply);
}

void handleChatStop(http::Request& request, http::ResponseWriter& reply, Bridge& bridge) {
  auto stop = http::readJSON<StopRequest>(request);
  if (!stop) return http::writeError(reply, 400, "bad JSON: " + stop.error().text());
  auto id = text::trimmed(stop->conversationID);
  http::writeJSON(reply, 200, json::object("stopped", bridge.generations().cancel(accountOf(*bridge.config()), id)));
}

}  // namespace pelora::chat
