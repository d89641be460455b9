#pragma once

#include <string>
#include <string_view>

#include "bridge/cloud.h"

namespace pelora::chat {

// A call to the service for somebody who builds there: a site, a design system, a video. Any answer is a success.
//   auto reply = TRY(localBuilderRequest(bridge, context, "POST", "/chat/…", json::encode(call)));
//   if (reply.status != 200) return fail(bridgeAPIProblemError("local tool invocation", reply));
Result<http::ClientResponse> localBuilderRequest(Bridge& bridge, const Context& context, std::string_view method,
                                                 std::string_view path, std::string body = {});

// The same for a call that has to succeed: gives the JSON of the answer. `action` names the call in the error, which is
// errors::denied when the user may not do it.
Result<std::string> localBuilderAnswer(Bridge& bridge, const Context& context, std::string_view action,
                                       std::string_view method, std::string_view path, std::string body = {});

// The answer to a change. When it was lost or took too long, the error says that the change may stand: an agent would
// make it again.
Result<http::ClientResponse> orMayBeDone(Result<http::ClientResponse> answer);

// The error for a call that the service refused, with its reason; for its own faults (5xx) only with the status.
Error bridgeAPIProblemError(std::string_view action, const http::ClientResponse& reply);

}  // namespace pelora::chat
