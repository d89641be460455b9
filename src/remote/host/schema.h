#pragma once

#include "bridge/database.h"

namespace pelora::remote {

// The outbox of assistants' answers, and the accepted commands.
Database::Schema schema();

}  // namespace pelora::remote
