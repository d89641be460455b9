#pragma once

#include <string>

#include "wiki/document_cache.h"
#include "wiki/embedding_server.h"
#include "wiki/vector_memory.h"

namespace pelora::wiki {

// Gives each of the account's documents a vector of that model, unless it has one. The server is
// started only when there is something to do. `memory` learns of each new one.
Result<> refreshVectors(Database& database, const Context& context, const Account& account, EmbeddingServer& server,
                        const std::string& model, VectorMemory& memory);

}  // namespace pelora::wiki
