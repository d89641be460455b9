#include "chat/builder_cloud.h"

#include "bridge/diagnostic_text.h"

namespace pelora::chat {

Result<http::ClientResponse> localBuilderRequest(Bridge& bridge, const Context& context, std::string_view method,
                                                 std::string_view path, std::string body) {
  auto session = signedIn(bridge);
  if (!session) return fail("Pelora desktop is not signed in");
  auto request = session->post(path, std::move(body), 45s);
  request.method = method;
  auto answer = session->fetch(context, request);
  return method == "GET" ? answer : orMayBeDone(std::move(answer));
}

Result<std::string> localBuilderAnswer(Bridge& bridge, const Context& context, std::string_view action,
                                       std::string_view method, std::string_view path, std::string body) {
  auto reply = TRY(localBuilderRequest(bridge, context, method, path, std::move(body)));
  if (reply.succeeded()) {
    TRY_IN(action, checkReply(reply));
    return std::move(reply.body);
  }
  auto problem = bridgeAPIProblemError(action, reply);
  return fail(reply.status == 403 ? Error(problem.text(), errors::denied) : problem);
}

Result<http::ClientResponse> orMayBeDone(Result<http::ClientResponse> answer) {
  constexpr auto advice = "it may have been done all the same, so look before you try again";
  bool isOfProxy = answer && (answer->status == 502 || answer->status == 504);  // which has lost the service's
  if (isOfProxy) return fail(errors::unavailable, "HTTP {} - {}", answer->status, advice);
  if (answer || !(answer.error().is(errors::timedOut) || answer.error().is(errors::closed))) return answer;
  return fail(answer.error().kind(), "{} - {}", answer.error().text(), advice);
}

Error bridgeAPIProblemError(std::string_view action, const http::ClientResponse& reply) {
  auto failure = fmt::format("{} failed (HTTP {})", action, reply.status);
  auto reason = reply.status >= 500 ? "" : reasonOf(reply);
  return reason.empty() ? Error(failure) : Error(sanitizeManagedDiagnostic(reason)).in(failure);
}

}  // namespace pelora::chat
