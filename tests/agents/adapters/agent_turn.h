#pragma once

#include <optional>

#include "agents/access/agent_facts.h"
#include "fakes/need.h"
#include "fakes/patience.h"
#include "fakes/scripted_agent.h"
#include "runtime/protocol/adapter.h"

namespace pelora::agents {

using fakes::patience;

// A turn that an adapter has done by a scripted agent.
class AgentTurn : public testing::Test {
 protected:
  static runtime::ProviderInstance instanceOf(const std::string& provider) {
    return {.id = provider + "-desktop",
            .provider = provider,
            .label = provider,
            .runnerID = "runner",
            .location = "desktop",
            .capabilities = factsOf(provider).capabilities,
            .health = {.state = "ready", .checkedAt = Time::now()}};
  }

  runtime::SessionHandle begun(runtime::SessionHandle session) {
    events = session.events;
    turn = session.turn;
    return session;
  }

  // Up to the first that begins so, or all.
  std::vector<std::string> told(std::string_view last = "none") {
    std::vector<std::string> summaries;
    while (auto event = events->pop(patience())) {
      summaries.push_back(summary(*event));
      if (summaries.back().starts_with(last)) break;
    }
    return summaries;
  }

  // The parameters of the first such message.
  json::Value sent(std::string_view method) const {
    for (const auto& message : agent->heard()) {
      if (message.value("method", "") == method) return message["params"];
    }
    return {};
  }

  // What the agent got for its own requests, in order: results, and the codes of errors.
  std::vector<std::string> answers() const {
    std::vector<std::string> all;
    for (const auto& message : agent->heard()) {
      if (message.contains("result")) all.push_back(message["result"].dump());
      if (message.contains("error")) all.push_back(message["error"]["code"].dump());
    }
    return all;
  }

  runtime::ExecutionRequest request{.requestID = "request",
                                    .tenantID = 1,
                                    .userID = 1,
                                    .logicalConversationID = "talk",
                                    .segmentID = "seg",
                                    .providerInstanceID = "desktop",
                                    .runnerID = "runner",
                                    .workingDirectory = "/home/ann/app",
                                    .profile = "chat",
                                    .permissionPosture = "auto",
                                    .input = "hi"};
  std::optional<fakes::ScriptedAgent> agent;
  Context life;
  std::shared_ptr<runtime::EventQueue> events;
  std::shared_ptr<runtime::RunningTurn> turn;

 private:
  static std::string summary(const runtime::EventEnvelope& event) {
    const auto& data = event.data;
    auto text = event.kind + " " + data.text + data.summary + data.status + data.message;
    if (data.code == runtime::refusedByModel) text += " (refused)";
    if (data.tool) text += fmt::format("{}: {} {}", data.tool->name, data.tool->command, data.tool->result);
    if (data.approval) {
      const auto& [id, action, reason, command, folder, supportsSession, decision, scope, call] = *data.approval;
      text += fmt::format("{} {}: {}{}{}", id, action, command, folder, decision);
    }
    if (data.question) {
      text += fmt::format("{} {}{}", data.question->requestID, data.question->prompt, data.question->answer);
    }
    if (data.usage) text += fmt::format("{} of {}", data.usage->contextInputTokens, data.usage->contextMaxTokens);
    return text;
  }
};

}  // namespace pelora::agents
