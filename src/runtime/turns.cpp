#include "runtime/turns.h"

#include "bridge/diagnostic_text.h"
#include "http/origins.h"
#include "http/replies.h"
#include "runtime/execution_authorization.h"
#include "runtime/provider_routes.h"

namespace pelora::runtime {

namespace {

int statusOf(const Error& error) {
  const std::pair<const ErrorKind*, int> statuses[] = {
      {&badRequest, 400},          {&errors::signInExpired, 401}, {&notAuthorized, 403},    {&errors::notFound, 404},
      {&otherProvider, 409},       {&stillWorking, 409},          {&stoppedByUser, 409},    {&conflict, 409},
      {&authorizationFailed, 502}, {&adapterFailed, 502},         {&providerNotReady, 503}, {&serviceUnreachable, 503},
      {&errors::cancelled, 503},   {&errors::tooLarge, 413},
  };
  for (const auto& [kind, status] : statuses) {
    if (error.is(*kind)) return status;
  }
  return 500;
}

}  // namespace

Room Turns::room() {
  Room room;
  const std::tuple<std::string, std::string_view, Handler> routes[] = {
      {"", "POST", &Turns::admitSession},
      {"/{id}", "GET", &Turns::showSession},
      {"/{id}/events", "GET", &Turns::followSession},
      {"/{id}/turn", "POST", &Turns::runTurn},
      {"/{id}/sync", "POST", &Turns::sync},
      {"/{id}/approval", "POST", &Turns::answerApproval},
      {"/{id}/question", "POST", &Turns::answerQuestion},
      {"/{id}/steer", "POST", &Turns::steer},
      {"/{id}/interrupt", "POST", &Turns::interrupt},
      {"/{id}/stop", "POST", &Turns::stop},
  };
  for (const auto& [path, method, handle] : routes) {
    room.answer(method, "/ai-runtime/session" + path, handler(handle), {http::permissionOriginAllowed});
  }
  addProviderRoutes(room, bridge_, store_, adapters_);
  room.run("AI turns", [this](const Context& context) { recover(context); });
  room.run("leave for AI turns", [this](const Context& context) {
    do renewLeave(context);
    while (context.sleep(5min));
  });
  return room;
}

void Turns::renewLeave(const Context& context) {
  (void)authorizeExecution(context, bridge_, accountOf(*bridge_.config()), {}, 1min, 1min);
}

http::Handler Turns::handler(Handler handle) {
  auto answer = [this, handle](http::Request& request, http::ResponseWriter& reply) {
    const SignedInAs asker(sessionOf(*bridge_.config()));  // an agent may take its time to be ready
    auto account = SignedInAs::now()->account;
    bool known = account.tenantID != 0 && account.userID != 0;
    auto answered = known ? (this->*handle)(account, request, reply) : Result<>(needsSignIn());
    if (answered) return;
    http::writeError(reply, statusOf(answered.error()), sanitizeManagedDiagnostic(answered.error().text()));
  };
  return http::until(bridge_.shutdownRequested(), answer);
}

}  // namespace pelora::runtime
