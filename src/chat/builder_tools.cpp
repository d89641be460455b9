#include "chat/builder_tools.h"

#include "base/secrets.h"
#include "bridge/daemon_calls.h"
#include "bridge/generations.h"
#include "http/replies.h"

namespace pelora::chat {

namespace {

constexpr std::size_t nonceBytes = 24;

std::string idOf(std::string_view conversation) { return text::trimmed(conversation); }

}  // namespace

Room BuilderTools::room() {
  Room room;
  room.answer(http::anyMethod, "/internal/builder-event", http::with(&BuilderTools::handleInternalBuilderEvent, *this));
  return room;
}

std::string BuilderTools::newLocalToolNonce(std::string_view conversationID) {
  std::lock_guard lock(mutex_);
  return conversations_[idOf(conversationID)].localNonce = randomHex(nonceBytes);
}

void BuilderTools::releaseLocalToolNonce(std::string_view conversationID, std::string_view nonce) {
  std::lock_guard lock(mutex_);
  auto& current = conversations_[idOf(conversationID)].localNonce;
  if (current == nonce) current.clear();
}

std::string BuilderTools::managedBuilderToolNonce(std::string_view conversationID) {
  std::lock_guard lock(mutex_);
  auto& nonce = conversations_[idOf(conversationID)].managedNonce;
  if (nonce.empty()) nonce = randomHex(nonceBytes);
  return nonce;
}

BuilderTools::Listener BuilderTools::listen(std::string_view conversationID) {
  auto listener = std::make_shared<Queue<BuilderEvent>>(16);
  std::lock_guard lock(mutex_);
  conversations_[idOf(conversationID)].listener = listener;
  return listener;
}

void BuilderTools::handleInternalBuilderEvent(http::Request& request, http::ResponseWriter& reply) {
  if (request.method != "POST") return http::writeText(reply, 405, "method not allowed");
  auto message = http::readJSON<BuilderMessage>(request);
  if (!message) return http::writeError(reply, 400, "bad JSON");
  auto id = idOf(message->conversationID);
  Conversation conversation;
  {
    std::lock_guard lock(mutex_);
    if (auto found = conversations_.find(id); found != conversations_.end()) conversation = found->second;
  }
  if (!conversation.knows(message->nonce)) return http::writeError(reply, 403, "invalid tool event nonce");
  auto& event = message->event;
  if (!isBuilderEvent(event.name)) return http::writeError(reply, 400, "unsupported event");

  event.data.text = json::encode(event.data);  // on one line
  auto generation = bridge_.generations().get(accountOfCaller(request, bridge_), id);
  if (generation) generation->record(event.name, event.data.text);
  auto listener = conversation.listener.lock();
  bool heard = listener && listener->offer(event);
  bridge_.diagf("builder_event_receive event={} conversation={} legacy_delivered={} runtime_delivered={}",
                text::quote(event.name), text::quote(id), bool(generation), heard);
  if (!generation && !heard) return reply.start(204);
  http::writeOK(reply);
}

bool BuilderTools::Conversation::knows(std::string_view nonce) const {
  return !nonce.empty() && (sameSecret(nonce, localNonce) || sameSecret(nonce, managedNonce));
}

}  // namespace pelora::chat
