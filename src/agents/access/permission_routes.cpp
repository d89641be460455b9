#include "agents/access/broker.h"
#include "agents/access/permission_tools.h"
#include "bridge/daemon_calls.h"
#include "bridge/generations.h"
#include "http/origins.h"
#include "http/replies.h"

namespace pelora::agents {

namespace {

struct DecisionBody {
  std::string reqID, verdict, scope, answer;
  ToolInput updatedInput;

  void members(auto&& json) {
    json("ReqID", reqID);
    json("Verdict", verdict);
    json("Scope", scope);
    json("Answer", answer);
    json("UpdatedInput", updatedInput);
  }
};

// An agent's tool asks, and waits for the answer to this request.
void handlePermissionRequest(http::Request& request, http::ResponseWriter& reply, Bridge& bridge, Broker& broker,
                             const Broker::WhoAsks& whoAsks) {
  auto body = http::readJSON<PermissionRequestBody>(request);
  if (!body) return http::writeError(reply, 400, "bad JSON: " + body.error().text());
  auto runID = text::trimmed(body->runID), conversation = text::trimmed(body->conversationID);
  auto run = whoAsks && !runID.empty() ? whoAsks(runID) : std::nullopt;
  auto key = conversation.empty() ? runID : conversation;
  auto asker = run ? *run : Asker{.genKey = key, .sessionKey = key};
  if (asker.account == Account()) asker.account = accountOfCaller(request, bridge);
  auto generation = bridge.generations().get(asker.account, asker.genKey);
  bool seen = generation && !generation->isDone(), isQuestion = body->kind == "clarification";
  bridge.diagf("permission_request kind={} run_correlated={} conversation_correlated={} generation_found={}",
               text::quote(body->kind.empty() ? "permission" : body->kind), !runID.empty(), !conversation.empty(),
               seen);
  if (!run && !seen) {
    return http::writeJSON(reply, 200, PermissionDecision{.reason = nobodyIsAsked});
  }
  http::writeJSON(reply, 200,
                  isQuestion ? broker.askUser(request.context, asker, body->question, body->options)
                             : broker.ask(request.context, asker, body->toolName, body->toolInput));
}

void handleDecision(http::Request& request, http::ResponseWriter& reply, Broker& broker) {
  auto body = http::readJSON<DecisionBody>(request);
  if (!body) return http::writeError(reply, 400, "bad JSON: " + body.error().text());
  auto word = [](std::string_view text) { return text::lower(text::trim(text)); };
  PermissionDecision decision{.verdict = word(body->verdict),
                              .scope = word(body->scope),
                              .answer = std::move(body->answer),
                              .updatedInput = std::move(body->updatedInput)};
  if (decision.verdict != "allow" && decision.verdict != "deny") {
    return http::writeError(reply, 400, "verdict must be allow or deny");
  }
  if (!broker.resolve(text::trim(body->reqID), std::move(decision))) {
    return http::writeError(
        reply, 404, "no pending request with that id (it may have been answered, timed out, or the run stopped)");
  }
  http::writeOK(reply);
}

}  // namespace

Room Broker::room(WhoAsks whoAsks) {
  Room room;
  auto ask = [this, whoAsks = std::move(whoAsks)](http::Request& request, http::ResponseWriter& reply) {
    handlePermissionRequest(request, reply, bridge_, *this, whoAsks);
  };
  room.answer("/internal/permission-request", http::until(bridge_.shutdownRequested(), fromOwnProcess(ask)));
  auto decide = http::only("POST", http::with(handleDecision, *this));
  room.answer("/code-agent/permission-decision",
              http::from(http::permissionOriginAllowed, http::RefusalForm::text, decide));
  return room;
}

}  // namespace pelora::agents
