/*
 * Bodies without effect: authorization succeeds whatever the arguments, syncSession returns
 * sequence 0 without a request, and addProviderRoutes leaves the room as it is.
 */
#include "runtime/execution_authorization.h"
#include "runtime/provider_routes.h"
#include "runtime/session_sync.h"
namespace pelora::runtime {
Result<> authorizeExecution(const Context&, Bridge&, const Account&, std::string_view) { return {}; }
Result<std::uint64_t> syncSession(const Context&, Bridge&, Store&, const Account&, const std::string&) { return 0; }
void addProviderRoutes(Room&, Bridge&, Store&, Adapters&, Duration) {}
}  // namespace pelora::runtime
