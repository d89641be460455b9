#pragma once

#include "agents/adapters/agent_event_stream.h"
#include "agents/adapters/approvals.h"
#include "base/json_at.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

// What the turns of all agents have in common. Any thread may call.
class ProviderTurn : public runtime::RunningTurn {
 public:
  ProviderTurn(const Context& context, runtime::ExecutionRequest asked, std::string session,
               AgentEventStream::EventID eventID, std::shared_ptr<Approvals> approvals)
      : request(std::move(asked)),
        sessionID(std::move(session)),
        life(context.child()),
        events(life, request, std::move(eventID)),
        approvals_(std::move(approvals)) {}

  const runtime::ExecutionRequest request;
  std::string sessionID;  // the agent's own name for the conversation; set before the turn is attended to
  const Context life;     // ends with whoever started the turn, at any time, and when it shall stop
  const Event over;       // the agent has done with it
  const Event closed;     // nothing of it is left

  AgentEventStream events;

  // The last step: the events end.
  void close() {
    over.set();  // also where the agent has told no end
    events.close();
    closed.set();
  }

 protected:
  // Tells what the user has decided about an action.
  void emitDecision(const std::string& action, const runtime::ApprovalResolution& resolution) {
    const auto& [requestID, decision, scope] = resolution;
    events.emit("approval.resolved",
                {.approval = runtime::ApprovalEvent{
                     .requestID = requestID, .action = action, .decision = decision, .scope = scope}});
  }

  // The same for an answer, in words.
  void emitAnswer(const std::string& requestID, const std::string& prompt, const std::string& answer) {
    events.emit("question.resolved",
                {.question = runtime::QuestionEvent{
                     .requestID = requestID, .prompt = prompt, .answer = runtime::sanitizeAsked(answer)}});
  }

  // A thought comes in pieces, and is whole when something else follows.
  void emitThought() {
    if (thought_.empty()) return;
    events.emit("reasoning.summary", {.summary = sanitizeAgentText(std::exchange(thought_, {}))});
  }

  // A plan as the agent tells it: each step with its text, and how far it is.
  void emitPlan(std::string_view explanation, const std::vector<json::Raw>& steps) {
    std::vector<std::string> lines{std::string(explanation)};
    for (const auto& [step] : steps) {
      auto text = firstNonBlank({json::at(step, "step"), json::at(step, "content"), json::at(step, "title")});
      auto status = firstNonBlank({json::at(step, "status"), "unknown"});
      if (!text.empty()) lines.push_back(fmt::format("[{}] {}", status, text));
    }
    events.emit("plan.updated", {.summary = runtime::sanitizeAsked(text::join(lines, "\n"))});
  }

  std::string thought_;  // for the thread that reads what the agent says

  const std::shared_ptr<Approvals> approvals_;
};

}  // namespace pelora::agents
