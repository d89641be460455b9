#pragma once

#include "bridge/room.h"
#include "http/replies.h"
#include "runtime/session_sync.h"
#include "runtime/turn_request.h"
#include "runtime/turn_runner.h"

namespace pelora::runtime {

// AI turns for the web application, by whatever models and agents there are: it admits sessions, has turns carried
// out, follows them, answers what they ask, and stops them. Any thread may call.
class Turns {
 public:
  Turns(Bridge& bridge, Store& store, Adapters& adapters, chat::BuilderTools& builder, wiki::Wiki& wiki,
        chat::Skills& skills, TurnRunner::Limits limits = {})
      : bridge_(bridge),
        store_(store),
        adapters_(adapters),
        wiki_(wiki),
        skills_(skills),
        synchronisation_(bridge, store),
        runner_(bridge, store, builder, limits) {}

  Room room();

  // Asks whether AI work may run, which the service may allow for weeks without a network. For each sign-in.
  void renewLeave(const Context& context);

 private:
  // A handler either answers or fails; the kind of its error gives the status.
  using Handler = Result<> (Turns::*)(const Account&, http::Request&, http::ResponseWriter&);
  http::Handler handler(Handler handle);

  Result<> admitSession(const Account& account, http::Request& request, http::ResponseWriter& reply);
  Result<> showSession(const Account& account, http::Request& request, http::ResponseWriter& reply);
  Result<> followSession(const Account& account, http::Request& request, http::ResponseWriter& reply);
  Result<> runTurn(const Account& account, http::Request& request, http::ResponseWriter& reply);
  Result<> checkFree(const Context& context, const Account& account, const std::string& sessionID,
                     const std::string& requestID);
  Result<> beginTurn(const Context& life, const Account& account, const std::string& sessionID, TurnBody body);
  Result<> sync(const Account& account, http::Request& request, http::ResponseWriter& reply);

  Result<> answerApproval(const Account& account, http::Request& request, http::ResponseWriter& reply);
  Result<> answerQuestion(const Account& account, http::Request& request, http::ResponseWriter& reply);
  Result<> steer(const Account& account, http::Request& request, http::ResponseWriter& reply);
  Result<> interrupt(const Account& account, http::Request& request, http::ResponseWriter& reply);
  Result<> stop(const Account& account, http::Request& request, http::ResponseWriter& reply);
  Result<LiveTurn> runningTurn(const Account& account, const http::Request& request);
  Result<std::vector<LiveTurn>> turnsOf(const Context& context, const Account& account, const std::string& sessionID);
  Result<> storeAnswer(const LiveTurn& turn, const PendingRequest& asked, const Result<>& handedOver, EventData answer);

  void recover(const Context& context);
  void continueTurn(const AbandonedTurn& abandoned, LiveTurns::Registration& registration);
  Result<OutcomeFinder> readOutcome(const Context& context, const AbandonedTurn& abandoned);
  Result<ExecutionRequest> requestToContinue(const AbandonedTurn& abandoned, const OutcomeFinder& told,
                                             LiveTurns::Registration& registration);

  Bridge& bridge_;
  Store& store_;
  Adapters& adapters_;
  wiki::Wiki& wiki_;
  chat::Skills& skills_;
  SessionSync synchronisation_;
  TurnRunner runner_;
  const Event leftTurnsAreLive_;  // the turns that an earlier bridge has left are in the list of live ones
};

// Why requests fail, beside the reasons of the store and the authorization.
inline constexpr ErrorKind conflict{"conflict"};  // no turn runs, or its provider can't do that
inline constexpr ErrorKind adapterFailed{"adapter failed"};

// The body of a request to these routes.
template <class T>
Result<T> readBody(const http::Request& request) {
  constexpr std::size_t longest = 4 << 20;
  auto body = http::readJSON<T>(request, longest);
  if (!body && body.error().is(errors::tooLarge)) return fail(errors::tooLarge, "This message is longer than 4 MB.");
  if (!body) return fail(badRequest, "bad JSON: {}", body.error().text());
  return body;
}

}  // namespace pelora::runtime
