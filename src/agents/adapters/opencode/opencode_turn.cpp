/*
 * Carries one prompt through OpenCode and reports how it ended. run() blocks in promptOpencode()
 * while translate() gets the events; meanwhile other threads may steer, interrupt or stop the
 * turn. They meet in shared state: life, which stop() cancels, over, which is set as soon as the
 * prompt has returned, and steered_, the count of messages sent in between.
 */
#include "agents/adapters/opencode/opencode_turn.h"

#include "agents/adapters/opencode/opencode_exchange.h"
#include "base/tasks.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

Failure notActive() { return fail("OpenCode session is not active"); }

}  // namespace

OpencodeTurn::OpencodeTurn(const Context& context, const runtime::ExecutionRequest& asked, OpencodeClient client,
                           std::string session, std::shared_ptr<Approvals> approvals, Duration longestSilence)
    : ProviderTurn(context, asked, std::move(session), AgentEventStream::numberedIn(asked.segmentID),
                   std::move(approvals)),
      client_(std::move(client)),
      watch_({.idle = longestSilence, .whole = 24h}) {}  // whoever started the turn ends it earlier

void OpencodeTurn::run(const AdapterOptions& options) {
  emitStatus("running");
  auto files = options.filesOf(life, request);
  if (!files) return life.ended() ? events.emitOutcome("cancelled") : finishFailed(files.error());
  bool instructed = !text::isBlank(request.instructions);
  auto prompt = promptWith(instructed ? request.instructions + "\n\n" + request.input : request.input);
  prompt.files = std::move(*files);
  auto onEvent = [this](const OpencodeEvent& event) { return translate(event); };
  auto reply = promptOpencode(life, client_, sessionID, prompt, watch_, onEvent, steered_);
  // Set before the outcome is emitted, so that a late steer() or interrupt() is refused from here
  // on.
  over.set();
  if (reply) return finish(*reply);
  if (life.ended()) return events.emitOutcome("cancelled");
  finishFailed(opencodeError(reply.error()));
}

OpencodePrompt OpencodeTurn::promptWith(std::string text) const {
  OpencodePrompt prompt{.text = std::move(text), .variant = request.reasoningEffort};
  // An agent that judges a repository gets no instructions from it.
  if (!request.isStructured()) prompt.system = opencodeInstructions(text::trim(request.workingDirectory));
  // OpenCode forgets the messages that had them when it sums up a long conversation.
  if (!request.knownInstructions.empty()) prompt.system += "\n\n" + request.knownInstructions;
  auto model = text::trim(request.modelID);
  // Only the first slash divides: "a/b/c" gives the provider "a" and the model "b/c". Without a
  // slash neither is set.
  if (auto slash = model.find('/'); slash != model.npos) {
    prompt.providerID = model.substr(0, slash);
    prompt.modelID = model.substr(slash + 1);
  }
  return prompt;
}

Result<> OpencodeTurn::interrupt(const Context& context) {
  if (isOver()) return notActive();
  return stop(context);
}

Result<> OpencodeTurn::stop(const Context& context) {
  if (isOver()) return {};
  auto aborted = client_.abort(context, sessionID);
  // A refused abort leaves life alone and the turn running. After any other failure life is still
  // cancelled, so the turn ends here even if the server never heard of it.
  if (!aborted && isRefusal(aborted.error())) return aborted;
  life.cancel();
  return {};
}

Result<> OpencodeTurn::steer(const Context& context, const std::string& input) {
  if (isOver()) return notActive();
  if (text::isBlank(input)) return fail("OpenCode steer message is required");
  // Counted before it is sent, as run() waits on another thread with this count and the server may
  // act before promptAsync() returns. A failure takes it back.
  ++steered_;
  auto sent = client_.promptAsync(context, sessionID, promptWith(input));
  if (!sent) --steered_;
  return sanitized(sent);
}

Result<> OpencodeTurn::sanitized(const Result<>& sent) {
  if (!sent) return fail(opencodeError(sent.error()));
  return {};
}

Error opencodeError(const Error& error) {
  bool plain = isRefusal(error) || error.is(errors::cancelled) || error.is(errors::timedOut) ||
               error.is(opencodeSilent) || error.is(opencodeEndless);
  // Other errors lose their text but keep their kind, so a caller can still tell them apart.
  return plain ? error : Error("OpenCode request failed", error.kind());
}

}  // namespace pelora::agents
