#pragma once

#include "bridge/database.h"

namespace pelora::wiki {

// The tables of the offline wiki, and those small ones that the rooms above share with the
// synchronisation.
Database::Schema schema();

}  // namespace pelora::wiki
