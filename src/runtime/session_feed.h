#pragma once

#include "http/message.h"
#include "runtime/store.h"

// Streams the events of a session to a client: those that are stored, then each new one, once and in order, and a last
// frame when no more can follow. A client that was cut off gets the rest by asking again.
namespace pelora::runtime {

// Of one turn, from its beginning on.
Result<> feedTurn(const Context& context, http::ResponseWriter& reply, Store& store, const Account& account,
                  const std::string& sessionID, const Turn& turn);

// Of all turns, above the sequence `after`, until none runs.
Result<> feedSession(const Context& context, http::ResponseWriter& reply, Store& store, const Account& account,
                     const std::string& sessionID, std::uint64_t after);

}  // namespace pelora::runtime
