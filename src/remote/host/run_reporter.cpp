#include "remote/host/run_reporter.h"

namespace pelora::remote {}  // namespace pelora::remote
