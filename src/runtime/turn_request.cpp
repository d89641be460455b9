#include "runtime/turn_request.h"

#include <array>
#include <bit>

#include "base/text.h"
#include "chat/agent_instructions.h"
#include "chat/system_prompt.h"
#include "models/inference_engine.h"
#include "wiki/wiki.h"

namespace pelora::runtime {

namespace {

constexpr std::string_view earlierHeading = "Conversation so far:\n\n";
constexpr std::string_view leftOut = "(This isn't all of it: there is no room for the rest.)\n\n";

std::string profileOf(std::string_view feature) {
  constexpr std::string_view same[] = {"site", "design", "document"};
  if (text::isOneOf(feature, same)) return std::string(feature);
  if (feature == "code") return "coding";
  return feature == "workflow" ? "automation" : "chat";
}

// For a model without tools, which can't look anything up.
Result<std::string> wikiContext(const Context& context, wiki::Wiki& wiki, Store& store, const Admission& at,
                                std::string_view question, bool isLocal) {
  constexpr std::size_t enough = 200;
  std::string before;
  auto take = [&](const Store::Recalled& event) {
    if (event.kind != "message.completed") return true;
    auto message = event.data();
    if (message.role == "user") before += message.text + ' ';
    return before.size() < enough;
  };
  TRY(store.readBack(context, at.account, at.sessionID, 0, Stretch().before, take));
  auto contextSize = isLocal ? models::chooseContextSize(0, wiki.bridge().config()->localModelCtxSize) : 0;
  return chat::buildGroundingFloor(wiki, context, question, false, contextSize, before).text;
}

std::string instructionsFor(const Context& context, chat::Skills& skills, const Session& session,
                            const ProviderInstance& instance, const TurnBody& body) {
  std::string instructions(chat::localRuntimeToolInstruction(session.active().toolProfile));
  if (!instance.capabilities.tools) {
    if (!instructions.empty()) instructions = chat::localInstructions(skills, context);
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

std::string namesOf(const std::vector<AttachmentRef>& attachments) {
  std::vector<std::string> names;
  for (const auto& attachment : attachments) names.push_back(attachment.name);
  return text::join(names, ", ");
}

// And those that belong to the first character.
std::string_view lastBytes(std::string_view text, std::size_t most) {
  return text.substr(text::cutBytes(text, text.size() - std::min(text.size(), most)).size());
}

std::string withoutMiddle(std::string_view text, std::size_t most) {
  if (text.size() <= most) return std::string(text);
  return fmt::format("{}\n[…]\n{}", text::cutBytes(text, most / 2), lastBytes(text, most / 2));
}

// Tells a conversation from its last event back to its first. An answer that was completed tells what was done for a
// request. For others, the tools are named that were used. Where the beginning of an answer was never stored as a
// message, its pieces are told. What nobody has said stands in brackets.
class Retelling {
 public:
  explicit Retelling(std::size_t longestMessage) : longestMessage_(longestMessage) {}

  // What comes before all that was told; mostly nothing.
  std::string tell(const Store::Recalled& event) {
    const auto& kind = event.kind;
    if (kind == "message.completed") return tellMessage(event.data());
    if (kind == "question.resolved") return tellQuestion(event.data().question.value_or(QuestionEvent()), true);
    if (kind == "question.requested") return tellQuestion(event.data().question.value_or(QuestionEvent()), false);
    if (kind == "approval.resolved") noteDecision(event.data().approval.value_or(ApprovalEvent()));
    if (kind == "approval.requested") return tellApproval(event.data().approval.value_or(ApprovalEvent()));
    if (kind == "plan.updated") return tellPlan(event.data().summary);
    if (kind == "tool.completed") return tellProposal(event.data().tool.value_or(ToolEvent()));
    if (kind == "tool.started") noteCall(event.data().tool.value_or(ToolEvent()));
    if (kind == "message.delta") notePiece(event.data().text);
    if (kind == "status.changed") now_.isCompleted |= event.data().status == "completed";
    return {};
  }

 private:
  static constexpr std::size_t longestNote = 4000, longestCall = 100, mostCalls = 20;

  std::string tellMessage(const EventData& message) {
    if (message.role == "system") return {};
    auto told = fmt::format("{}: {}\n\n", message.role == "user" ? "User" : "Assistant",
                            withoutMiddle(text::trim(message.text), longestMessage_));
    if (!message.summary.empty()) told += fmt::format("(Attached, but not shown here: {})\n\n", message.summary);
    if (message.role != "user") {
      told += tellPieces();
      now_.isAnswered = true;
      answer_ = message.text;
      return told;
    }
    told += tellCalls("Tools used for this, whose changes stand", now_.worked);
    told += tellCalls("Begun, but not completed, so parts of what was allowed may be done", now_.others);
    told += tellPieces();
    now_ = {};
    return told;
  }

  // What no message was made of: of an answer that broke off, or how a build has ended. A later answer also has what
  // the agent had said before the user steered it.
  std::string tellPieces() const {
    bool isNew = !now_.isAnswered && answer_.find(text::trim(now_.said)) == answer_.npos;
    return isNew ? fmt::format("Assistant: {}\n\n", text::trim(lastBytes(now_.said, longestNote))) : "";
  }

  void notePiece(std::string_view piece) {
    if (!now_.isAnswered && now_.said.size() < longestNote) now_.said.insert(0, piece);
  }

  void noteDecision(const ApprovalEvent& approval) { answers_[approval.requestID] = approval.decision; }

  // Where the user answered it, if he did. Some questions are stored only then.
  std::string tellQuestion(const QuestionEvent& question, bool isResolved) {
    if (!isResolved && answers_.erase(question.requestID) > 0) return {};
    if (isResolved) answers_[question.requestID] = question.answer;
    auto answer = question.answer.empty() ? "" : "\nThe user's answer: " + question.answer;
    return fmt::format("(The user was asked: {}{})\n\n", question.prompt, answer);
  }

  // What the user has refused isn't to be tried again, and what waits for his word was never done. When an agent asks
  // again for the same, the last word holds.
  std::string tellApproval(const ApprovalEvent& asked) {
    auto decision = answers_[asked.requestID];
    answers_.erase(asked.requestID);  // agents may use an id again
    auto call = either(asked.command, asked.action);
    if (asked.command.empty() && !asked.reason.empty()) call += ": " + asked.reason;
    if (!decided_.insert(call).second || decision == "allow") return {};
    auto why = decision.empty() ? "Not done, as the user hadn't allowed it yet" : "The user refused this";
    return fmt::format("({}: {})\n\n", why, withoutMiddle(call, longestNote));
  }

  // For which the user's next word may be the answer.
  std::string tellProposal(const ToolEvent& tool) {
    completed_.insert(tool.callID);
    if (!tool.name.ends_with("_proposal")) return {};
    return fmt::format("(The user was shown this proposal: {})\n\n", withoutMiddle(tool.result, longestNote));
  }

  // The last one that was shown for a request, and the last list of its steps, which stand behind their "[status]".
  std::string tellPlan(std::string_view plan) {
    bool isProgress = plan.substr(plan.rfind('\n') + 1).starts_with('[');
    if (std::exchange(isProgress ? now_.hasProgress : now_.hasPlan, true)) return {};
    return fmt::format("(The user was shown this plan: {})\n\n", withoutMiddle(plan, longestMessage_));
  }

  void noteCall(const ToolEvent& tool) {
    bool isCompleted = completed_.erase(tool.callID) > 0;
    if (now_.isCompleted && now_.isAnswered) return;
    auto& calls = isCompleted ? now_.worked : now_.others;
    auto call = text::trimmed(text::cutBytes(text::onOneLine(either(tool.command, tool.name)), longestCall));
    bool isKnown = text::isOneOf(call, now_.worked) || text::isOneOf(call, calls);
    if (calls.size() < mostCalls && !isKnown) calls.push_back(std::move(call));
  }

  static std::string tellCalls(std::string_view how, std::vector<std::string>& calls) {
    if (calls.empty()) return {};
    std::ranges::reverse(calls);
    return fmt::format("({}: {})\n\n", how, text::join(calls, "; "));
  }

  // Of the request that the events belong to.
  struct Request {
    bool isCompleted = false, isAnswered = false;  // either may be without the other
    bool hasPlan = false, hasProgress = false;     // that were told
    std::string said;                              // pieces of an answer
    std::vector<std::string> worked, others;       // calls of tools, the last one first
  };

  std::size_t longestMessage_;
  Request now_;
  std::string answer_;  // that was told last
  // Of all, as the user may write something while a question waits or a tool works.
  std::map<std::string, std::string> answers_;  // his, by what asked for them
  std::set<std::string> completed_;             // calls of tools
  std::set<std::string> decided_;               // what agents have asked to do
};

// Whether the turn's agent has said or done anything. Before that, a stop may keep it from remembering the request.
Result<bool> hasAnswered(const Context& context, Store& store, const Admission& at, const Turn& turn) {
  bool isAnswered = turn.status == "completed";
  auto take = [&](const Store::Recalled& event) {
    isAnswered = !text::isOneOf(event.kind, std::array{"status.changed", "progress.updated", "error"});
    return !isAnswered;
  };
  if (!isAnswered) {
    TRY(store.readBack(context, at.account, at.sessionID, turn.firstSequence - 1, turn.lastSequence + 1, take));
  }
  return isAnswered;
}

}  // namespace

std::size_t roomFor(const ProviderInstance& instance, const ExecutionRequest& request) {
  auto model = std::ranges::find(instance.models, request.modelID, &ModelDescriptor::id);
  // Models of this machine are listed with the one in front that answers when none is named.
  if (request.modelID.empty() && !instance.capabilities.sessions) model = instance.models.begin();
  auto tokens = model == instance.models.end() ? 0 : model->contextWindow;
  // All agents' usual models have so much. Who keeps no session gets everything with each message.
  if (tokens <= 0) tokens = instance.capabilities.sessions ? 200'000 : 32'000;
  auto room = 2 * std::size_t(tokens);
  return room - std::min(request.instructions.size() + request.input.size(), room * 3 / 4);
}

Result<ExecutionRequest> executionRequest(const Context& context, wiki::Wiki& wiki, chat::Skills& skills, Store& store,
                                          const Admission& at, const Session& session, const ProviderInstance& instance,
                                          TurnBody body) {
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
      .instructions = instructionsFor(context, skills, session, instance, body),
      .input = std::move(body.input),
      .attachments = std::move(body.attachments),
      .artifactRequest = body.artifactRequest,
      .toolProfileID = instance.capabilities.tools ? segment.toolProfile : "",
      .response = std::move(body.response),
      .service = at.account.service};
  if (!instance.capabilities.tools && !chat::localRuntimeToolInstruction(segment.toolProfile).empty()) {
    request.wikiContext = TRY(wikiContext(context, wiki, store, at, request.input, instance.provider == "local"));
  }
  if (instance.capabilities.resume) request.resumeCursor = TRY(store.nativeSessionRef(context, at));
  return request;
}

Result<std::string> earlierConversation(const Context& context, Store& store, const Account& account,
                                        const std::string& sessionID, std::size_t room, Stretch stretch) {
  auto [after, before, isWhole] = stretch;
  std::vector<std::string> messages;
  std::vector<std::uint64_t> places;  // of these
  Retelling retelling(2 * std::bit_floor(room / 4));
  auto take = [&](const Store::Recalled& event) {
    auto told = retelling.tell(event);
    if (told.empty()) return true;
    if (told.size() > room) return isWhole = false;
    room -= told.size();
    messages.push_back(std::move(told));
    places.push_back(event.sequence);
    return true;
  };
  TRY(store.readBack(context, account, sessionID, after, before, take));
  // The server of a local model reads anew all that stands behind a change. So the beginning changes seldom, and in
  // large steps.
  if (!isWhole && !places.empty()) {
    auto step = std::bit_ceil(places.front() - places.back()) / 4 + 1;
    auto first = (places.back() + step - 1) / step * step;
    while (places.back() < first) places.pop_back();
    messages.resize(places.size());
  }
  if (messages.empty() && isWhole) return "";
  std::ranges::reverse(messages);
  return fmt::format("{}{}{}User: ", earlierHeading, isWhole ? "" : leftOut, text::join(messages, ""));
}

Result<ExecutionRequest> withEarlierConversation(const Context& context, Store& store, const Admission& at,
                                                 const ProviderInstance& instance, ExecutionRequest request) {
  auto turns = TRY(store.turnsSinceCompleted(context, at.account, at.sessionID));
  if (turns.empty()) return resourceNotFound();
  const auto& last = turns.back();
  auto completed = last.status == "completed" ? last.lastSequence : 0;
  auto endBefore = [&](const Turn& turn) { return &turn == &last ? 0 : (&turn + 1)->lastSequence; };
  // A long text of the user's has several events. Runs may have told something between these and the turn before.
  Stretch unknown{.before = turns.front().firstSequence};
  auto isSaidNow = [&](const Store::Recalled& event) {
    bool isSaid = event.kind == "message.completed" && event.data().role == "user";
    if (isSaid) unknown.before = event.sequence;
    return isSaid;
  };
  TRY(store.readBack(context, at.account, at.sessionID, endBefore(turns.front()), unknown.before, isSaidNow));
  bool isKnown = false;
  for (const auto& turn : turns) {
    bool isOfSession = !request.resumeCursor.empty() && turn.segmentID == at.segmentID && turn.effectStarted;
    if (!isOfSession || !TRY(hasAnswered(context, store, at, turn))) continue;
    isKnown = true;
    unknown.after = turn.status == "completed" ? turn.lastSequence : endBefore(turn);
    break;
  }
  if (!isKnown) request.resumeCursor.clear();
  auto room = roomFor(instance, request);
  room -= std::min(room / 2, request.wikiContext.size());
  // What the model has refused is told once more: it may have been a picture, or the session that was too long.
  auto refusals = std::ranges::count(turns, true, &Turn::refused);
  if (refusals > 1) unknown.before = completed + 1, unknown.isWhole = false, room >>= 2 * refusals;

  auto before = TRY(earlierConversation(context, store, at.account, at.sessionID, room, unknown));
  if (!request.wikiContext.empty()) before.append(request.wikiContext) += chat::questionHeading;
  if (before.empty()) return request;
  request.earlierConversation = before.size();
  request.input = fmt::format("{}{}\n\nRespond to the most recent user message above.\n", before,
                              either(request.input, namesOf(request.attachments)));
  return request;
}

std::string inputWithin(std::size_t most, const ExecutionRequest& request) {
  const std::string_view input = request.input;
  if (input.size() <= most || request.earlierConversation == 0) return request.input;
  const auto now = input.substr(request.earlierConversation);
  const auto head = fmt::format("{}{}…", earlierHeading, leftOut);
  auto room = most - std::min(most, head.size() + now.size());
  if (room == 0) return std::string(now);
  return fmt::format("{}{}{}", head, lastBytes(input.substr(0, request.earlierConversation), room), now);
}

std::vector<EventEnvelope> userMessage(const std::string& input, const std::vector<AttachmentRef>& attachments) {
  auto attached = namesOf(attachments);
  EventData said{.text = either(input, attached), .role = "user", .summary = attached};
  if (text::isBlank(said.text)) return {};
  return {{.eventID = newUUID(), .kind = "message.completed", .data = std::move(said)}};
}

}  // namespace pelora::runtime
