#include "remote/host/assistant.h"

#include "agents/adapters/coding_agent.h"
#include "base/json_value.h"
#include "base/text.h"
#include "bridge/process_context.h"
#include "remote/host/outgoing_text.h"
#include "runtime/plain_completion.h"

namespace pelora::remote {

namespace {

constexpr Duration longestRun = 10min;
constexpr Duration timeToTell = 5s;
constexpr Duration keptEnded = 60s;  // for a stop that asks how a request has ended

constexpr std::size_t longestQuestion = 24'000, longestFeature = 50, longestModel = 160, longestArtifact = 16'000;

constexpr auto hasFailed = "The paired desktop assistant could not complete the request.";
constexpr auto wasSilent = "The paired desktop assistant did not return a response.";

constexpr ErrorKind stoppedByUser{"stopped by the user"};

AssistantCompletePayload withoutBlanks(AssistantCompletePayload payload) {
  for (auto* text : {&payload.system, &payload.user, &payload.feature, &payload.harness, &payload.model}) {
    *text = text::trimmed(*text);
  }
  payload.responseFormat = text::lower(text::trim(payload.responseFormat));
  return payload;
}

bool validRemoteAssistantEffort(std::string_view harness, std::string_view asked) {
  auto effort = agents::normalizeReasoningEffort(asked);
  if (text::isOneOf(effort, {"", "off", "none"})) return true;
  if (harness.starts_with("harness:") && harness != "harness:opencode") return false;
  if (text::isOneOf(effort, {"low", "medium", "high", "xhigh", "max"})) return true;
  bool hasMore = harness != "cli:claude" && harness != "cli:cursor";
  return hasMore && text::isOneOf(effort, {"minimal", "ultra"});
}

// All but whether the wanted assistant is there.
Result<> validateContent(const AssistantCompletePayload& payload) {
  const auto& harness = payload.harness;
  if (hasModelControls(payload) && harness != "cli:codex" && harness != "cli:claude") {
    return fail("selected assistant does not support model controls");
  }
  if (payload.user.empty() || payload.user.size() > longestQuestion || payload.system.size() > longestQuestion) {
    return fail("remote assistant prompt is not valid");
  }
  if (payload.feature.empty() || payload.feature.size() > longestFeature) {
    return fail("remote assistant feature is not valid");
  }
  bool isOption = payload.model.starts_with('-');
  if (isOption || payload.model.size() > longestModel) return fail("remote assistant model is not valid");
  if (!payload.responseFormat.empty() && payload.responseFormat != "json") {
    return fail("remote assistant response format is not valid");
  }
  if (!validRemoteAssistantEffort(harness, payload.reasoningEffort)) {
    return fail("remote assistant reasoning effort is not valid");
  }
  return {};
}

}  // namespace

// A request that was accepted. It is kept for a while after its end, for stops that come late. Any thread may call.
class Assistant::RemoteAssistantOperation {
 public:
  RemoteAssistantOperation(CommandReference reference, const Context& life)
      : command(std::move(reference)), context(life.child()) {}

  const CommandReference command;
  const Context context;  // of the work
  const Event done;       // there is a result()

  // An error where the service may not know the end yet.
  void finish(Result<std::string> outcome) {
    {
      std::lock_guard lock(mutex_);
      outcome_ = std::move(outcome);
      endedAt_ = Clock::now();
    }
    done.set();
  }
  Result<std::string> result() const {
    std::lock_guard lock(mutex_);
    return outcome_;
  }

  // The end of a request while it can't be stored, as on a full disk.
  void keep(std::optional<CommandEvent> event) {
    std::lock_guard lock(mutex_);
    unstored_ = std::move(event);
  }
  std::optional<CommandEvent> unstored() const {
    std::lock_guard lock(mutex_);
    return unstored_;
  }

  bool isOld() const {
    std::lock_guard lock(mutex_);
    return endedAt_ && !unstored_ && Clock::now() - *endedAt_ > keptEnded;
  }

 private:
  mutable std::mutex mutex_;
  Result<std::string> outcome_;
  std::optional<CommandEvent> unstored_;
  std::optional<Clock::time_point> endedAt_;
};

Assistant::Assistant(Host& host, agents::Launcher& launcher, Capabilities& capabilities, Outbox& outbox,
                     AcceptedCommands& accepted, AssistantAnswers& answers)
    : host_(host),
      launcher_(launcher),
      capabilities_(capabilities),
      outbox_(outbox),
      accepted_(accepted),
      answers_(answers) {}

Assistant::~Assistant() = default;

Result<bool> Assistant::reconcileRemoteAssistantCommand(const Context& context, const CommandReference& command) {
  auto session =
      outbox_.flushRemoteAssistantOutboxSession(context.within(timeToTell), command.account, command.sessionID);
  TRY_IN("remote assistant terminal replay is unconfirmed", session.delivered);
  return session.found;
}

Result<> Assistant::validateRemoteAssistantPayload(const Context& context, const AssistantCompletePayload& payload) {
  const auto asked = withoutBlanks(payload);
  TRY(validateContent(asked));
  const auto& [harness, model] = std::tie(asked.harness, asked.model);
  auto isThere = [&](std::string_view agent) { return launcher_.hasProgram(context, agent); };
  auto need = [](bool found, std::string_view otherwise) -> Result<> {
    if (found) return {};
    return fail("{}", otherwise);
  };
  if (harness == "cli:codex") return need(isThere("codex"), "Codex CLI is not available");
  if (harness == "cli:claude") return need(isThere("claude"), "Claude CLI is not available");
  if (harness == "cli:cursor") return need(isThere("cursor"), "Cursor CLI is not available");
  if (harness == "harness:opencode") return need(isThere("opencode"), "OpenCode is not available");
  if (harness == "harness:local-llama") {
    auto models = capabilities_.remoteHostAdvertisement(context).localModels;
    return need(text::isOneOf(model, models), "requested local model is not advertised");
  }
  if (harness != "harness:ollama" && harness != "harness:openai-compatible") {
    return fail("remote assistant harness is not allowed");
  }
  TRY(capabilities_.remoteLocalAdapter(model, harness));
  return {};
}

Result<PreparedWork> Assistant::prepareRemoteAssistantOperation(const Context& start, const CommandReference& command,
                                                                const AssistantCompletePayload& payload) {
  auto operation = std::make_shared<RemoteAssistantOperation>(command, host_.bridge().tasks().context());
  {
    std::lock_guard lock(mutex_);
    removeOld(lock);
    auto& current = operations_[{command.account, command.sessionID}];
    bool isFree = !current || (current->done.isSet() && current->result());
    if (!isFree) return fail(retryLater, "remote assistant session is already active");
    current = operation;
  }
  return PreparedWork{.accepted = {.state = "running", .summary = "Paired desktop assistant started"},
                      .begin = [=, this, payload = withoutBlanks(payload)] { begin(start, operation, payload); },
                      .takeBack = [=, this] { remove(operation); }};
}

// The service may have taken long to hear of it.
void Assistant::begin(const Context& start, const OperationPointer& operation,
                      const AssistantCompletePayload& payload) {
  if (start.ended()) operation->context.cancel();
  auto begun = host_.bridge().tasks().start(
      "assistant", [=, this](const Context&) { runRemoteAssistantCompletionOperation(*operation, payload); });
  if (!begun) finishRemoteAssistantOperation(*operation, fail(begun.error()));
}

void Assistant::runRemoteAssistantCompletionOperation(RemoteAssistantOperation& operation,
                                                      const AssistantCompletePayload& payload) {
  if (!answered_.offer({})) {
    postRemoteAssistantEvent(operation.context, operation.command, "Waiting until other requests are answered");
    auto free = answered_.push(operation.context, {});
    if (!free) return finishRemoteAssistantOperation(operation, fail(free.error()));
  }
  std::shared_ptr<void> turn(nullptr, [this](void*) { answered_.poll(); });
  bool isWanted = !operation.context.ended() && host_.bridge().config()->remoteAccessEnabled;
  if (!isWanted) return finishRemoteAssistantOperation(operation, fail("it was stopped before it began"));

  const auto context = operation.context.within(longestRun);
  Result<std::string> answer;
  {
    Tasks telling(context);  // the assistant needn't wait for the service
    auto told = telling.start("status", [&](const Context& life) {
      postRemoteAssistantEvent(life, operation.command, "Starting the selected desktop assistant");
    });
    answer = ask(context, operation.command, payload);
    if (told) (void)telling.finish(context);  // it has to arrive before the answer
  }
  finishRemoteAssistantOperation(operation, answer);
}

// As it may leave this machine. Whatever happens, the request has to end.
Result<std::string> Assistant::ask(const Context& context, const CommandReference& command,
                                   const AssistantCompletePayload& payload) try {
  const auto whole = TRY(answers_.answer(context, command, payload));
  const bool isJSON = payload.responseFormat == "json";
  const auto said = isJSON ? runtime::jsonIn(whole) : text::trim(whole);
  auto answer = sanitiseRemoteAssistantOutput(said);
  bool isSpoilt = isJSON && answer != said && !json::Value::accept(answer);
  if (isSpoilt) return fail("the answer isn't JSON any more once it is cut and cleaned");
  return answer;
} catch (...) {
  return fail(errorOf(std::current_exception()));
}

void Assistant::finishRemoteAssistantOperation(RemoteAssistantOperation& operation, const Result<std::string>& answer) {
  const auto& [command, context] = std::tie(operation.command, operation.context);
  if (context.ended() && context.cause().is(stoppedByUser)) {
    accepted_.forget(command);  // whoever has stopped it is told so
    return operation.finish("cancelled");
  }
  const auto& life = host_.bridge().tasks().context();
  if (!answer) orLog(life, "remote assistant", Result<>(fail("{}", sanitiseRemoteFailure(answer.error().text()))));
  auto outcome = finishRemoteAssistant(operation, answer);
  orLog(life, "remote assistant terminal delivery", outcome);
  if (outcome) return operation.finish(std::move(outcome));
  operation.finish(fail(outcome.error().in("remote assistant terminal delivery is unconfirmed")));
}

// Once it is stored, the end will arrive, from the next process if this one ends. It says nothing of the reason for a
// failure.
Result<std::string> Assistant::finishRemoteAssistant(RemoteAssistantOperation& operation,
                                                     const Result<std::string>& answer) {
  CommandEvent event{.eventID = newRemoteHostRelayID(), .occurredAt = Time::now()};
  if (!answer || answer->empty()) {
    event.kind = "error", event.state = "failed", event.content = answer ? wasSilent : hasFailed;
  } else {
    event.kind = "assistant-content", event.state = "completed", event.content = *answer;
  }
  operation.keep(event);
  auto stored = TRY(outbox_.persistRemoteAssistantTerminalEvent(operation.command, event));
  operation.keep({});
  accepted_.forget(operation.command);
  if (stored.deliveryStatus == "quarantined") return fail("remote assistant terminal event is quarantined");
  if (stored.deliveryStatus == "pending") {
    auto limit = host_.bridge().tasks().context().within(timeToTell);
    TRY(outbox_.deliverRemoteAssistantOutboxEntry(limit, stored));
  }
  return stored.event.state;
}

void Assistant::postRemoteAssistantEvent(const Context& context, const CommandReference& command, std::string status) {
  auto told = host_.remoteHostPostCommandEvent(context.within(timeToTell), command,
                                               {.eventID = newRemoteHostRelayID(),
                                                .kind = "status",
                                                .content = std::move(status),
                                                .state = "running",
                                                .occurredAt = Time::now()});
  orLog(context, "remote assistant event", told);
}

void Assistant::cancelAll(const Account& account) {
  std::map<Session, OperationPointer> operations;
  {
    std::lock_guard lock(mutex_);
    operations = operations_;
  }
  for (const auto& [session, operation] : operations) {
    if (session.first == account) operation->context.cancel();
  }
}

Result<std::string> Assistant::stopRemoteAssistantOperationWithin(const CommandReference& stop, Duration limit) {
  const auto context = host_.bridge().context().within(limit);
  Result<std::string> outcome = fail("remote assistant cancellation could not be confirmed");
  if (auto operation = operationOf(stop)) {
    operation->context.cancel(Error("the request was stopped", stoppedByUser));
    if (!operation->done.await(context)) {
      return fail(context.cause().in("remote assistant cancellation was not confirmed"));
    }
    outcome = operation->result();
    if (outcome) return outcome;  // which stays for a while: people press twice
    if (!operation->unstored()) remove(operation);
  }
  auto session = outbox_.flushRemoteAssistantOutboxSession(context, stop.account, stop.sessionID);
  if (!session.found) return outcome;
  TRY_IN(fmt::format("{}; reconciliation failed", outcome.error().text()), session.delivered);
  return session.terminalState;
}

void Assistant::reportMissingEnd(const AcceptedCommand& accepted) {
  const auto& command = accepted.command;
  auto operation = operationOf(command);
  bool isOfCommand = operation && operation->command.commandID == command.commandID;
  bool isInProgress = isOfCommand && (!operation->done.isSet() || operation->result());
  if (isInProgress) return;
  auto event = isOfCommand ? operation->unstored() : std::nullopt;
  if (!event) {
    event = {.eventID = accepted.eventID,
             .kind = "error",
             .content = hasFailed,
             .state = "failed",
             .occurredAt = Time::now()};
  }
  auto stored = outbox_.persistRemoteAssistantTerminalEvent(command, *event);
  missingEndLog_.note(stored ? Result<>() : fail(stored.error()));
  if (!stored) return;
  accepted_.forget(command);
  if (isOfCommand) operation->keep({});
}

Result<> Assistant::postArtifact(const Context& context, const Account& account, std::string_view conversationID,
                                 const std::string& payload) {
  if (payload.size() > longestArtifact) return fail(errors::tooLarge, "the artifact is too large for the service");
  std::optional<CommandReference> command;
  {
    std::lock_guard lock(mutex_);
    for (const auto& [session, operation] : operations_) {
      bool isMeant = session.first == account && remoteConversation(std::to_string(session.second)) == conversationID;
      if (isMeant && !operation->done.isSet()) command = operation->command;
    }
  }
  if (!command) return fail(errors::notFound, "no remote assistant works for this conversation");
  return host_.remoteHostPostCommandEvent(context, *command,
                                          {.eventID = newRemoteHostRelayID(),
                                           .kind = "generated-artifact",
                                           .content = payload,
                                           .state = "running",
                                           .occurredAt = Time::now()});
}

// None once it has been over for a while.
Assistant::OperationPointer Assistant::operationOf(const CommandReference& command) {
  std::lock_guard lock(mutex_);
  removeOld(lock);
  auto found = operations_.find({command.account, command.sessionID});
  return found == operations_.end() ? nullptr : found->second;
}

void Assistant::remove(const OperationPointer& operation) {
  std::lock_guard lock(mutex_);
  std::erase_if(operations_, [&](const auto& one) { return one.second == operation; });
}

void Assistant::removeOld(const std::lock_guard<std::mutex>&) {
  std::erase_if(operations_, [](const auto& one) { return one.second->isOld(); });
}

}  // namespace pelora::remote
