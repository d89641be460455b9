#pragma once

#include <memory>
#include <optional>
#include <string>

#include "agents/access/broker.h"
#include "agents/access/model_gateway.h"
#include "agents/access/model_service.h"
#include "agents/access/subscription.h"
#include "agents/chat/chat_prompt.h"
#include "agents/chat/chat_sessions.h"
#include "agents/chat/turn_watch.h"
#include "agents/cli/launcher.h"
#include "chat/answers.h"
#include "chat/builder_tools.h"
#include "chat/skills.h"

namespace pelora::wiki {
class Wiki;
}

namespace pelora::agents {

class AgentListener;
struct ProgramCall;

// What all chats stand on.
struct ChatGround {
  Bridge& bridge;
  Launcher& launcher;
  Broker& broker;
  ModelGateway& gateway;
  wiki::Wiki& wiki;
  chat::Skills& skills;
  chat::Answers& answers;
  chat::BuilderTools& builder;
  const WatchTimes times;
  ChatSessions sessions = {};
};

// What an agent shall answer, and what it needs for that.
struct ChatOrder {
  AgentChatRequest request;  // as checked
  Account account;
  std::string conversationID;
  fs::path folder;  // in which the agent works
  ModelService service;
  SubscriptionEnvironment subscription;
};

// One turn of a chat, from the prompt to the stored answer.
class ChatTurn {
 public:
  // `context` ends when the turn is stopped. Those who watch it attach to the generation.
  ChatTurn(ChatGround& ground, const Context& context, std::shared_ptr<Generation> generation, ChatOrder order)
      : ground_(ground), context_(context), generation_(std::move(generation)), order_(std::move(order)) {}

  void run();  // returns when all is done

 private:
  struct Ending;

  Ending askAgent();
  Known takeUpSession();
  Result<std::vector<fs::path>> writePictures(bool resumed);
  Ending couldNotStart(const Error& error) const;
  Ending carryOut(ProgramCall& call);
  Ending judge(const std::optional<Error>& error, bool stalled, bool lostSession, const AgentListener& agent) const;
  Variables variables() const;
  bool remembers() const;
  void logPrompt(const CLIChatPromptDiagnostics& prompt, bool resumed) const;

  ChatGround& ground_;
  const Context context_;
  const std::shared_ptr<Generation> generation_;
  ChatOrder order_;
  std::string toolNonce_;
  ChatSession session_;  // in which the agent answers
  std::optional<TemporaryFolder> pictures_;
};

}  // namespace pelora::agents
