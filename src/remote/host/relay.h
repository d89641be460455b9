#pragma once

#include "remote/host/assistant.h"
#include "remote/host/project_runs.h"

namespace pelora::remote {

struct RelayTimes {
  Duration heartbeat = 45s, claim = 2s;
};

// The way from the service to this machine: tells the service regularly what this machine can do, and carries out what
// the user wants done here from elsewhere, each command once. The user allows it, and pairs the machine, in the desktop
// shell. Any thread may call.
class Relay {
 public:
  Relay(Host& host, agents::Launcher& launcher, agents::ModelGateway& gateway, agents::Runs& runs,
        runtime::Adapters& providers, agents::CodexModels& codexModels, models::Models& models,
        chat::BuilderTools& builder, RelayTimes times = {});

  Room room();

  // Somebody else has signed in, who has another pairing, if any. What has begun goes on for the account before.
  void accountChanged() { (void)wake_.offer({}); }

  Capabilities& capabilities() { return capabilities_; }

  // What an assistant has made, for the conversation that it works for; see Assistant.
  Result<> postArtifact(const Context& context, const Account& account, std::string_view conversationID,
                        const std::string& payload) {
    return assistant_.postArtifact(context, account, conversationID, payload);
  }

 private:
  struct Pairing {
    CloudSession session;
    std::uint64_t hostID = 0;  // the service's number for this machine
  };

  void runRemoteHostHeartbeatLoop(const Context& context);
  bool remoteHostHeartbeat(const Context& context);
  Result<std::vector<RemoteHostCloudRecord>> listRemoteHosts(const Context& context, const CloudSession& session);
  Result<> postCapabilities(const Context& context, const Pairing& pairing);
  void reportEnds(const Context& context, const Account& account);
  void checkPairing(const Context& context, const Account& account, const std::vector<std::uint64_t>& paired);

  void takeCommands(const Context& context);
  std::optional<Pairing> openPairing() const;
  Result<> remoteHostClaimCommands(const Context& context, const Pairing& pairing);
  Result<> handleRemoteHostCommand(const Pairing& pairing, std::string_view key, const CommandEnvelope& command);

  // What a command can ask for.
  struct Command {
    const CommandEnvelope& envelope;
    CommandReference reference;
  };
  struct Action;
  static const Action actions[];
  Result<> stop(const Command& command);
  Result<> discard(const Command& command);
  Result<> refreshCapabilities(const Command& command);
  Result<> continueRun(const Command& command);
  Result<> startRun(const Command& command);
  Result<> askAssistant(const Command& command);

  struct Answer {
    std::optional<CapabilitySnapshot> snapshot = {};
    std::optional<CommandResult> result = {};
  };
  Result<> answer(const Command& command, std::function<Result<Answer>(const Context& context)> make);
  Result<CommandResult> stopSession(const Context& context, const CommandReference& command,
                                    const std::string& operation, bool wasToBegin);

  void tellAccess(http::Request& request, http::ResponseWriter& reply);
  void handleRemoteHostAccess(http::Request& request, http::ResponseWriter& reply);
  void handleRemoteHostApproval(http::Request& request, http::ResponseWriter& reply);

  Host& host_;
  Bridge& bridge_;
  runtime::Adapters& providers_;
  const RelayTimes times_;

  AcceptedCommands accepted_;
  CommandStarts starts_;
  Capabilities capabilities_;
  AssistantAnswers answers_;
  Outbox outbox_;
  Assistant assistant_;
  ProjectRuns projects_;

  Queue<char> wake_{1};       // the next heartbeat, at once
  Queue<char> claimSoon_{1};  // there may be commands, or a way to them
  mutable std::mutex mutex_;
  std::optional<Pairing> pairing_;  // that was found last
  int missed_ = 0;                  // how many lists in a row were without it

  FailureLog heartbeatLog_{"remote host heartbeat"}, outboxLog_{"remote assistant terminal outbox"},
      claimLog_{"remote command claim"}, commandLog_{"remote command rejected"};
};

}  // namespace pelora::remote
