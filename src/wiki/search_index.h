#pragma once

#include "bridge/database.h"

// Refills the full-text index of the documents, which is emptied when it was damaged: the last documents first, while
// others go on writing, or do the same.
namespace pelora::wiki {

Result<bool> hasAllDocuments(Database& database, const Context& context);
Result<> refillSearch(Database& database, const Context& context);

}  // namespace pelora::wiki
