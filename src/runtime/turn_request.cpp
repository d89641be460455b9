#include "runtime/turn_request.h"

#include "base/text.h"
#include "chat/agent_instructions.h"
#include "chat/system_prompt.h"
#include "models/inference_engine.h"
#include "wiki/wiki.h"

namespace pelora::runtime {

namespace {

constexpr std::size_t mostEarlierBytes = 24'000;
constexpr std::string_view earlierHeading = "Conversation so far:\n\n";

std::string profileOf(std::string_view feature) {
  constexpr std::string_view same[] = {"site", "design", "document"};
  if (text::isOneOf(feature, same)) return std::string(feature);
  if (feature == "code") return "coding";
  return feature == "workflow" ? "automation" : "chat";
}

// For a model without tools, which can't look anything up.
std::string wikiContext(const Context& context, wiki::Wiki& wiki, std::string_view question, bool isLocal) {
  auto& bridge = wiki.bridge();
  auto contextSize = isLocal ? models::chooseContextSize(0, bridge.config()->localModelCtxSize) : 0;
  auto text = chat::resolveLocalChatBase(bridge, context);
  auto grounding = chat::buildGroundingFloor(wiki, context, question, false, contextSize);
  return grounding.text.empty() ? text : text + "\n\n" + grounding.text;
}

std::string instructionsFor(const Context& context, wiki::Wiki& wiki, const Session& session,
                            const ProviderInstance& instance, const TurnBody& body) {
  std::string instructions(chat::localRuntimeToolInstruction(session.active().toolProfile));
  if (!instance.capabilities.tools) {
    if (!instructions.empty()) instructions = wikiContext(context, wiki, body.input, instance.provider == "local");
  } else if (session.resourceType == "site") {
    instructions = chat::siteInstruction;
  } else if (session.resourceType == "design-system") {
    instructions = chat::designInstruction;
  }
  if (text::isBlank(body.instructions)) return instructions;
  return instructions.empty() ? body.instructions : instructions + "\n\n" + body.instructions;
}

std::string either(const std::string& first, const std::string& second) {
  return text::isBlank(first) ? second : first;
}

}  // namespace

Result<ExecutionRequest> executionRequest(const Context& context, wiki::Wiki& wiki, Store& store, const Admission& at,
                                          const Session& session, const ProviderInstance& instance, TurnBody body) {
  const auto& segment = session.active();
  ExecutionRequest request{
      .requestID = body.requestID,
      .tenantID = at.account.tenantID,
      .userID = at.account.userID,
      .logicalConversationID = at.logicalConversationID,
      .segmentID = at.segmentID,
      .providerInstanceID = instance.id,
      .runnerID = instance.runnerID,
      .profile = profileOf(session.feature),
      .modelID = either(body.modelID, segment.model),
      .reasoningEffort = std::move(body.reasoningEffort),
      .serviceTier = std::move(body.serviceTier),
      .controls = std::move(body.controls),
      .permissionPosture = either(body.permissionPosture, either(segment.permissionPosture, "auto")),
      .resourceType = session.resourceType,
      .resourceRef = session.resourceRef,
      .instructions = instructionsFor(context, wiki, session, instance, body),
      .input = std::move(body.input),
      .attachments = std::move(body.attachments),
      .artifactRequest = body.artifactRequest,
      .toolProfileID = instance.capabilities.tools ? segment.toolProfile : "",
      .response = std::move(body.response),
      .service = at.account.service};
  if (instance.capabilities.resume) request.resumeCursor = TRY(store.nativeSessionRef(context, at));
  return request;
}

Result<ExecutionRequest> withEarlierConversation(const Context& context, Store& store, const Admission& at,
                                                 ExecutionRequest request) {
  auto turn = TRY(store.findTurn(context, at.account, at.sessionID, request.requestID));
  if (!turn) return resourceNotFound();
  auto now = turn->firstSequence - 1;  // what the user says in this turn
  auto messages = TRY(store.lastMessages(context, at.account, at.sessionID, now, mostEarlierBytes));
  if (!request.resumeCursor.empty()) {
    auto last = TRY(store.lastTurn(context, at.account, at.sessionID, now));
    bool isKnown = !last || last->status == "completed" || messages.empty() || messages.back().data.role == "user";
    if (isKnown) return request;
    std::erase_if(messages, [&](const auto& message) { return message.sequence + 1 < last->firstSequence; });
  }
  if (messages.empty()) return request;
  std::string conversation(earlierHeading);
  for (const auto& message : messages) {
    auto speaker = message.data.role == "user" ? "User" : "Assistant";
    conversation += fmt::format("{}: {}\n\n", speaker, text::trim(message.data.text));
  }
  request.earlierConversation = conversation.size();
  request.input =
      fmt::format("{}User: {}\n\nRespond to the most recent user message above.\n", conversation, saidBy(request));
  return request;
}

std::string inputWithin(std::size_t most, const ExecutionRequest& request) {
  constexpr std::string_view cut = "…";
  const auto& input = request.input;
  if (input.size() <= most || request.earlierConversation == 0) return input;
  const auto now = std::string_view(input).substr(request.earlierConversation);
  auto room = most - std::min(most, earlierHeading.size() + cut.size() + now.size());
  auto start = request.earlierConversation - std::min(room, request.earlierConversation - earlierHeading.size());
  auto isWithinCharacter = [&] { return (static_cast<unsigned char>(input[start]) & 0xC0) == 0x80; };
  while (start < request.earlierConversation && isWithinCharacter()) ++start;
  if (start == request.earlierConversation) return std::string(now);
  return fmt::format("{}{}{}", earlierHeading, cut, std::string_view(input).substr(start));
}

std::string saidBy(const ExecutionRequest& request) {
  if (!text::isBlank(request.input)) return request.input;
  std::vector<std::string> names;
  for (const auto& attachment : request.attachments) names.push_back(attachment.name);
  return text::join(names, ", ");
}

std::vector<EventEnvelope> userMessage(std::string text) {
  if (text::isBlank(text)) return {};
  return {{.eventID = newUUID(), .kind = "message.completed", .data = {.text = std::move(text), .role = "user"}}};
}

}  // namespace pelora::runtime
