#include "chat/builder_cloud.h"

#include "bridge/diagnostic_text.h"

namespace pelora::chat {

namespace {

struct Problem {
  std::string detail, error, message;

  void members(auto&& json) {
    json("detail", detail);
    json("error", error);
    json("message", message);
  }
};

constexpr std::size_t longestProblem = 16384;

}  // namespace

Result<http::ClientResponse> localBuilderRequest(Bridge& bridge, const Context& context, std::string_view method,
                                                 std::string_view path, std::string body) {
  auto session = signedIn(bridge);
  if (!session) return fail("Pelora desktop is not signed in");
  auto request = session->post(path, std::move(body), 45s);
  request.method = method;
  return session->fetch(context, request);
}

Error bridgeAPIProblemError(std::string_view action, const http::ClientResponse& reply) {
  auto failure = fmt::format("{} failed (HTTP {})", action, reply.status);
  if (reply.status >= 500 || reply.body.size() > longestProblem) return Error(failure);
  auto problem = json::decode<Problem>(reply.body).value_or(Problem());
  for (const auto& detail : {problem.detail, problem.error, problem.message}) {
    if (!text::isBlank(detail)) return Error(sanitizeManagedDiagnostic(detail)).in(failure);
  }
  return Error(failure);
}

}  // namespace pelora::chat
