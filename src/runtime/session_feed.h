#pragma once

#include "http/message.h"
#include "runtime/store.h"

// What clients see of a session: what is stored, and then what comes, each event once and in order, and a last frame
// once nothing can follow. A client that was cut off gets the rest by asking again.
namespace pelora::runtime {

// Of one turn, from its beginning on.
Result<> streamTurn(const Context& context, http::ResponseWriter& reply, Store& store, const Account& account,
                    const std::string& sessionID, const Turn& turn);

// Of all turns, above the sequence `after`, until none runs.
Result<> streamSession(const Context& context, http::ResponseWriter& reply, Store& store, const Account& account,
                       const std::string& sessionID, std::uint64_t after);

}  // namespace pelora::runtime
