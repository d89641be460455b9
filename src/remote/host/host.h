#pragma once

#include <optional>

#include "bridge/bridge.h"
#include "bridge/cloud.h"
#include "bridge/room.h"
#include "remote/host/identity.h"
#include "remote/host/relay_records.h"

namespace pelora::remote {

inline constexpr Duration requestTime = 30s;  // for one call to the service

// A name for something that is told to the service: 24 letters, digits, "-" and "_".
std::string newRemoteHostRelayID();

// Whether the service may take the end of a session later that it has refused so. It says "not available" of a machine
// that its user has just switched off.
bool remoteAssistantTerminalEventRetryable(const Error& failure);

// This machine as a host that the service can work on, by its signature. Any thread may call.
class Host {
 public:
  // Without an identity it can sign nothing, and so does nothing. `pause`: see pauseAfter().
  Host(Bridge& bridge, std::optional<RemoteHostIdentity> identity, Duration pause = 1s)
      : bridge_(bridge), identity_(std::move(identity)), pause_(pause) {}

  Room room();

  Bridge& bridge() const { return bridge_; }
  bool hasIdentity() const { return identity_.has_value(); }

  // Fails without an identity.
  Result<std::string> signBase64(std::string_view text) const;

  // Tells how a command was taken: "completed" or "rejected". Goes on trying until the service has answered, the
  // command expires, or the context ends.
  Result<> remoteHostAcknowledgeCommand(const Context& context, const CommandReference& command, std::string_view state,
                                        const std::optional<CapabilitySnapshot>& snapshot,
                                        const std::optional<CommandResult>& result) const;

  // Signs what has happened since and tells it, once. mayPass() tells whether it is worth another try.
  Result<> remoteHostPostCommandEvent(const Context& context, const CommandReference& command,
                                      CommandEvent event) const;

  // Signs and tells each, once and in their order. Keeps those in the list that the service may take later; one of them
  // holds back the others only while it is new.
  void tellCommandEvents(const Context& context, const CommandReference& command,
                         std::vector<CommandEvent>& events) const;

  // Before something is told again that the service hasn't taken: one second more each time, up to ten.
  Duration pauseAfter(int tries) const { return pause_ * std::min(tries, 10); }

  // The same in two steps, for an event that is kept until the service has it. The second needs no digest.
  Result<CommandEvent> signEvent(const CommandReference& command, CommandEvent event) const;
  Result<> postSignedEvent(const Context& context, const CommandReference& command, const CommandEvent& event) const;

 private:
  void handleIdentity(http::Request& request, http::ResponseWriter& reply);
  Result<> post(const Context& context, const CommandReference& command, std::string_view what,
                const std::string& body) const;

  Bridge& bridge_;
  const std::optional<RemoteHostIdentity> identity_;
  const Duration pause_;
};

}  // namespace pelora::remote
