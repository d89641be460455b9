#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "http/client.h"
#include "models/model_servers.h"

namespace pelora::models {

inline constexpr ErrorKind serverEnded{"server ended"};  // before its answer was complete

// Asks a language model for a chat completion. Any answer is a success. That of status 200 goes to `piece` as it
// arrives, and `caughtUp` is called whenever no more has arrived yet; of any other the reply has the beginning, for an
// error's text. Only the context limits the time, as the model may have to answer somebody else first.
Result<http::ClientResponse> postLLM(const Context& context, const Endpoint& server, std::string body,
                                     const std::function<Result<>(std::string_view bytes)>& piece,
                                     const std::function<void()>& caughtUp = {});

}  // namespace pelora::models
