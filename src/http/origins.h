#pragma once

#include <string_view>

// Which pages may call the bridge. An Origin is compared trimmed and in lower case, as a whole.
namespace pelora::http {

// | check                       | no Origin | the service's web application | the shell's pages, port 3001 |
// | terminalOriginAllowed       | yes       | yes                           | yes                          |
// | permissionOriginAllowed     | no        | yes                           | yes                          |
// | desktopSetupOriginAllowed   | no        | no                            | yes                          |
bool terminalOriginAllowed(std::string_view origin);
bool permissionOriginAllowed(std::string_view origin);
bool desktopSetupOriginAllowed(std::string_view origin);

// Port 3001 counts only for those who develop the web application: other people run other things there.
bool developmentPageAllowed();

// For WebSocket handshakes: none, the request's own host, or the host of one of these pages.
bool webSocketOriginAllowed(std::string_view origin, std::string_view requestHost);

// A name or address of this machine itself, with or without a port.
bool isLoopbackHost(std::string_view host);

}  // namespace pelora::http
