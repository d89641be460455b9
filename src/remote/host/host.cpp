#include "remote/host/host.h"

#include "base/json_object.h"
#include "base/secrets.h"
#include "base/text.h"
#include "http/replies.h"

namespace pelora::remote {

std::string newRemoteHostRelayID() {
  auto id = toBase64(randomBytes(18));  // 18 bytes need no padding
  std::replace(id.begin(), id.end(), '+', '-');
  std::replace(id.begin(), id.end(), '/', '_');
  return id;
}

bool remoteAssistantTerminalEventRetryable(const Error& failure) {
  constexpr auto switchedOff = "http 409: this desktop is not available for remote commands";
  bool isRefused = failure.is(errors::other) || failure.is(errors::denied) || failure.is(errors::notFound);
  return !isRefused || text::lower(failure.text()).find(switchedOff) != std::string::npos;
}

Room Host::room() {
  Room room;
  room.answer("GET", "/remote-host/identity", http::with(&Host::handleIdentity, *this));
  return room;
}

void Host::handleIdentity(http::Request&, http::ResponseWriter& reply) {
  if (!identity_) return http::writeError(reply, 503, "remote desktop identity unavailable");
  http::writeJSON(
      reply, 200,
      json::object("install_id", bridge_.device().installID(), "signing_public_key", identity_->publicBase64()));
}

Result<std::string> Host::signBase64(std::string_view text) const {
  if (!identity_) return fail("remote bridge identity is unavailable");
  return identity_->signBase64(text);
}

Result<> Host::remoteHostAcknowledgeCommand(const Context& context, const CommandReference& command,
                                            std::string_view state, const std::optional<CapabilitySnapshot>& snapshot,
                                            const std::optional<CommandResult>& result) const {
  const auto id = newRemoteHostRelayID();
  const auto now = Time::now();
  const auto signature = TRY(signBase64(ackPayloadResult(command, id, state, now, snapshot, result)));
  const auto body = json::encode(json::object("CommandID", command.commandID, "EnvelopeID", command.envelopeID,
                                              "EventID", id, "State", state, "OccurredAt", now, "Snapshot", snapshot,
                                              "Result", result, "Signature", signature));
  for (int tries = 1;; ++tries) {
    auto done = post(context, command, "ack", body);
    if (done) return done;
    const auto pause = pauseAfter(tries);
    bool isOver = !mayPass(done.error()) || Time::now() + pause > command.expiresAt;
    if (isOver || !context.sleep(pause)) return fail(done.error().in("acknowledge remote command"));
  }
}

Result<> Host::remoteHostPostCommandEvent(const Context& context, const CommandReference& command,
                                          CommandEvent event) const {
  return postSignedEvent(context, command, TRY(signEvent(command, std::move(event))));
}

void Host::tellCommandEvents(const Context& context, const CommandReference& command,
                             std::vector<CommandEvent>& events) const {
  bool othersWait = false;
  std::erase_if(events, [&](const CommandEvent& event) {
    if (othersWait || context.ended()) return false;
    auto told = remoteHostPostCommandEvent(context, command, event);
    if (told || !remoteAssistantTerminalEventRetryable(told.error())) return true;
    othersWait = Time::now() - event.occurredAt < 20 * pause_;
    return false;
  });
}

Result<CommandEvent> Host::signEvent(const CommandReference& command, CommandEvent event) const {
  event.signature = TRY(signBase64(eventPayload(command, event)));
  return event;
}

Result<> Host::postSignedEvent(const Context& context, const CommandReference& command,
                               const CommandEvent& event) const {
  auto body =
      json::encode(json::object("CommandID", command.commandID, "EnvelopeID", command.envelopeID, "Event", event));
  TRY_IN("persist remote command event", post(context, command, "event", body));
  return {};
}

// Whoever is signed in then may be somebody else, or have a new token.
Result<> Host::post(const Context& context, const CommandReference& command, std::string_view what,
                    const std::string& body) const {
  auto session = TRY(signedIn(bridge_, command.account));
  auto path = fmt::format("/remote-desktop-host/{}/command/{}", command.hostID, what);
  TRY(remoteHostRequest(context.within(requestTime), session, "POST", path, body));
  return {};
}

}  // namespace pelora::remote
