#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "agents/adapters/json_rpc_process.h"
#include "agents/adapters/provider_turn.h"
#include "agents/adapters/turn_needs.h"
#include "agents/adapters/waiting_requests.h"

namespace pelora::agents {

// One of the answers that Cursor offers for an approval.
struct CursorOption {
  std::string id, name;
  std::string kind;  // "allow_once", "reject_always", …

  void members(auto&& json) {
    json("optionId", id);
    json("name", name);
    json("kind", kind);
  }
};

// The id of the option that says what has been decided, for this once if Cursor offers that; empty when none does.
std::string chooseCursorOption(const std::vector<CursorOption>& options, std::string_view decision);

// Whether Cursor refuses to work until the user has signed in. Its program has to be started anew after that.
bool asksForSignIn(const Error& error);

// One prompt to a session of Cursor's. What Cursor tells about the session becomes events, and what it asks waits here
// for the user's answer. Any thread may call; onMessage() and knows() are for the one that reads.
class CursorTurn : public ProviderTurn, public std::enable_shared_from_this<CursorTurn> {
 public:
  // `folder` is where it works.
  CursorTurn(const Context& context, JSONRPCProcess& cursor, const runtime::ExecutionRequest& request,
             std::string sessionID, std::string folder, AgentEventStream::EventID eventID,
             std::shared_ptr<Approvals> approvals);

  bool refused = false;  // for want of a sign-in; to be read when it is over

  // Sends the request. Before that, Cursor repeats what was said in the session earlier: that becomes events, too, but
  // is no part of the answer.
  void prompt(const std::vector<TurnFile>& images);

  void onMessage(const RPCMessage& message);
  bool knows(const std::string& toolCallID) const { return toolNames_.contains(toolCallID); }

  Result<> steer(const Context& context, const std::string& input) override;
  Result<> interrupt(const Context& context) override;
  Result<> stop(const Context& context) override;
  Result<> resolveApproval(const Context& context, const runtime::ApprovalResolution& resolution) override;
  Result<> resolveQuestion(const Context& context, const runtime::QuestionResolution& resolution) override;

  // Cursor may pass over this before it has begun.
  void requestStop();

 private:
  // Questions that came as one request, and are answered as one.
  struct QuestionGroup {
    std::mutex mutex;
    std::size_t open = 0;
    std::map<std::string, std::string> answers;
  };
  struct Asked {
    json::Raw id;
    std::string what;
    std::vector<CursorOption> options = {};
    std::string questionID = {};
    std::vector<runtime::QuestionOption> answers = {};  // to choose from
    std::shared_ptr<QuestionGroup> group = {};
    runtime::AskedCall call = {};
  };

  void end(const Result<std::string>& reply);

  void onUpdate(const json::Raw& parameters);
  void onText(std::string text);
  void onTool(const std::string& callID, std::string name, std::string_view status, bool begins);

  bool onRequest(const RPCMessage& message);
  bool askApproval(const RPCMessage& message);
  bool askQuestions(const RPCMessage& message);
  bool acceptPlan(const RPCMessage& message);
  void declineAll();
  Result<> choose(const json::Raw& id, const std::string& option);

  JSONRPCProcess& cursor_;
  const std::string folder_;
  std::atomic<bool> prompted_ = false;
  WaitingRequests<Asked> waiting_{over, "Cursor interaction request is not pending for this session"};

  // For the thread that reads.
  std::map<std::string, std::string> toolNames_;  // by call
  std::string answer_;
  char last_ = '\n';    // of what has been said
  bool apart_ = false;  // what is said next begins a paragraph
};

}  // namespace pelora::agents
