#pragma once

#include "bridge/database.h"

// The full-text index of the documents. One that was damaged has been emptied; it gets them back from here, the last
// ones first, while others go on writing.
namespace pelora::wiki {

Result<bool> hasAllDocuments(Database& database, const Context& context);
Result<> refillSearch(Database& database, const Context& context);

}  // namespace pelora::wiki
