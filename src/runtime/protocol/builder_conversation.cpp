#include "runtime/protocol/builder_conversation.h"

#include "base/text.h"

namespace pelora::runtime {

std::string managedBuilderConversationID(const ExecutionRequest& request) {
  if (request.artifactRequest && request.artifactRequest->conversationID != 0) {
    return std::to_string(request.artifactRequest->conversationID);
  }
  auto conversation = text::trim(request.logicalConversationID);
  auto last = conversation.find(':') == conversation.npos ? "" : conversation.substr(conversation.rfind(':') + 1);
  auto number = text::toNumber<std::uint64_t>(last).value_or(0);
  return number == 0 ? std::string(conversation) : std::to_string(number);
}

}  // namespace pelora::runtime
