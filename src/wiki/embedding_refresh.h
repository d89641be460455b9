#pragma once

#include <string>

#include "wiki/document_cache.h"
#include "wiki/embedding_server.h"

namespace pelora::wiki {

// Gives each of the account's documents a vector of that model, unless it has one. The server is
// started only when there is something to do.
Result<> refreshVectors(Database& database, const Context& context, const Account& account, EmbeddingServer& server,
                        const std::string& model);

}  // namespace pelora::wiki
