#pragma once

#include <string>
#include <string_view>

namespace pelora {

// What another program or the service says about a failure, for logs and pages: without secrets and places of
// this machine, and of at most 1000 bytes.
std::string sanitizeManagedDiagnostic(std::string_view text);

}  // namespace pelora
