#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "agents/adapters/answer_assembly.h"
#include "agents/adapters/json_rpc_process.h"
#include "agents/adapters/provider_turn.h"
#include "agents/adapters/waiting_requests.h"
#include "base/json_at.h"

namespace pelora::agents {

// The parameters that codex's notifications and requests have in common. Each has some of them.
struct CodexNews {
  std::string threadID, conversationID, turnID, itemID, delta, message;
  json::Raw item, turn;

  std::string idOfTurn() const { return turnID.empty() ? json::at(turn.text, "id") : turnID; }

  void members(auto&& json) {
    json("threadId", threadID);
    json("conversationId", conversationID);
    json("turnId", turnID);
    json("itemId", itemID);
    json("delta", delta);
    json("message", message);
    json("item", item);
    json("turn", turn);
  }
};

// One turn of a codex thread, with the sub-agents that it starts. What codex tells about it becomes events, and what
// it asks waits here for the user's answer. Any thread may call; onMessage() and bind() are for the one that reads.
class CodexTurn : public ProviderTurn {
 public:
  // `resumed`: the thread may still tell about earlier turns. `diagnostic` takes lines for the log.
  CodexTurn(const Context& context, JSONRPCProcess& codex, const runtime::ExecutionRequest& request,
            std::string threadID, bool resumed, AgentProcess::Log diagnostic, std::shared_ptr<Approvals> approvals);

  // Before a turn is `over`, these end in this order. Nobody waits for them in one that fails or is stopped early.
  const Event named = Event::atLatestWith(over);  // codex has given it a name, which bind() tells
  const Event started =
      Event::atLatestWith(over);  // codex has begun: from then on the turn can be steered and interrupted

  bool concerns(const CodexNews& news) const;

  // News and requests are kept until bind() tells which turn of the thread this is.
  void onMessage(const RPCMessage& message, const CodexNews& news);
  void bind(const std::string& turnID);

  Result<> steer(const Context& context, const std::string& input) override;
  Result<> interrupt(const Context& context) override;
  Result<> stop(const Context& context) override;
  Result<> resolveApproval(const Context& context, const runtime::ApprovalResolution& resolution) override;
  Result<> resolveQuestion(const Context& context, const runtime::QuestionResolution& resolution) override;

  // Tells codex to stop. Succeeds when it has, or had done so already.
  Result<> halt(const Context& context);

  // How the turn ended. Only the first of these counts.
  void endAsReported(const json::Raw& turn);  // by codex
  void endFailed(std::string_view why);
  void endInterrupted();
  void endSilently();

  // Asks codex whether the turn has ended without a word.
  void reconcile();

  // Ends what the turn has left running: sub-agents, commands, tool servers. The thread goes from codex's memory.
  void cleanUp();

 private:
  struct Request {
    json::Raw id, permissions = {};
    std::string what = {};  // the action, or the question
    bool ofToolServer = false;
    std::string questionID = {};
    std::vector<runtime::QuestionOption> options = {};
    runtime::AskedCall call = {};  // that waits for the user's word
  };
  struct ServerCall {
    std::string server, tool;
  };
  struct Patch {
    std::vector<std::string> files;
    bool deletes = false;  // some of them
  };

  std::string turnID() const;
  bool isOfAnotherTurn(const RPCMessage& message, const CodexNews& news) const;
  bool isOfSubAgent(const CodexNews& news) const { return !news.threadID.empty() && news.threadID != sessionID; }
  void begin(const std::string& turnID);
  void end(std::string_view status, std::string_view error);

  void translate(const RPCMessage& message, const CodexNews& news);
  void onSubAgent(const RPCMessage& message, const CodexNews& news);
  void addSubAgent(const std::string& threadID);
  void onItem(const json::Raw& item, bool completed);
  void trackTool(const std::string& itemID, bool runs);
  void onError(const json::Raw& parameters);
  void emitError(std::string_view message, std::string_view code = "provider");

  void onRequest(const RPCMessage& message);
  void askQuestion(const RPCMessage& message);
  bool askApproval(const RPCMessage& message);  // these two: false when nobody can answer it
  bool askForToolServer(const RPCMessage& message);
  void ask(const RPCMessage& message, Request request, runtime::ApprovalEvent approval);
  Result<> answer(const Request& request, std::string_view decision);

  JSONRPCProcess& codex_;
  const bool resumed_;
  const AgentProcess::Log diagnostic_;
  std::atomic<bool> ended_ = false;         // shortly before `over`, while the outcome is told
  std::atomic<bool> interrupting_ = false;  // codex has been asked to stop, so a failure counts as that
  WaitingRequests<Request> waiting_{over, "Codex interaction request is not pending"};

  // For the thread that reads.
  bool bound_ = false;
  std::vector<std::pair<RPCMessage, CodexNews>> early_;
  std::map<std::string, Patch> patches_;           // by item
  std::map<std::string, ServerCall> serverCalls_;  // of tools, while they run; by item

  const Event toolsDone_;     // the last tool, if that ends after the turn
  mutable std::mutex mutex_;  // for what follows
  std::string turnID_, lastError_;
  std::set<std::string> runningTools_;
  std::map<std::string, std::string> subAgents_;  // the turn that each thread is at; empty when it has done
  AnswerAssembly answer_;
};

}  // namespace pelora::agents
