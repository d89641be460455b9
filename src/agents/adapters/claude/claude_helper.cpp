#include "agents/adapters/claude/claude_helper.h"

#include "agents/access/project_python.h"
#include "agents/adapters/claude/claude_settings.h"
#include "agents/adapters/claude/claude_words.h"
#include "base/json_at.h"
#include "base/queue.h"
#include "runtime/protocol/adapter.h"

namespace pelora::agents {

namespace {

// An answer, or an event.
struct Line {
  std::string type, id, turn, sessionID;
  bool ok = false;
  json::Raw error, info;
  ClaudeEvent event;

  void members(auto&& json) {
    json("type", type);
    json("id", id);
    json("segmentId", turn);
    json("nativeSessionRef", sessionID);
    json("ok", ok);
    json("error", error);
    json("info", info);
    json("event", event);
  }
};

// What the bridge takes from an answer: the name of a conversation, or the helper's description of itself.
Result<std::string> resultOf(const Line& line) {
  auto code = json::at(line.error.text, "code");
  if (code == "forgotten") return runtime::forgottenSession("Claude");
  if (code == "over") return fail(errors::closed, "the turn is over");
  if (!line.ok && line.error.text.empty()) return fail("managed Claude helper request failed");
  if (!line.ok) return fail("{}: {}", code, json::at(line.error.text, "message"));
  return line.info.text.empty() ? line.sessionID : line.info.text;
}

std::map<std::string, std::string> resolutionOf(const std::string& sessionID, const std::string& requestID,
                                                bool allows) {
  return {{"nativeSessionRef", sessionID},
          {"requestId", requestID},
          {"decision", allows ? "allow" : "deny"},
          {"scope", "once"}};
}

}  // namespace

bool ClaudeEvent::isLast() const {
  return type == "error" || (type == "status" && runtime::isTerminalRuntimeStatus(claude::canonicalStatus(status)));
}

Result<std::unique_ptr<ClaudeHelper>> ClaudeHelper::start(const Command& command, AgentProcess::Log log) {
  std::unique_ptr<ClaudeHelper> helper(new ClaudeHelper);
  helper->process_ = TRY(AgentProcess::start(command, "managed Claude helper", std::move(log)));
  auto* self = helper.get();
  self->process_->listen({[self](std::string_view line) { return self->onLine(line); }, [self] { self->failTurns(); }});
  return helper;
}

Result<> ClaudeHelper::onLine(std::string_view text) {
  auto line = TRY(json::decode<Line>(text));
  line.event.sessionID = line.sessionID;
  if (line.type == "event") dispatch(line.turn, line.event);
  if (line.type == "response") process_->answer(line.id, resultOf(line));
  return {};
}

void ClaudeHelper::dispatch(const std::string& turn, const ClaudeEvent& event) {
  std::shared_ptr<const OnEvent> onEvent;
  {
    std::lock_guard lock(mutex_);
    auto found = turns_.find(turn);
    if (found == turns_.end()) return;
    onEvent = found->second;
    if (event.isLast()) turns_.erase(found);
  }
  (*onEvent)(event);
}

void ClaudeHelper::failTurns() {
  std::unique_lock lock(mutex_);
  auto turns = std::exchange(turns_, {});
  lock.unlock();
  for (const auto& [turn, onEvent] : turns) (*onEvent)({.type = "error"});
}

Result<std::string> ClaudeHelper::call(const Context& context, std::string op, Members members) {
  auto id = newID();
  members["op"] = std::move(op);
  members["id"] = id;
  return process_->ask(context, id, json::encode(members));
}

Result<ClaudeHelperInfo> ClaudeHelper::describe(const Context& context) {
  auto info = TRY(call(context, "describe", {}));
  return json::decode<ClaudeHelperInfo>(info);
}

Result<std::string> ClaudeHelper::begin(const Context& context, ClaudeTurnRequest request, OnEvent onEvent) {
  bool isStructured = request.profile == "structured";
  request.op = request.sessionID.empty() ? "start" : "resume";
  request.id = newID();
  request.segmentID += "#" + request.id;  // there may be an earlier turn of the segment that nobody waited for
  request.settings = claudeSettings(isStructured ? Secrets::hidden : Secrets::asked, request.askedTools);
  request.variables = claudeVariables();
  request.variables[claudeStaysInFolder] = "1";
  if (!isStructured) {
    request.instructions = text::trimmed(request.instructions + "\n\n" + claudeStaysInFolderWords +
                                         environmentInstructions(request.workingDirectory));
  }
  {
    std::lock_guard lock(mutex_);
    turns_[request.segmentID] = std::make_shared<OnEvent>(std::move(onEvent));
  }
  auto answers = std::make_shared<Queue<Result<std::string>>>(1);
  process_->ask(request.id, json::encode(request), [this, answers](Result<std::string> sessionID) {
    if (!answers->offer(sessionID) && sessionID) send("stop", {{"nativeSessionRef", *sessionID}});
  });
  auto answer = answers->pop(context);
  if (answer && *answer) return std::move(*answer);
  {
    std::lock_guard lock(mutex_);
    turns_.erase(request.segmentID);
  }
  if (answer) return fail(answer->error());
  answers->close();
  auto late = answers->poll();
  if (late && *late) send("stop", {{"nativeSessionRef", **late}});
  if (!request.sessionID.empty()) send("stop", {{"nativeSessionRef", request.sessionID}});
  return fail(context.cause());
}

// Without waiting for the answer.
void ClaudeHelper::send(std::string op, Members members) {
  auto id = newID();
  members["op"] = std::move(op);
  members["id"] = id;
  process_->ask(id, json::encode(members), [](auto&&) {});
}

Result<> ClaudeHelper::run(const Context& context, std::string op, Members members) {
  TRY(call(context, std::move(op), std::move(members)));
  return {};
}

Result<> ClaudeHelper::steer(const Context& context, const std::string& sessionID, const std::string& message) {
  return run(context, "steer", {{"nativeSessionRef", sessionID}, {"message", message}});
}

Result<> ClaudeHelper::interrupt(const Context& context, const std::string& sessionID) {
  return run(context, "interrupt", {{"nativeSessionRef", sessionID}});
}

Result<> ClaudeHelper::resolvePermission(const Context& context, const std::string& sessionID,
                                         const std::string& requestID, bool allows) {
  return run(context, "permission.resolve", resolutionOf(sessionID, requestID, allows));
}

void ClaudeHelper::decidePermission(const std::string& sessionID, const std::string& requestID, bool allows,
                                    const std::string& reason) {
  auto resolution = resolutionOf(sessionID, requestID, allows);
  resolution["message"] = reason;
  send("permission.resolve", std::move(resolution));
}

Result<> ClaudeHelper::resolveQuestion(const Context& context, const std::string& sessionID,
                                       const std::string& requestID, const std::string& answer) {
  return run(context, "question.resolve",
             {{"nativeSessionRef", sessionID}, {"requestId", requestID}, {"answer", answer}});
}

Result<> ClaudeHelper::stop(const Context& context, const std::string& sessionID) {
  return run(context, "stop", {{"nativeSessionRef", sessionID}});
}

}  // namespace pelora::agents
