#pragma once

#include "runtime/store.h"

namespace pelora::runtime {

// Sends the service what it doesn't have yet of a session. Returns the sequence up to which it has everything. When it
// fails on the way, the next one goes on from there.
Result<std::uint64_t> syncSession(const Context& context, Bridge& bridge, Store& store, const Account& account,
                                  const std::string& sessionID);

}  // namespace pelora::runtime
