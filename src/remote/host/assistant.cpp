#include "remote/host/assistant.h"

namespace pelora::remote {

Result<bool> Assistant::reconcileRemoteAssistantCommand(const Context&, const CommandReference&) { return false; }

Result<> Assistant::validateRemoteAssistantPayload(const Context&, const AssistantCompletePayload&) {
  return fail("not built yet");
}

Result<PreparedWork> Assistant::prepareRemoteAssistantOperation(const CommandReference&,
                                                                const AssistantCompletePayload&) {
  return fail("not built yet");
}

Result<std::string> Assistant::stopRemoteAssistantOperationWithin(const CommandReference&, Duration) {
  return fail("remote assistant cancellation could not be confirmed");
}

void Assistant::confirmTerminalDelivery(const CommandReference&, const std::string&) {}

void Assistant::tellMissingEnd(const AcceptedCommand&) {}

Result<> Assistant::postArtifact(const Context&, std::string_view, const std::string&) {
  return fail(errors::notFound, "not built yet");
}

}  // namespace pelora::remote
