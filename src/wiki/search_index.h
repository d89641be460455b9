#pragma once

#include "bridge/database.h"

// Prepares the full-text index of the documents for use, the last documents first, while others go on writing, or do the
// same. It is emptied when it was damaged, and lacks whom documents mention where an earlier release filled it.
namespace pelora::wiki {

Result<bool> isSearchPrepared(Database& database, const Context& context);
Result<> prepareSearch(Database& database, const Context& context);

}  // namespace pelora::wiki
