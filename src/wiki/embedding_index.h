#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "bridge/bridge.h"
#include "http/routes.h"
#include "wiki/embedding_server.h"

// Finds documents by their meaning: a vector for each, made on this machine by the embedding model
// that the configuration names.
namespace pelora::wiki {

// To be called at start, by the daemon alone: other processes search by text only, or each would load
// a model of its own.
void useEmbeddingServer(Bridge& bridge, std::unique_ptr<EmbeddingServer> server);

// Brings the vectors up to date in the background. During a pass it asks for one more.
void scheduleLocalEmbeddingRefresh(Bridge& bridge);

// The row_ids of the documents that are nearest to `text` in their meaning, the best first. None while
// no model is warm; one is then started for the next time.
std::vector<std::int64_t> similarDocuments(Bridge& bridge, const Context& context, const std::string& text,
                                           std::size_t most, std::int64_t spaceID);

// /local-models/embedding: which model it is.
void registerEmbeddingRoutes(http::RouteTable& routes, Bridge& bridge);

}  // namespace pelora::wiki
