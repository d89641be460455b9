#pragma once

#include "remote/host/assistant_answers.h"
#include "remote/host/command_starts.h"
#include "remote/host/outbox.h"

namespace pelora::remote {

// Requests to the assistants of this machine from elsewhere: one at a time in each session, for ten minutes at most,
// and each ends with one answer or failure that reaches the service. Any thread may call.
class Assistant {
 public:
  static constexpr std::size_t mostAtOnce = 3;  // an agent takes up to 950 MB

  Assistant(Host& host, agents::Launcher& launcher, Capabilities& capabilities, Outbox& outbox,
            AcceptedCommands& accepted, AssistantAnswers& answers);
  ~Assistant();

  // Whether the session has had its end already. If the service hasn't got that, it does now, within 5 s.
  Result<bool> reconcileRemoteAssistantCommand(const Context& context, const CommandReference& command);

  // Whether this machine can do as it is asked. The errors are for logs.
  Result<> validateRemoteAssistantPayload(const Context& context, const AssistantCompletePayload& payload);

  // Takes the session. Fails with retryLater when that is taken, also by one whose end the service may not know yet.
  // Once begun, it waits until fewer than `mostAtOnce` others are being answered. Nobody is asked once `start` has
  // ended before that.
  Result<PreparedWork> prepareRemoteAssistantOperation(const Context& start, const CommandReference& command,
                                                       const AssistantCompletePayload& payload);

  // How the session has ended: "completed", "failed" or "cancelled". Fails when that isn't known within `limit`.
  Result<std::string> stopRemoteAssistantOperationWithin(const CommandReference& stop, Duration limit);

  // Ends all that this account's service has asked for.
  void cancelAll(const Account& account);

  // Tells "failed" for a request that an earlier process hasn't finished. Nothing for one that runs.
  void reportMissingEnd(const AcceptedCommand& accepted);

  // For what an assistant makes on the way: JSON of 16,000 bytes at most. Fails with errors::notFound when no request
  // runs under this conversation, which has the name that remoteConversation() gives.
  Result<> postArtifact(const Context& context, const Account& account, std::string_view conversationID,
                        const std::string& payload);

 private:
  class RemoteAssistantOperation;
  using OperationPointer = std::shared_ptr<RemoteAssistantOperation>;
  using Session = std::pair<Account, std::uint64_t>;

  void begin(const Context& start, const OperationPointer& operation, const AssistantCompletePayload& payload);
  void runRemoteAssistantCompletionOperation(RemoteAssistantOperation& operation,
                                             const AssistantCompletePayload& payload);
  Result<std::string> ask(const Context& context, const CommandReference& command,
                          const AssistantCompletePayload& payload);
  void finishRemoteAssistantOperation(RemoteAssistantOperation& operation, const Result<std::string>& answer);
  Result<std::string> finishRemoteAssistant(RemoteAssistantOperation& operation, const Result<std::string>& answer);
  void postRemoteAssistantEvent(const Context& context, const CommandReference& command, std::string status);

  OperationPointer operationOf(const CommandReference& command);
  void remove(const OperationPointer& operation);
  void removeOld(const std::lock_guard<std::mutex>& lock);

  Host& host_;
  agents::Launcher& launcher_;
  Capabilities& capabilities_;
  Outbox& outbox_;
  AcceptedCommands& accepted_;
  AssistantAnswers& answers_;
  FailureLog missingEndLog_{"remote assistant terminal event"};
  Queue<char> answered_{mostAtOnce};  // one for each request that has its turn
  std::mutex mutex_;
  std::map<Session, OperationPointer> operations_;
};

}  // namespace pelora::remote
