#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "wiki/document_cache.h"

namespace pelora::wiki {

// The documents that fit `query` best, of one space or of all (0). The query may use FTS5's syntax;
// one that it doesn't understand, or that finds nothing, is taken for a list of words of which any may
// match. Where a model server is warm, documents of a similar meaning are found too. The snippet shows
// the place that matched.
Result<std::vector<DocRow>> searchLocalHybrid(Bridge& bridge, const Context& context, const std::string& query,
                                              int limit, std::int64_t spaceID = 0);

// All words of more than one letter or digit, joined by OR; ASCII only. May be empty.
std::string sanitizeFTSQuery(std::string_view text);

}  // namespace pelora::wiki
