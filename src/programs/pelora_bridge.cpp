#include <signal.h>
#include <unistd.h>

#include <cstdio>

#include "agents/access/ruleset.h"
#include "base/product_settings.h"
#include "base/version.h"
#include "bridge/bridge.h"
#include "bridge/bundled_tools.h"
#include "bridge/command_line.h"
#include "bridge/device_key.h"
#include "bridge/process_context.h"
#include "bridge/routes.h"
#include "bridge/stop_signals.h"
#include "http/server.h"
#include "mcp/methods.h"
#include "mcp/stdio_loop.h"
#include "remote/host/identity.h"
#include "wiki/embedding_index.h"
#include "wiki/schema.h"
#include "wiki/sync.h"
#include "wiki/tools.h"

namespace pelora {

namespace {

// Here each room brings in what it has: tables, tools, routes, loops.

std::vector<Database::Schema> schemas() { return {wiki::schema()}; }

void registerTools(Bridge& bridge) { wiki::registerTools(bridge); }

void registerAllRoutes(http::RouteTable& routes, Bridge& bridge) {
  registerRoutes(routes, bridge);
  if (bridge.profile() == RuntimeProfile::hosted) return;
  remote::registerRoutes(routes, bridge);
  wiki::registerSyncRoute(routes, bridge);
  wiki::registerEmbeddingRoutes(routes, bridge);
  mcp::registerRoutes(routes, bridge);
}

// Where a lower room leaves a decision to a higher one.
void introduceRooms(Bridge& bridge) {
  wiki::syncFollowers(bridge).checkRuleset = [](std::string_view body) -> Result<> {
    TRY(agents::parseRuleset(body));
    return {};
  };
}

void startLoops(Bridge& bridge) {
  auto start = [&bridge](const char* name, void (*loop)(Bridge&, const Context&)) {
    bridge.tasks().start(name, [&bridge, loop](const Context& context) { loop(bridge, context); });
  };
  start("sweeper", sweepGenerations);
  if (bridge.profile() == RuntimeProfile::hosted) return;
  start("device-key", registerDeviceKey);
  start("wiki sync", wiki::runSyncLoop);
}

Result<> runDaemon(Bridge& bridge, std::uint16_t port) {
  http::RouteTable routes;
  registerAllRoutes(routes, bridge);
  http::Server server(http::guarded(routes));
  TRY(server.listen("127.0.0.1", port));
  TRY_IN("save port", bridge.configuration().update([&](Config& config) { config.bridgePort = server.port(); }));
  bridge.logf("listening on 127.0.0.1:{}", server.port());
  startLoops(bridge);

  Waiter stop(bridge.shutdownRequested());
  while (stop.wait()) {
  }
  server.closePort();  // first: the desktop shell takes an open port for a bridge that hangs, and kills it
  server.finish(5s);   // what is being answered gets that long
  bridge.context().cancel();
  bridge.shutdown();
  server.shutdown();
  return {};
}

Result<> runStdio(Bridge& bridge) {
  if (bridge.profile() == RuntimeProfile::hosted) {
    return fail("the hosted runtime profile does not support stdio mode");
  }
  auto output = mcp::claimStandardOutput();
  bridge.logf("stdio MCP server ready - awaiting initialize");
  mcp::serveLines(bridge, STDIN_FILENO, std::move(output));
  bridge.logf("stdin closed - exiting");
  bridge.shutdown();
  return {};
}

// For parts that the bridge can do without.
template <class T>
std::optional<T> orWarn(std::string_view missing, Result<T> part) {
  if (part) return std::move(*part);
  logLine(fmt::format("warning: {}: {}", missing, part.error().text()));
  return {};
}

Result<std::unique_ptr<Bridge>> openBridge(const CommandLine& line, RuntimeProfile profile, const Context& context) {
  Bridge::Parts parts{.profile = profile, .context = context};
  parts.configuration =
      TRY_IN("load config", Configuration::load(line.config.empty() ? product::configFile() : fs::path(line.config)));
  auto config = parts.configuration->snapshot();
  auto data = config->dataFolder();
  auto log = data / "logs" / (line.mode == "daemon" ? "pelora-bridge.log" : "pelora-bridge-tools.log");
  parts.diagnostics = orWarn("diagnostic log unavailable", DiagnosticLog::open(log)).value_or(nullptr);
  parts.device = TRY_IN("load device state", DeviceState::load(data));
  parts.sealingKey = orWarn("device key unavailable", SealingKey::loadOrCreate(data / "device.key"));
  auto identity =
      orWarn("remote desktop signing identity unavailable", remote::loadOrCreateRemoteHostIdentity(*config));
  parts.database = TRY_IN("open db", Database::open(data / "cache.db"));
  TRY_IN("schema", parts.database->prepare(schemas()));

  auto bridge = std::make_unique<Bridge>(std::move(parts));
  remote::keepRemoteHostIdentity(*bridge, std::move(identity));
  return bridge;
}

Result<> run(const CommandLine& line) {
  auto profile = TRY(parseRuntime(line.runtime));
  if (line.version) {
    fmt::print("{} {}\n", product::bridgeName, version);
    return {};
  }
  // Both change the environment, which no other thread may read meanwhile.
  if (!line.mcpContext.empty()) {
    if (line.mode != "stdio") return fail("--mcp-context needs stdio mode");
    TRY(applyMCPProcessContext(line.mcpContext));
  }
  if (auto tools = configureBundledTools(); !tools) logLine("warning: " + tools.error().text());

  Context context;
  auto bridge = TRY(openBridge(line, profile, context));
  introduceRooms(*bridge);
  registerTools(*bridge);
  StopSignals signals(context);
  if (line.mode == "daemon") return runDaemon(*bridge, line.port);
  if (line.mode == "stdio") return runStdio(*bridge);
  return fail("unknown mode {}", text::quote(line.mode));
}

}  // namespace
}  // namespace pelora

int main(int argc, char** argv) {
  using namespace pelora;
  auto line = parseCommandLine({argv + 1, argv + argc});
  if (!line || line->help) {
    if (!line) fmt::print(stderr, "{}\n", line.error().text());
    std::fputs(usage, line ? stdout : stderr);
    return line ? 0 : 2;
  }
  ::signal(SIGPIPE, SIG_IGN);  // the desktop shell may quit, and close the log, before the bridge has ended
  auto ran = run(*line);
  if (ran) return 0;
  logLine(ran.error().text());
  return 1;
}
