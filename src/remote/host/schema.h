#pragma once

#include "bridge/database.h"

namespace pelora::remote {

// What waits here to be told to the service: answers of assistants, and how commands have ended.
Database::Schema schema();

}  // namespace pelora::remote
