#include "agents/adapters/codex/codex_turn.h"

#include "base/crypto.h"
#include "base/json_at.h"
#include "base/json_object.h"
#include "base/stray_processes.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr Duration namingTime = 5s, interruptTime = 10s, cleanUpTime = 5s;

Failure codexIsOver() { return fail("Codex execution segment is not active"); }

AgentEventStream::EventID eventIDs(const runtime::ExecutionRequest& request) {
  std::string prefix = "codex-";
  for (unsigned char byte : sha256(request.segmentID + '\0' + request.requestID).substr(0, 8)) {
    prefix += fmt::format("{:02x}", byte);
  }
  return [prefix](std::uint64_t sequence) { return fmt::format("{}-{}", prefix, sequence); };
}

// Has codex forget a thread until it goes on. Otherwise its tool servers and open files stay as long as codex runs, and
// settings for a later turn are passed over. Archiving is the only way that codex has. Should it end in between, the
// thread is taken back from the archive when it goes on.
void unloadThread(JSONRPCProcess& codex, const Context& context, const std::string& threadID) {
  for (auto* method : {"thread/archive", "thread/unarchive"}) {
    if (!codex.call(context, method, json::object("threadId", threadID))) return;
  }
}

}  // namespace

CodexTurn::CodexTurn(const Context& context, JSONRPCProcess& codex, const runtime::ExecutionRequest& asked,
                     std::string thread, bool resumed, AgentProcess::Log diagnostic,
                     std::shared_ptr<Approvals> approvals)
    : ProviderTurn(context, asked, std::move(thread), eventIDs(asked), std::move(approvals)),
      codex_(codex),
      resumed_(resumed),
      diagnostic_(std::move(diagnostic)) {}

std::string CodexTurn::turnID() const {
  std::lock_guard lock(mutex_);
  return turnID_;
}

bool CodexTurn::concerns(const CodexNews& news) const {
  auto thread = firstNonBlank({news.threadID, news.conversationID});
  if (thread == sessionID) return true;
  std::lock_guard lock(mutex_);
  return thread.empty() ? !news.turnID.empty() && news.turnID == turnID_ : subAgents_.contains(thread);
}

void CodexTurn::bind(const std::string& turnID) {
  {
    std::lock_guard lock(mutex_);
    turnID_ = turnID;
  }
  bound_ = true;
  named.set();
  diagnostic_(fmt::format("codex_turn_bound resume={} thread={} turn={}", resumed_, text::quote(sessionID),
                          text::quote(turnID)));
  for (const auto& [message, news] : std::exchange(early_, {})) onMessage(message, news);
}

void CodexTurn::begin(const std::string& turnID) {
  if (!turnID.empty()) {
    std::lock_guard lock(mutex_);
    turnID_ = turnID;
    answer_ = {};
  }
  started.set();
}

Result<> CodexTurn::steer(const Context& context, const std::string& input) {
  if (over.isSet()) return codexIsOver();
  if (text::isBlank(input)) return fail("Codex steer input is required");
  (void)started.await(context.within(interruptTime));  // refused before that
  const std::vector message{json::object("type", "text", "text", input)};
  TRY(codex_.call(context, "turn/steer",
                  json::object("threadId", sessionID, "expectedTurnId", turnID(), "input", message)));
  return {};
}

Result<> CodexTurn::interrupt(const Context& context) {
  if (over.isSet()) return codexIsOver();
  TRY(halt(context));
  endInterrupted();
  (void)closed.await(context);
  return {};
}

Result<> CodexTurn::stop(const Context& context) {
  auto halted = halt(context);
  if (halted) {
    endInterrupted();
  } else {
    life.cancel();  // whoever attends the turn has more time
  }
  (void)closed.await(context);
  return halted;
}

Result<> CodexTurn::halt(const Context& context) {
  events.abandon();
  // If codex hasn't answered "turn/start" by now, it won't do so later either.
  if (!named.await(context.within(namingTime))) return fail("Codex hasn't taken the turn");
  // Codex refuses this before the turn has begun; but not every version tells when that is.
  Result<> stopped = fail("Codex hasn't begun");
  for (auto patience : {1s, 9s}) {
    (void)started.await(context.within(patience));
    if (over.isSet()) return {};
    auto last = started.isSet();
    interrupting_ = true;
    auto reply =
        codex_.call(context, "turn/interrupt", json::object("threadId", sessionID, "turnId", turnID()), interruptTime);
    if (reply) return {};
    interrupting_ = codex_.ended();
    stopped = fail(reply.error());
    if (last) break;
  }
  if (over.await(context.within(1s))) return {};  // it had just ended by itself
  return stopped;
}

void CodexTurn::endAsReported(const json::Raw& turn) {
  auto status = json::at(turn.text, "status");
  constexpr std::string_view interrupted[] = {"interrupted", "canceled", "cancelled"};
  bool failed = status == "failed";
  end(failed                               ? "failed"
      : text::isOneOf(status, interrupted) ? "interrupted"
                                           : "completed",
      firstNonBlank({json::at(turn.text, "error", "message"), failed ? "Codex turn failed." : ""}));
}

void CodexTurn::endFailed(std::string_view why) { end("failed", why); }

void CodexTurn::end(std::string_view status, std::string_view error) {
  if (interrupting_ && status != "completed") return endInterrupted();
  if (ended_.exchange(true)) return;
  std::string answer;
  {
    std::lock_guard lock(mutex_);
    answer = request.isStructured() ? answer_.lastText() : answer_.text();
  }
  events.emit("message.completed", {.text = sanitizeTextForWorkspace(answer, request)});
  if (!error.empty()) emitError(error);
  events.emitOutcome(status);
  over.set();
}

void CodexTurn::endInterrupted() {
  if (ended_.exchange(true)) return;
  events.emitOutcome("interrupted");
  over.set();
}

void CodexTurn::endSilently() {
  ended_ = true;
  over.set();
}

void CodexTurn::reconcile() {
  auto id = turnID();
  if (id.empty()) return;
  auto note = [&](std::string_view result, std::string_view name, std::string_view value) {
    diagnostic_(fmt::format("codex_turn_reconcile result={} thread={} turn={} {}={}", result, text::quote(sessionID),
                            text::quote(id), name, text::quote(value)));
  };
  auto reading =
      codex_.call(life.within(interruptTime), "thread/read", json::object("threadId", sessionID, "includeTurns", true));
  if (!reading) return note("provider_error", "error", reading.error().text());
  constexpr std::string_view ends[] = {"completed", "failed", "interrupted", "canceled", "cancelled"};
  for (const auto& turn : json::at<std::vector<json::Raw>>(reading->text, "thread", "turns")) {
    auto status = json::at(turn.text, "status");
    if (json::at(turn.text, "id") != id || !text::isOneOf(text::lower(text::trim(status)), ends)) continue;
    note("settled", "status", status);
    return endAsReported(turn);
  }
}

void CodexTurn::cleanUp() {
  auto inTime = Context().within(cleanUpTime);
  std::map<std::string, std::string> threads;
  bool toolsRun = false;
  {
    std::lock_guard lock(mutex_);
    threads = subAgents_;
    toolsRun = !runningTools_.empty();
  }
  for (const auto& [thread, turn] : threads) {
    if (!turn.empty()) (void)codex_.call(inTime, "turn/interrupt", json::object("threadId", thread, "turnId", turn));
  }
  threads.emplace(sessionID, "");
  for (const auto& [thread, turn] : threads) endProcessesWith("CODEX_THREAD_ID=" + thread);
  if (toolsRun && !codex_.ended()) (void)toolsDone_.await(Context().within(1s));
  // With the thread, it goes from the user's history. Versions that can't delete keep it as any other.
  bool deleted = request.ephemeral && codex_.call(inTime, "thread/delete", json::object("threadId", sessionID));
  if (!deleted) unloadThread(codex_, inTime, sessionID);
}

}  // namespace pelora::agents
