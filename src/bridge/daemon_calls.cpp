#include "bridge/daemon_calls.h"

#include "base/secrets.h"
#include "bridge/process_context.h"
#include "http/peer_owners.h"
#include "http/replies.h"

namespace pelora {

namespace {

constexpr auto secretHeader = "X-Pelora-Internal-Secret";
constexpr auto accountHeader = "X-Pelora-Account";

struct Caller {
  Account account;

  // Serves json::encode() in callDaemon() and json::decode() in accountOfCaller() alike, so both
  // ends use the same keys.
  void members(auto&& json) {
    json("service", account.service);
    json("tenantId", account.tenantID);
    json("userId", account.userID);
  }
};

Result<std::string> addressOf(Bridge& bridge, std::string_view path) {
  bridge.configuration().refresh();  // the daemon may have started again, on another port
  auto port = bridge.config()->bridgePort;
  if (port == 0) return fail(noDaemon, "no daemon has run yet");
  // This has to come before the request is sent, since callDaemon() hands the secret to whoever
  // listens on that port.
  if (!http::isOurPort(std::uint16_t(port))) {
    return fail("the daemon has left port {}", port);  // another user's program may be there
  }
  return fmt::format("http://127.0.0.1:{}{}", port, path);
}

}  // namespace

Result<http::ClientResponse> callDaemon(Bridge& bridge, const Context& context, std::string_view path,
                                        std::string body) {
  auto address = TRY(addressOf(bridge, path));
  http::ClientRequest call{.method = "POST",
                           .url = std::move(address),
                           .headers = {{"Content-Type", "application/json"}, {secretHeader, internalLoopbackSecret()}},
                           .body = std::move(body)};
  if (!bridge.onlyFor().isNobody()) call.headers.set(accountHeader, json::encode(Caller{bridge.onlyFor()}));
  return http::fetch(context, call);
}

Result<http::ClientResponse> askDaemon(Bridge& bridge, const Context& context, std::string_view path) {
  auto address = TRY(addressOf(bridge, path));
  return http::fetch(context, {.method = "GET", .url = std::move(address)});
}

Account accountOfCaller(const http::Request& request, Bridge& bridge) {
  // A header that can't be decoded counts like an empty Caller, so the call goes on under the
  // account signed in here.
  auto named = json::decode<Caller>(request.headers.get(accountHeader)).value_or(Caller()).account;
  return named.isNobody() ? accountOf(*bridge.config()) : named;
}

http::Handler fromOwnProcess(http::Handler handler) {
  return [handler = std::move(handler)](http::Request& request, http::ResponseWriter& reply) {
    if (request.method != "POST") return http::writeText(reply, 405, "method not allowed");
    auto secret = text::trim(request.headers.get(secretHeader));
    if (!sameSecret(secret, internalLoopbackSecret())) return http::writeText(reply, 403, "forbidden");
    handler(request, reply);
  };
}

}  // namespace pelora
