#include <signal.h>
#include <unistd.h>

#include <cstdio>

#include "agents/access/broker.h"
#include "agents/access/model_gateway.h"
#include "agents/access/permission_tools.h"
#include "agents/access/ruleset.h"
#include "agents/access/subscription.h"
#include "agents/adapters/codex/codex_snapshots.h"
#include "agents/chat/chat.h"
#include "agents/chat/edit_proposals.h"
#include "agents/providers/providers.h"
#include "agents/providers/set_up.h"
#include "agents/providers/terminals.h"
#include "agents/repositories/repositories.h"
#include "agents/runs/runs.h"
#include "agents/sandbox/sandbox_turn.h"
#include "agents/turns/adapter_turn.h"
#include "agents/turns/program_turn.h"
#include "agents/turns/server_turn.h"
#include "agents/turns/turn_folder.h"
#include "base/product_settings.h"
#include "base/stray_processes.h"
#include "base/version.h"
#include "bridge/bridge.h"
#include "bridge/bundled_tools.h"
#include "bridge/command_line.h"
#include "bridge/core.h"
#include "bridge/process_context.h"
#include "bridge/serve.h"
#include "bridge/stop_signals.h"
#include "chat/builder_tools.h"
#include "chat/cloud_tools.h"
#include "chat/local_chat.h"
#include "chat/skill_prompts.h"
#include "data_model/initialise.h"
#include "mcp/methods.h"
#include "mcp/stdio_loop.h"
#include "models/models.h"
#include "models/transcription_routes.h"
#include "remote/host/host.h"
#include "runtime/turns.h"
#include "wiki/schema.h"
#include "wiki/tools.h"

namespace pelora {

namespace {

// For parts that the bridge can do without.
template <class T>
std::optional<T> orWarn(std::string_view missing, Result<T> part) {
  if (part) return std::move(*part);
  logLine(fmt::format("warning: {}: {}", missing, part.error().text()));
  return {};
}

// Whether the web application has been set to let local models answer its chats directly.
bool legacyGenerationEnabled() {
  auto* generation = std::getenv("PELORA_AI_RUNTIME_GENERATION");
  return generation && text::sameIgnoringCase(text::trim(generation), "legacy");
}

// What agents and local models may call, in either mode. Earlier sources win over later ones.
Result<> addTools(Toolbox& toolbox, Bridge& bridge, wiki::Wiki& wiki, chat::Skills& skills,
                  chat::BuilderTools& builder) {
  TRY(toolbox.add(wiki::tools(wiki)));
  TRY(toolbox.add(agents::tools(bridge)));
  chat::addSkills(toolbox, skills);
  toolbox.add(builder.tools());
  toolbox.add(chat::cloudTools(bridge));
  return {};
}

Result<> runDaemon(Bridge& bridge, std::uint16_t port) {
  TRY_IN("schema", bridge.database().prepare({wiki::schema(), runtime::schema()}));
  auto guard = guardAgainstKill();
  if (!guard) bridge.logf("agents would outlive a kill: {}", guard.error().text());
  auto sweep = [](const Context&) {
    endLeftProcesses();
    agents::removeLeftCodexSnapshots();
    agents::removeLeftSubscriptions();
    agents::removeLeftTurnFolders();
  };
  orLog("agents left by an earlier run", bridge.tasks().start("left agents", sweep));
  models::Models models(bridge);
  wiki::Wiki wiki(bridge, agents::checkRuleset, &models);
  chat::Answers answers(bridge);
  chat::Skills skills(bridge);
  chat::BuilderTools builder(bridge);
  agents::Launcher launcher(bridge);
  agents::CodexModels codexModels(launcher);
  agents::Providers providers(bridge, launcher, models, builder);
  runtime::Store store(bridge, TRY_IN("AI runtime store", runtime::loadOrCreateKey(*bridge.config())));
  runtime::Turns turns(bridge, store, providers, builder, wiki);
  agents::Broker broker(bridge);
  agents::ModelGateway gateway(bridge);
  agents::AdapterTurn adapterTurn(bridge, store, providers, broker);
  agents::ServerTurn serverTurn(bridge, launcher, broker, gateway, models);
  agents::ProgramTurn programTurn(launcher, gateway);
  agents::SandboxTurn sandboxTurn(bridge, gateway, models);
  agents::Runs runs(bridge, launcher, broker, answers, store, {&sandboxTurn, &adapterTurn, &serverTurn, &programTurn});
  auto isCheckoutBusy = [&](const fs::path& checkout) { return runs.registry().isCheckoutBusy(checkout); };
  agents::Repositories repositories(bridge, isCheckoutBusy);
  agents::Chat agentChat(bridge, launcher, broker, gateway, wiki, skills, answers, builder);
  agents::Terminals terminals(launcher);
  agents::SetUp setUp(bridge, launcher, providers, codexModels, sandboxTurn);
  models::Transcription transcription(bridge, models);
  remote::Host host(bridge, orWarn("remote desktop signing identity unavailable",
                                   remote::loadOrCreateRemoteHostIdentity(*bridge.config())));
  Toolbox toolbox(bridge);
  TRY(addTools(toolbox, bridge, wiki, skills, builder));
  chat::LocalChat localChat(bridge, toolbox, wiki, models, answers);
  auto sendAnswers = [&](const Context& context, bool) { answers.flushPendingMessages(context); };
  auto syncWiki = [&](const Context& context, bool newScope) {
    if (newScope || !wiki.isUpToDate()) wiki.sync(context);  // the earlier sign-in may have expired
  };
  auto renewSkills = [&](bool) { skills.restart(); };
  auto renewAgents = [&](bool another) {
    if (!another) return;
    codexModels.forget();
    providers.rebuild();
  };
  Core core(bridge, {.atOnce = {renewSkills, renewAgents},
                     .signIn = {sendAnswers, syncWiki},
                     .devEnvironment = [&](const DevEnvironment&) { renewAgents(true); }});

  auto whoAsks = [&](std::string_view run) { return runs.whoAsks(run); };
  std::vector<Room> rooms = {core.room(),      builder.room(), broker.room(whoAsks), gateway.room(),     runs.room(),
                             agentChat.room(), setUp.room(),   providers.room(),     repositories.room()};
  if (bridge.profile() == RuntimeProfile::hosted) return serve(bridge, port, rooms);
  for (const auto& room : {wiki.room(), models.room(wiki), transcription.room(), answers.room(), skills.room(),
                           terminals.room(), sandboxTurn.room(runs.registry()), host.room(), mcp::room(toolbox)}) {
    rooms.push_back(room);
  }
  rooms.push_back(legacyGenerationEnabled() ? localChat.room() : turns.room());
  return serve(bridge, port, rooms);
}

Result<> runStdio(Bridge& bridge) {
  TRY_IN("schema", bridge.database().prepare({wiki::schema()}));
  wiki::Wiki wiki(bridge, agents::checkRuleset);
  chat::Skills skills(bridge);
  chat::BuilderTools builder(bridge);
  Toolbox toolbox(bridge);
  TRY(addTools(toolbox, bridge, wiki, skills, builder));
  toolbox.afterCall(agents::surfaceEditProposals(bridge));
  auto keepSkills = [&](const Context& context) {
    skills.takeFromDaemon(context);
    skills.keepUp(context);
  };
  TRY(bridge.tasks().start("skills", keepSkills));
  auto watchCloudTools = [&](const Context& context) { chat::watchCloudTools(toolbox, bridge, context); };
  orLog("cloud tools", bridge.tasks().start("cloud tools", watchCloudTools));
  auto leaving = bridge.context().onCancel([] { leaveAfter(1s); });
  auto output = mcp::claimStandardOutput();
  bridge.logf("stdio MCP server ready - awaiting initialize");
  mcp::serveLines(bridge, toolbox, STDIN_FILENO, std::move(output));
  bridge.logf("stdin closed - exiting");
  return {};
}

// Whether the desktop shell has started this. It holds the other end of the input and never writes there, so that
// closes however the shell ends. Programs that this one starts aren't told.
bool takeEndsWithInput() {
  constexpr auto variable = "PELORA_BRIDGE_ENDS_WITH_INPUT";
  bool set = !environmentVariable(variable).empty();
  ::unsetenv(variable);
  return set;
}

Result<std::unique_ptr<Bridge>> openBridge(const CommandLine& line, const Context& context) {
  Bridge::Parts parts{.profile = line.runtime, .context = context};
  parts.configuration =
      TRY_IN("load config", Configuration::load(line.config.empty() ? product::configFile() : fs::path(line.config)));
  auto data = parts.configuration->snapshot()->dataFolder();
  auto log = data / "logs" / (line.mode == "daemon" ? "pelora-bridge.log" : "pelora-bridge-tools.log");
  parts.diagnostics = orWarn("diagnostic log unavailable", DiagnosticLog::open(log)).value_or(nullptr);
  parts.device = TRY_IN("load device state", DeviceState::load(data));
  parts.sealingKey = orWarn("device key unavailable", SealingKey::loadOrCreate(data / "device.key"));
  parts.database = TRY_IN("open db", Database::open(data / "cache.db"));
  return std::make_unique<Bridge>(std::move(parts));
}

Result<> run(const CommandLine& line) {
  if (line.version) {
    fmt::print("{} {}\n", product::bridgeName, version);
    return {};
  }
  data_model::initialise();
  // These change the environment, which no other thread may read meanwhile.
  bool endsWithInput = takeEndsWithInput();
  if (!line.mcpContext.empty()) TRY(applyMCPProcessContext(line.mcpContext));
  if (auto tools = configureBundledTools(); !tools) logLine("warning: " + tools.error().text());

  Context context;
  auto bridge = TRY(openBridge(line, context));
  StopSignals signals(context);
  if (line.mode != "daemon") return runStdio(*bridge);
  Tasks watcher;
  auto watchInput = [context](const Context& own) {
    if (own.waitReadable(STDIN_FILENO)) context.cancel();
  };
  if (endsWithInput) TRY(watcher.start("input", watchInput));
  return runDaemon(*bridge, line.port);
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
