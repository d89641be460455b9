#include "studio/toolchain/toolchain_routes.h"

namespace pelora::studio {

void addToolchainRoutes(Room&, Bridge&) {}  // not built yet

}  // namespace pelora::studio
