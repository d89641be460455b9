// How long an agent waits for a permission that the rules decide, beside a request that is answered at once.

#include "agents/access/broker.h"
#include "agents/access/permission_tools.h"
#include "bridge/daemon_calls.h"
#include "fakes/bridge.h"
#include "http/server.h"
#include "measure.h"
#include "wiki/schema.h"

namespace pelora {
namespace {

constexpr int calls = 200;

// Rules of a service that has many.
std::string ruleset() {
  std::string rules;
  for (int i = 0; i < 200; ++i) {
    rules += fmt::format(R"({{"tools":["Bash"],"command":"\\bdeploy-{}\\s+(?:now|later)\\b","verdict":"deny"}},)", i);
  }
  return R"({"postures":{"auto":[)" + rules + R"({"verdict":"allow"}]}})";
}

int run() {
  fakes::TestBridge bridge({wiki::schema()});
  auto account = accountOf(*bridge->config());
  fakes::need(bridge->database().run(
      Context(), {"INSERT INTO permission_ruleset_cache (service, tenant_id, user_id, body) VALUES (?, ?, ?, ?)",
                  {account.service, account.tenantID, account.userID, ruleset()}}));
  agents::Broker broker(*bridge);
  auto room = broker.room([](auto) { return agents::Asker{.genKey = "run", .sessionKey = "run"}; });
  room.answer("/internal/nothing", fromOwnProcess([](auto& request, auto&) { (void)request.body(); }));
  http::RouteTable routes;
  for (const auto& route : room.routes) fakes::need(routes.add(route));
  http::Server daemon(http::guarded(routes));
  fakes::need(daemon.listen("127.0.0.1", 0));
  fakes::need(bridge->configuration().savePort(daemon.port()));

  auto ask = json::encode(agents::PermissionRequestBody{
      .runID = "run", .toolName = "Bash", .toolInput = {{"command", {R"("npm run build -- --verbose")"}}}});
  auto milliseconds = [&](std::string_view path) {
    auto start = Clock::now();
    for (int i = 0; i < calls; ++i) fakes::need(callDaemon(*bridge, Context(), path, ask));
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count() / calls;
  };
  auto measured = bench::alternate([&] { return milliseconds("/internal/nothing"); },
                                   [&] { return milliseconds("/internal/permission-request"); });
  bench::report("a permission decided by 200 rules", fmt::format("{:.2f} ms", measured.floor),
                fmt::format("{:.2f} ms", measured.reached), "under 1 ms", measured.reached < 1);
  return 0;
}

}  // namespace
}  // namespace pelora

int main() { return pelora::run(); }
