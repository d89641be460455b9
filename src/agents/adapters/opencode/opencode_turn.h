#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "agents/adapters/agent_adapter.h"
#include "agents/adapters/answer_assembly.h"
#include "agents/adapters/opencode/opencode_transcript.h"
#include "agents/adapters/provider_turn.h"
#include "agents/adapters/stall_watch.h"
#include "agents/adapters/waiting_requests.h"

namespace pelora::agents {

// One turn: a prompt to a session of OpenCode's server, and what happens until it is answered. What the server tells
// becomes events, and what OpenCode asks waits here for the user's answer. Any thread may call.
class OpencodeTurn : public ProviderTurn {
 public:
  OpencodeTurn(const Context& context, const runtime::ExecutionRequest& request, OpencodeClient client,
               std::string sessionID, std::shared_ptr<Approvals> approvals, Duration longestSilence);

  // Until the turn ends, but for close().
  void run(const AdapterOptions& options);

  // When this fails, the server has refused, and the turn goes on.
  Result<> stop(const Context& context) override;
  Result<> interrupt(const Context& context) override;
  Result<> steer(const Context& context, const std::string& input) override;
  Result<> resolveApproval(const Context& context, const runtime::ApprovalResolution& resolution) override;
  Result<> resolveQuestion(const Context& context, const runtime::QuestionResolution& resolution) override;

 private:
  using Properties = opencode::Properties;

  // Something that OpenCode waits for.
  struct Asked {
    std::string requestID;  // as its server calls it
    std::string sessionID;  // a sub-agent asks in a session of its own
    std::string action = {};
    runtime::AskedCall call = {};
    std::string command = {};  // that needs the permission, with its call; a command may need several
    std::vector<runtime::QuestionEvent> questions = {};  // as OpenCode knows them; the user gets one after the other
    std::vector<std::string> answers = {};
  };
  struct Usage {
    std::int64_t input = 0, output = 0, cached = 0, costMicros = 0;
    bool operator==(const Usage&) const = default;
  };

  bool isOver() const { return over.isSet() || life.ended(); }
  OpencodePrompt promptWith(std::string text) const;
  static Result<> sanitized(const Result<>& sent);

  // How the turn ended: with the answer to its prompt, or without one.
  void finish(std::string_view reply);
  void finishFailed(const Error& error);

  // Something that happened on the server, perhaps in a session that is none of ours.
  Result<> translate(const OpencodeEvent& event);
  void dispatch(const OpencodeEvent& event);
  void onError(const Properties& event);
  void onStatus(const Properties& event);
  void onMessage(const Properties& event);
  void onPart(const Properties& event);
  void emitTool(const opencode::Part& part);
  void emitUsage(const opencode::Info& message);
  void emitStatus(std::string_view status);
  void emitProgress(std::string_view summary);

  void onPermission(const Properties& event);
  void onQuestion(const Properties& event);
  void onReplied(const Properties& event);
  bool isDecided(const Asked& asked, runtime::ApprovalEvent& approval) const;
  void askNext(Asked asked);
  void emitQuestion(std::string_view kind, runtime::QuestionEvent question);

  const OpencodeClient client_;
  const Time begun_ = Time::now();
  StallWatch watch_;
  WaitingRequests<Asked> waiting_{over, "OpenCode request is not pending for this session"};

  // For the thread that listens.
  OpencodeTranscript transcript_{sessionID};
  AnswerAssembly answer_;
  std::set<std::string> startedTools_;
  std::map<std::string, Usage> usage_;  // by message
  std::string status_;

  std::atomic<int> steered_ = 0;  // messages that were sent to the running turn

  mutable std::mutex mutex_;
  std::set<std::string> allowedCommands_;  // by the user, once
};

// A failure of the client, as it is told to the user.
Error opencodeError(const Error& error);

// Why the server, or the provider of its model, refuses to work with this HTTP status, as it is told to the user.
std::string opencodeRefusal(int status, std::string_view otherwise);

}  // namespace pelora::agents
