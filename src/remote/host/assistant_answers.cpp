/*
 * Gets a request answered and gives back the text. answer() picks the way from the harness and the
 * model controls: an agent's program, a provider of AI turns, an installed model or a local
 * server. Programs get instructions and question as one prompt; providers get them apart, and
 * follow() reads the turn's events until it has an answer or an error. Both of these ways ask for
 * read access, and failure on one way isn't retried on another.
 */
#include "remote/host/assistant_answers.h"

#include "agents/access/agent_facts.h"
#include "agents/access/permission_tools.h"
#include "agents/turns/agent_program.h"
#include "agents/turns/conversation_folders.h"
#include "chat/builder_context.h"
#include "runtime/open_turn.h"
#include "runtime/plain_completion.h"
#include "runtime/turn_outcome.h"

namespace pelora::remote {

namespace {

constexpr Duration timeToStop = 5s;

// "codex" for "cli:codex"
std::string agentOf(const AssistantCompletePayload& payload) {
  // Without a colon find() gives npos, and npos + 1 is 0, so the whole name comes back.
  return payload.harness.substr(payload.harness.find(':') + 1);
}

std::string effortOf(const AssistantCompletePayload& payload) {
  auto effort = agents::effortToName(payload.reasoningEffort);
  return effort == "none" ? "" : effort;
}

bool wantsJSON(const AssistantCompletePayload& payload) { return payload.responseFormat == "json"; }

// With the wanted format in words, for programs that have no option for it.
std::string questionOf(const AssistantCompletePayload& payload) {
  constexpr std::string_view onlyJSON = "Return only valid JSON with no markdown fence or commentary.\n\n";
  return fmt::format("{}{}", wantsJSON(payload) ? onlyJSON : "", payload.user);
}

// Built from the inside out, so the builder's instruction ends up first. With system "Be brief",
// user "Hi", JSON wanted and no such instruction, the order is "Be brief", "User request:", the
// JSON sentence, "Hi".
std::string promptFor(const AssistantCompletePayload& payload, const ToolScope& scope) {
  auto prompt = questionOf(payload);
  if (!payload.system.empty()) prompt = fmt::format("{}\n\nUser request:\n{}", payload.system, prompt);
  if (auto how = chat::builderInstruction(scope); !how.empty()) prompt = fmt::format("{}\n\n{}", how, prompt);
  return prompt;
}

// Named after the session, so a later command in session 7 gets "remote-assistant:7" again. The
// request ID in requestFor() comes from the command and tells the two apart.
std::string conversationOf(const CommandReference& command) {
  return fmt::format("remote-assistant:{}", command.sessionID);
}

// The system text travels as instructions and stays out of the input, unlike in promptFor(). A
// wish for JSON is told twice: in words within the input and as the response format.
runtime::ExecutionRequest requestFor(const CommandReference& command, const AssistantCompletePayload& payload,
                                     const runtime::ProviderInstance& instance) {
  auto session = conversationOf(command);
  return {.requestID = fmt::format("remote-assistant:{}", command.commandID),
          .tenantID = command.account.tenantID,
          .userID = command.account.userID,
          .logicalConversationID = session,
          .segmentID = session,
          .providerInstanceID = instance.id,
          .runnerID = instance.runnerID,
          .profile = payload.feature,
          .modelID = payload.model,
          .reasoningEffort = effortOf(payload),
          .serviceTier = payload.serviceTier,
          .controls = payload.controls,
          .permissionPosture = "auto",  // unasked it may read, and no more
          .instructions = payload.system,
          .input = questionOf(payload),
          .response = {.format = payload.responseFormat},
          .workspaceAccess = "read-only",
          .service = command.account.service,
          .ephemeral = true};
}

// For people, who answer with their next request.
std::string textOf(const runtime::QuestionEvent& question) {
  std::vector<std::string> options;
  for (const auto& option : question.options) options.push_back(option.label);
  return options.empty() ? question.prompt : fmt::format("{}\n{}", question.prompt, text::join(options, " / "));
}

// What a provider says in a turn in which nobody can be asked.
Result<std::string> follow(const Context& context, const runtime::SessionHandle& session, bool isForPeople) {
  // A child, so that a denial that fails can end the reading below without cancelling the caller's
  // context.
  const auto working = context.child();
  Tasks denying;  // beside the reading: an agent does nothing else while its queue is full
  auto deny = [&](const std::string& requestID) {
    // requestID is copied because its event is gone in the next round of the loop, perhaps before
    // the denial is through. `working` is captured by reference and so has to be declared before
    // `denying`, to be destroyed after it.
    auto started = denying.start("deny", [&, requestID](const Context& life) {
      auto denied = session.turn->resolveApproval(life, {.requestID = requestID, .decision = "deny", .scope = "once"});
      if (!denied) working.cancel(denied.error());
    });
    if (!started) working.cancel(started.error());
  };
  runtime::OutcomeFinder told;
  std::string said, answer;
  while (auto event = session.events->pop(working)) {
    told.add(*event);
    const auto& data = event->data;
    if (event->kind == "message.delta") said += data.text;
    if (event->kind == "message.completed" && data.role != "user" && !text::isBlank(data.text)) answer = data.text;
    if (event->kind == "approval.requested" && data.approval) deny(data.approval->requestID);
    if (event->kind != "question.requested") continue;
    // The question becomes the answer, and text said before it is dropped. Where JSON is wanted
    // isForPeople is false, and the question is an error.
    if (isForPeople && data.question) return textOf(*data.question);
    return fail("selected assistant has a question, and nobody is there");
  }
  // The loop also ends when `working` does. A turn that had completed by then keeps its answer;
  // otherwise the cause of the cancellation goes before the turn's own error.
  bool isCutOff = working.ended() && told.status() != "completed";
  if (isCutOff) return fail(working.cause());
  if (told.outcome().status == "completed") return answer.empty() ? said : answer;
  return fail("selected assistant could not complete the request: {}", told.error().value_or(told.outcome().message));
}

}  // namespace

// Model controls are looked at before the kind of harness: "cli:codex" with a service tier goes to
// its provider, without controls to its program.
Result<std::string> AssistantAnswers::answer(const Context& context, const CommandReference& command,
                                             const AssistantCompletePayload& payload) {
  const auto& harness = payload.harness;
  if (harness == "cli:cursor" || hasModelControls(payload)) {
    return executeRemoteCursorAssistant(context, command, payload);
  }
  if (harness.starts_with("cli:") || harness == "harness:opencode") return askProgram(context, command, payload);
  return executeRemoteLocalAssistant(context, payload);
}

Result<std::string> AssistantAnswers::askProgram(const Context& context, const CommandReference& command,
                                                 const AssistantCompletePayload& payload) {
  const ToolScope scope{.feature = payload.feature, .siteID = payload.siteID, .designSystemID = payload.designSystemID};
  const auto conversation = std::to_string(command.sessionID);
  const auto ownName = remoteConversation(conversation);
  std::string nonce;
  if (chat::isBuilding(scope)) nonce = builder_.newLocalToolNonce(ownName);
  // Gives the nonce back on early returns through TRY as well. A shared_ptr runs its deleter even
  // for a null pointer, which a unique_ptr wouldn't. The deleter refers to ownName and nonce, so
  // both must be declared before it.
  std::shared_ptr<void> lent(nullptr, [&](void*) { builder_.releaseLocalToolNonce(ownName, nonce); });

  agents::CLITurn turn{.agent = agentOf(payload),
                       .access = agents::CLIAccess::read,
                       .prompt = promptFor(payload, scope),
                       .model = payload.model,
                       .reasoningEffort = effortOf(payload),
                       .ephemeral = true};
  auto variables = chat::localBuilderContextEnv(conversation, scope, nonce);
  variables.emplace_back(remoteSessionVariable, "1");
  auto config = launcher_.bridge().config();
  auto folder = TRY(agents::conversationFolder(*config, command.account, conversationOf(command)));
  agents::ProgramCall call{.turn = std::move(turn),
                           .folder = std::move(folder),
                           .variables = {variables.begin(), variables.end()},
                           .tools = newMCPProcessContext(command.account, conversation, nonce, scope)};
  // The tools have an environment apart from the program's variables, so the mark of a remote
  // session is set in both.
  call.tools->environment[noQuestionsVariable] = "1";
  call.tools->environment[remoteSessionVariable] = "1";

  std::string said;
  agents::AgentListener listener(context, call.turn.agent,
                                 {.text = [&](std::string_view text) { said += text; },
                                  .progress = [](std::string_view) {},
                                  .errorText = [](std::string_view) {},  // warnings are no answer
                                  .onlyAnswers = true});
  TRY(listener.outcome(agents::callAgentProgram(launcher_, gateway_, call, listener)));
  // A failed call has left through TRY by now, so its partial text in `said` can't pass for an
  // answer.
  return text::isBlank(listener.answer()) ? said : listener.answer();
}

// Serves whichever agent answer() sends here for its model controls, not just the one in the name.
// The request is checked against the provider's capabilities before a turn is opened.
Result<std::string> AssistantAnswers::executeRemoteCursorAssistant(const Context& context,
                                                                   const CommandReference& command,
                                                                   const AssistantCompletePayload& payload) {
  auto& bridge = launcher_.bridge();
  const auto agent = agentOf(payload);
  auto provider = TRY(providers_.resolve(context, agents::providerInstanceOf(agent)));
  auto request = requestFor(command, payload, provider.instance);
  TRY(runtime::validateRequest(request, provider.instance.capabilities));
  auto about = [&](std::string_view stage) {
    return fmt::format("remote-assistant provider={} stage={} request={}", agent, stage, request.requestID);
  };
  bridge.managedRuntimeLogf("{}", about("start"));
  runtime::OpenTurn turn(bridge, bridge.tasks().context(), timeToStop);
  auto begun = turn.open(context, *provider.adapter, request, {});
  auto answer = begun ? follow(context, turn.session(), !wantsJSON(payload)) : fail(begun.error());
  // For the log alone: a blank answer counts as failed there, but is returned as it is.
  bool isAnswered = answer && !text::isBlank(*answer);
  bridge.managedRuntimeLogf("{} result={}", about("complete"), isAnswered ? "success" : "failed");
  return answer;
}

Result<std::string> AssistantAnswers::executeRemoteLocalAssistant(const Context& context,
                                                                  const AssistantCompletePayload& payload) {
  const auto& [harness, model, system, user] = std::tie(payload.harness, payload.model, payload.system, payload.user);
  if (harness == "harness:local-llama") {
    return runtime::localCompleteModel(context, models_, model, system, user, wantsJSON(payload));
  }
  // Here `model` is the ID of an adapter, as remoteHostAdvertisement() offers it; the server is
  // asked for adapter.model. An ID that isn't on offer, or whose kind doesn't fit the harness,
  // fails before a server is called.
  auto adapter = TRY(capabilities_.remoteLocalAdapter(model, harness));
  return runtime::completeLocalOpenAIChat(context, {.baseURL = adapter.baseURL}, adapter.model, system, user,
                                          wantsJSON(payload));
}

}  // namespace pelora::remote
