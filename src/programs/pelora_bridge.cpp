#include <malloc.h>
#include <signal.h>

#include <cstdio>

#include "agents/access/broker.h"
#include "agents/access/model_gateway.h"
#include "agents/access/ruleset.h"
#include "agents/access/turn_folder.h"
#include "agents/builds/builds.h"
#include "agents/chat/chat.h"
#include "agents/providers/providers.h"
#include "agents/providers/set_up.h"
#include "agents/providers/terminals.h"
#include "agents/repositories/repositories.h"
#include "agents/runs/runs.h"
#include "agents/sandbox/sandbox_driver.h"
#include "agents/turns/adapter_driver.h"
#include "agents/turns/opencode_driver.h"
#include "agents/turns/program_driver.h"
#include "agents/worktrees/worktrees.h"
#include "base/paths.h"
#include "base/product_settings.h"
#include "base/stray_processes.h"
#include "base/version.h"
#include "bridge/bridge.h"
#include "bridge/bundled_tools.h"
#include "bridge/command_line.h"
#include "bridge/core.h"
#include "bridge/daemon_lock.h"
#include "bridge/database_file.h"
#include "bridge/process_context.h"
#include "bridge/serve.h"
#include "bridge/stop_signals.h"
#include "chat/local_chat.h"
#include "chat/skill_prompts.h"
#include "http/proxies.h"
#include "mcp/methods.h"
#include "models/models.h"
#include "models/transcription_routes.h"
#include "office/artifacts.h"
#include "programs/tool_server.h"
#include "remote/host/relay.h"
#include "remote/host/schema.h"
#include "remote/loop/work_loop.h"
#include "runtime/turns.h"
#include "studio/studio.h"
#include "wiki/schema.h"

namespace pelora {

namespace {

// Whether the web application has been set to let local models answer its chats directly.
bool legacyGenerationEnabled() {
  auto* generation = std::getenv("PELORA_AI_RUNTIME_GENERATION");
  return generation && text::sameIgnoringCase(text::trim(generation), "legacy");
}

// What agents of an earlier bridge have left that was killed.
void clearUp(const Config& config) {
  endLeftProcesses();
  agents::removeLeftTurnFolders(config);
}

// The rooms of the daemon. Each stands on those before it, and goes while they are still there.
struct Daemon {
  Bridge& bridge;
  const std::string storeKey;

  models::Models models{bridge};
  models::Transcription transcription{bridge, models};
  wiki::Wiki wiki{bridge, agents::checkRuleset, &models};
  chat::Answers answers{bridge};
  chat::Skills skills{bridge};
  chat::BuilderTools builder{bridge};

  // AI turns, by models and by the user's coding agents.
  agents::Launcher launcher{bridge, {}, [this](auto& context, auto& known) { return tellSkills(context, known); }};
  agents::CodexModels codexModels{launcher};
  agents::Broker broker{bridge};
  agents::Providers providers{bridge, launcher, models, builder, broker};
  runtime::Store store{bridge, storeKey};
  runtime::Turns turns{bridge, store, providers, builder, wiki, skills};

  // The agents' work on repositories, and chats with them.
  agents::ModelGateway gateway{bridge};
  agents::AdapterDriver adapterDriver{bridge, store, providers, broker};
  agents::OpencodeDriver opencodeDriver{bridge, launcher, broker, gateway, models};
  agents::ProgramDriver programDriver{launcher, gateway};
  agents::SandboxDriver sandboxDriver{launcher, gateway, models};
  agents::AgentDrivers drivers{&sandboxDriver, &opencodeDriver, &adapterDriver, &programDriver};
  agents::Runs runs{bridge, launcher, broker, answers, store, drivers};
  agents::Repositories repositories{bridge, [this](auto& folder) { return runs.registry().isCheckoutBusy(folder); }};
  agents::Roles roles{bridge, store, providers, skills};
  agents::Builds builds{bridge, launcher, models, store, runs, repositories, roles};
  agents::Chat agentChat{bridge, launcher, broker, gateway, wiki, skills, answers, builder};
  agents::Terminals terminals{launcher};
  agents::SetUp setUp{bridge, launcher, providers, codexModels, sandboxDriver};

  studio::VideoTools video{bridge, models, skills, wiki};
  studio::Studio studio{bridge, store, providers, broker, adapterDriver, answers, skills};

  remote::Host host{bridge, orWarn("remote desktop signing identity unavailable",
                                   remote::loadOrCreateRemoteHostIdentity(*bridge.config()))};
  remote::Relay relay{host, launcher, gateway, runs, providers, codexModels, models, builder};
  remote::Phases phases{bridge, relay.capabilities(), runs, repositories, builds, roles, models};
  remote::WorkLoop workLoop{bridge, phases};

  Toolbox toolbox{bridge};
  chat::LocalChat localChat{bridge, toolbox, wiki, skills, models, answers};
  Core core{bridge,
            {.atSignIn = {[this](bool newAccount) { renew(newAccount); }},
             .afterSignIn = {[this](const Context& context, bool) { answers.flushPendingMessages(context); },
                             [this](const Context& context, bool) { providers.refreshCatalogues(context); },
                             [this](const Context& context, bool) { turns.renewLeave(context); },
                             [this](const Context& context, bool newScope) { renewWiki(context, newScope); }},
             .devEnvironment = [this](const DevEnvironment&) {
               launcher.resetCLILaunchCache();
               renewAgents();
             }}};

  std::string tellSkills(const Context& context, std::string& known) {
    bool isHosted = bridge.profile() == RuntimeProfile::hosted;  // where no loop keeps them up
    if (isHosted && bridge.config()->signedIn()) orLog(context, "skill refresh", skills.refresh(context, false));
    return chat::alwaysOnInstructions(skills, context, known);
  }

  void renew(bool newAccount) {
    skills.restart();
    if (!newAccount) return;
    renewAgents();
    relay.accountChanged();
    workLoop.accountChanged();
  }
  void renewAgents() {
    codexModels.forget();
    providers.rebuild();
  }
  void renewWiki(const Context& context, bool newScope) {
    if (newScope || !wiki.isUpToDate()) wiki.sync(context);  // the earlier sign-in may have expired
  }

  // What they do by themselves.
  std::vector<Room> rooms() {
    auto relayArtifact = [this](const Account& account, auto& conversationID, auto& artifact) {
      return relay.postArtifact(bridge.context().within(30s), account, conversationID, artifact);
    };
    auto whoAsks = [this](std::string_view run) { return runs.whoAsks(run); };
    return {core.room(),
            builder.room(),
            broker.room(whoAsks),
            gateway.room(),
            runs.room(),
            builds.room(),
            agentChat.room(),
            setUp.room(),
            providers.room(),
            repositories.room(),
            office::room(bridge, relayArtifact)};
  }

  // The same for those that only a user's own machine has.
  std::vector<Room> desktopRooms() {
    return {wiki.room(),
            models.room(wiki),
            transcription.room(),
            answers.room(),
            skills.room(),
            terminals.room(),
            host.room(),
            relay.room(),
            workLoop.room(),
            studio.room([this](auto& context) { launcher.awaitLoginShell(context); }),
            mcp::room(toolbox),
            sandboxDriver.room(runs.registry()),
            legacyGenerationEnabled() ? localChat.room() : turns.room()};
  }
};

// All that a process of the bridge stands on, as its command line says.
Result<std::unique_ptr<Bridge>> openBridge(const CommandLine& line, const Context& context) {
  Bridge::Parts parts{.profile = line.runtime, .context = context};
  if (line.mode != "daemon") parts.onlyFor = toolContextFromEnv().account;
  parts.configuration =
      TRY_IN("load config", Configuration::load(line.config.empty() ? product::configFile() : fs::path(line.config)));
  auto data = line.mode == "daemon" ? parts.configuration->snapshot()->dataFolder()
                                    : daemon_lock::dataFolder(*parts.configuration);
  // The folder beside the settings is emptied by people.
  bool wasUsed =
      data != product::dataFolder() && files::read(daemon_lock::fileOf(*parts.configuration)).value_or("") == data;
  if (wasUsed && mayBeLocked(data)) {
    return fail(
        "nothing is left of the data folder {}; its disk may be locked. To begin anew, name another as local_data_dir",
        data.string());
  }
  parts.configuration->keepDataFolder(data);
  auto log = data / "logs" / (line.mode == "daemon" ? "pelora-bridge.log" : "pelora-bridge-tools.log");
  parts.diagnostics = orWarn("diagnostic log unavailable", DiagnosticLog::open(log)).value_or(nullptr);
  parts.device = TRY_IN("load device state", DeviceState::load(data));
  parts.sealingKey = orWarn("device key unavailable", SealingKey::loadOrCreate(data / "device.key"));
  parts.database = TRY_IN("open db", Database::open(data / "cache.db"));
  return std::make_unique<Bridge>(std::move(parts));
}

// What a later release has left, and this one can't read, counts as damaged. Only for the daemon: agents' tools may
// still run beside that release. They leave the tables to a daemon that runs, which may be of an earlier one.
Result<> prepareDatabase(Bridge& bridge, bool isDaemon) {
  if (!isDaemon && daemon_lock::isRunning(bridge.configuration())) return {};
  auto& database = bridge.database();
  auto prepare = [&] { return database.prepare({wiki::schema(), runtime::schema(), remote::schema()}); };
  auto prepared = prepare();
  if (prepared || !isDaemon || !prepared.error().is(errors::unfitting)) return prepared;
  TRY(database_file::setAside(bridge.config()->dataFolder() / "cache.db", database.file()));
  return prepare();
}

Result<> runDaemon(Bridge& bridge, std::uint16_t port) {
  Environment::alsoSet([config = bridge.config()] {
    auto variables = http::proxyVariables();
    variables.merge(agents::gitVariables(*config));
    return variables;
  });
  auto guard = guardAgainstKill(agents::killNoteOf(*bridge.config()));
  if (!guard) bridge.logf("agents would outlive a kill: {}", guard.error().text());
  if (guard) (*guard)->leaveRunning();  // to end what outlives this, too, such as commands that somebody has stopped
  orLog("agents left by an earlier run",
        bridge.tasks().start("left agents", [&](const Context&) { clearUp(*bridge.config()); }));
  auto storeKey = TRY_IN("AI runtime store", runtime::loadOrCreateKey(*bridge.config()));
  Daemon daemon{bridge, storeKey};
  TRY(addTools(daemon.toolbox, bridge, daemon.wiki, daemon.skills, daemon.builder, daemon.video));
  auto rooms = daemon.rooms();
  if (bridge.profile() != RuntimeProfile::hosted) {
    for (auto& room : daemon.desktopRooms()) rooms.push_back(std::move(room));
  }
  return serve(bridge, port, rooms);
}

Result<> run(const CommandLine& line) {
  if (line.version) {
    fmt::print("{} {}\n", product::bridgeName, version);
    return {};
  }
  // These change the environment, which no other thread may read meanwhile.
  bool endsWithInput = takeEndsWithInput();
  http::settleProxies();
  if (!line.mcpContext.empty()) TRY(applyMCPProcessContext(line.mcpContext));
  orLog("warning", configureBundledTools());
  Environment::alsoSet(http::proxyVariables);

  Context context;
  auto bridge = TRY(openBridge(line, context));
  const bool isDaemon = line.mode == "daemon";
  StopSignals signals(context, endsWithInput && isDaemon);
  const auto lock = isDaemon ? TRY(becomeTheDaemon(*bridge)) : Descriptor();
  TRY_IN("schema", prepareDatabase(*bridge, isDaemon));
  return isDaemon ? runDaemon(*bridge, line.port) : runToolServer(*bridge);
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
  // Else each large text that is freed has larger ones put into the heaps from then on. There are eight heaps for each
  // processor, and they keep what they once needed.
  ::mallopt(M_MMAP_THRESHOLD, 256 << 10);
  ::signal(SIGPIPE, SIG_IGN);  // the desktop shell may quit, and close the log, before the bridge has ended
  auto ran = run(*line);
  if (ran) return 0;
  logLine(ran.error().text());
  return 1;
}
