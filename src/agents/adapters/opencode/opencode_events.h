#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "agents/adapters/agent_event_stream.h"
#include "agents/adapters/opencode/opencode_hearing.h"
#include "agents/adapters/stall_watch.h"
#include "agents/adapters/waiting_requests.h"

namespace pelora::agents {

// Something that OpenCode waits for.
struct OpencodeAsked {
  std::string requestID;  // as its server calls it
  std::string sessionID;  // a sub-agent asks in a session of its own
  std::string action = {};
  runtime::AskedCall call = {};
  std::string command = {};  // that needs the permission, with its call; a command may need several
  std::vector<runtime::QuestionEvent> questions = {};  // as OpenCode knows them; the user gets one after the other
  std::vector<std::string> answers = {};
};

// What OpenCode's server tells of one turn, as events of the runtime. Only one thread at a time may use it; the
// requests and ask() are for any thread.
class OpencodeEvents {
 public:
  // Whether an action that OpenCode asks for has been decided without the user. Else the approval is ready to be shown.
  using Settle = std::function<bool(const OpencodeAsked& asked, runtime::ApprovalEvent& approval)>;

  // Each event is a sign of life for `watch`.
  OpencodeEvents(AgentEventStream& stream, const runtime::ExecutionRequest& request, std::string sessionID,
                 StallWatch& watch, Settle settle);

  void begin() { tellStatus("running"); }

  // Something that happened on the server, perhaps in a session that is none of ours.
  void translate(const OpencodeEvent& event);

  // The end of the turn: with the answer to its prompt, or without one.
  void finish(std::string_view reply);
  void fail(const Error& error);

  // Puts the first question to the user that has no answer yet.
  void ask(OpencodeAsked asked);
  void tellQuestion(std::string_view kind, runtime::QuestionEvent question);

  // Why the turn can't come to an end any more. For the thread that calls translate().
  const std::optional<Error>& hopeless() const { return hopeless_; }

  WaitingRequests<OpencodeAsked>& requests() { return requests_; }

 private:
  using Properties = opencode::Properties;
  struct Usage {
    std::int64_t input = 0, output = 0, cached = 0, costMicros = 0;
    bool operator==(const Usage&) const = default;
  };

  void hear(const OpencodeEvent& event);
  void hearError(const Properties& told);
  void hearStatus(const Properties& told);
  void hearRetry(const opencode::Status& status);
  void hearMessage(const Properties& told);
  void hearPart(const Properties& told);
  void hearPermission(const Properties& told);
  void hearQuestion(const Properties& told);
  void hearReplied(const Properties& told);

  void tellTool(const opencode::Part& part);
  void tellUsage(const opencode::Info& message);
  void tellStatus(std::string_view status);
  void tellProgress(std::string_view summary);

  AgentEventStream& stream_;
  const runtime::ExecutionRequest& request_;
  StallWatch& watch_;
  const Settle settle_;
  OpencodeHearing hearing_;
  WaitingRequests<OpencodeAsked> requests_;

  std::set<std::string> started_;       // tools
  std::map<std::string, Usage> usage_;  // by message
  std::string status_;
  Time firstFailed_;  // since when its provider fails to answer the model's last request
  std::optional<Error> hopeless_;
};

// Why the server, or the provider of its model, refuses to work with this HTTP status, as it is told to the user.
std::string tellOpencodeRefusal(int status, std::string_view otherwise);

}  // namespace pelora::agents
