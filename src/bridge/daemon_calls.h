#pragma once

#include <string>
#include <string_view>

#include "bridge/bridge.h"
#include "http/client.h"
#include "http/message.h"

// How an agent's MCP server, a process of its own, reaches the daemon, and how the daemon knows it.
namespace pelora {

inline constexpr ErrorKind noDaemon{"no daemon"};  // the configuration names none

// Posts `body`, a JSON text, to the daemon that the configuration names at this moment. Any answer is a success.
//   (void)callDaemon(bridge, Context().within(3s), "/internal/edit-proposal", json::encode(proposal));
Result<http::ClientResponse> callDaemon(Bridge& bridge, const Context& context, std::string_view path,
                                        std::string body);

// The same for a GET, without the secret that callDaemon() sends: for routes open to every program of this machine.
Result<http::ClientResponse> askDaemon(Bridge& bridge, const Context& context, std::string_view path);

// The account that a process works for which has called by callDaemon(): the one under which its agent began, else
// whoever is signed in now.
Account accountOfCaller(const http::Request& request, Bridge& bridge);

// `handler` for calls by callDaemon() alone. Others are answered with 405 "method not allowed" or 403 "forbidden".
http::Handler fromOwnProcess(http::Handler handler);

}  // namespace pelora
