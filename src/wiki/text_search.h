#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "wiki/document_cache.h"

namespace pelora::wiki {

// The documents of an account that fit `query` best by their words, of one space or of all (0). One with exactly this
// title comes first. No word has to be there, but in a large wiki those with all that matter hide the others. `note`
// tells in a sentence whether a mistyped word was taken for another.
Result<std::vector<DocRow>> searchTexts(Database& database, const Context& context, const Account& account,
                                        std::string_view query, int limit, std::int64_t spaceID,
                                        std::string* note = nullptr);

// The documents with these row_ids, in this order, as hits with the beginning of their texts.
Result<std::vector<DocRow>> readHits(Database& database, const Context& context, const std::vector<std::int64_t>& rows);

}  // namespace pelora::wiki
