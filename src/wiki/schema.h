#pragma once

#include "bridge/database.h"

namespace pelora::wiki {

// The tables of the offline wiki, and those small ones that the rooms above share with the
// synchronisation.
Database::Schema schema();

// Files of the first version lack what tells a delivered event from a pending one.
Result<> ensureRemoteAssistantTerminalOutboxColumns(Database::Transaction& transaction);

}  // namespace pelora::wiki
