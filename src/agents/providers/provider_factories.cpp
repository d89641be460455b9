#include "agents/providers/provider_factories.h"

#include "agents/adapters/claude/claude_adapter.h"
#include "agents/adapters/codex/codex_adapter.h"
#include "agents/adapters/codex/codex_settings.h"
#include "agents/adapters/cursor/cursor_adapter.h"
#include "agents/adapters/opencode/opencode_adapter.h"
#include "agents/adapters/opencode/opencode_plugins.h"
#include "agents/adapters/opencode/opencode_rules.h"
#include "agents/cli/opencode_server.h"
#include "agents/providers/attachment_loader.h"
#include "agents/turns/conversation_folders.h"
#include "agents/turns/run_tool_context.h"
#include "bridge/diagnostic_text.h"
#include "runtime/built_in_adapters.h"

namespace pelora::agents {

namespace {

// By the broker, which also keeps what the user allows on the page of an AI session.
class BrokerApprovals : public Approvals {
 public:
  explicit BrokerApprovals(Broker& broker) : broker_(broker) {}

 private:
  PermissionDecision judge(const runtime::ExecutionRequest& request, const runtime::AskedCall& call) const override {
    return broker_.verdictOn(askerOf(request, call), call.tool, call.input);
  }
  void allowForSession(const runtime::ExecutionRequest& request, const runtime::AskedCall& call) override {
    broker_.allowForSession(askerOf(request, call), call.tool, call.input);
  }

  Asker askerOf(const runtime::ExecutionRequest& request, const runtime::AskedCall& call) const {
    const auto& posture = request.permissionPosture;
    Asker asker{// Leave given in one posture doesn't hold in a stricter one.
                .sessionKey = fmt::format("{} {} {}", request.logicalConversationID, posture, request.workspaceAccess),
                .posture = normalizePosture(posture),
                .worktreeDir = request.workingDirectory,
                .account = accountOfTurn(request),
                .leavesSandbox = call.leavesSandbox};
    if (asker.posture == PermissionPosture::outward) return asker;
    for (const auto& tool : request.askedTools) asker.neverUnasked.push_back("mcp__pelora__" + tool);
    return asker;
  }

  Broker& broker_;
};

// What one agent's adapters are made of, as often as its program has to start anew.
struct Workshop {
  Launcher& launcher;
  ManagedExecutable executable;
  fs::path folder;  // where the program starts, above those of the conversations
  AdapterOptions common;

  Bridge& bridge() const { return launcher.bridge(); }

  Command command(const std::vector<std::string>& arguments) const {
    return managedCLICommand(launcher, executable, arguments, folder);
  }

  AgentProcess::Log log(std::string_view program) const {
    return [&bridge = bridge(), program](std::string_view line) {
      bridge.managedRuntimeLogf("{}: {}", program, sanitizeManagedDiagnostic(line));
    };
  }
};

using Built = Result<std::shared_ptr<AgentAdapter>>;

Built buildClaude(const Workshop& shop) {
  auto command = TRY(managedClaudeHelperCommand(shop.launcher, shop.bridge().context(), shop.executable,
                                                resolveManagedClaudeHelper(), shop.folder));
  return TRY(ClaudeAdapter::start({shop.common, std::move(command), shop.log("claude-helper")}));
}

Built buildCodex(const Workshop& shop) {
  CodexOptions options{shop.common, shop.command({"-c", noCodexSnapshots, "app-server"}), shop.log("codex-app-server")};
  options.instance.provider = "codex";
  options.diagnostic = [&bridge = shop.bridge()](std::string_view line) { bridge.managedRuntimeLogf("{}", line); };
  return TRY(CodexAdapter::start(std::move(options)));
}

Built buildCursor(const Workshop& shop) {
  CursorOptions options{shop.common, shop.command({"acp"}), shop.log("cursor-acp")};
  options.resumeVerified = shop.executable.verified;
  return TRY(CursorAdapter::start(std::move(options)));
}

// An adapter with a server of its own: one that has a newer sign-in may start while this one finishes its turns.
struct OpenCode {
  std::unique_ptr<ManagedOpenCodeServer> server;
  std::shared_ptr<OpencodeAdapter> adapter;  // last: it uses the other
};

Built buildOpenCode(const Workshop& shop) {
  ManagedOpenCodeServer::Options options{shop.executable, shop.folder, shop.log("opencode-runtime")};
  options.executable.variables["OPENCODE_CONFIG_CONTENT"] = opencodeServerSettings;
  auto own = std::make_shared<OpenCode>();
  own->server = std::make_unique<ManagedOpenCodeServer>(shop.launcher, std::move(options));
  auto& server = *own->server;
  OpencodeOptions settings{shop.common, [&server](const Context& context) { return server.ensure(context); }};
  settings.idle = [&server] { server.endLeftCommands(); };
  settings.checkFolder = [own = shop.folder](const Context& context, const std::string& folder) {
    // What other agents have written in a conversation without asking, OpenCode would run.
    bool isOwn = fs::path(folder).parent_path() == own;
    return isOwn ? clearOpencodePlugins(context, folder) : refuseOpencodePlugins(context, folder);
  };
  own->adapter = std::make_shared<OpencodeAdapter>(std::move(settings));
  server.restWhen([used = std::weak_ptr(own->adapter)] {
    auto agent = used.lock();
    return !agent || !agent->hasTurns();
  });
  return std::shared_ptr<AgentAdapter>(own, own->adapter.get());
}

// Where the agent keeps the user's sign-in. Empty when it can't be told.
fs::path signInFile(const ManagedExecutable& agent) {
  if (agent.cli == "opencode") return agent.variables.at("XDG_DATA_HOME") + "/opencode/auth.json";
  const auto& signIn = factsOf(agent.cli).signIn;
  return signIn ? signIn->path() : fs::path();
}

}  // namespace

runtime::ProviderInstance managedProviderInstance(const AgentFacts& agent, Bridge& bridge) {
  return {.id = providerInstanceOf(agent.name),
          .provider = agent.provider,
          .adapterID = agent.name,
          .transport = "local-cli",
          .label = agent.label,
          .runnerID = runtime::runnerIDOf(bridge),
          .location = "desktop",
          .capabilities = agent.capabilities,
          .health = {.state = "unavailable", .checkedAt = Time::now()},
          .fullNames = agent.fullNames};
}

Result<std::shared_ptr<AgentProvider>> newManagedProvider(const Context& context, const std::string& agent,
                                                          Launcher& launcher, chat::BuilderTools& builder,
                                                          Broker& broker) {
  auto& bridge = launcher.bridge();
  const auto& facts = factsOf(agent);
  auto executable = TRY(managedCLISetup(launcher, context, agent));
  auto root = managedProvidersFolder(*bridge.config());
  auto folder = conversationFolders(*bridge.config());
  auto tools = [=, &bridge, &builder](const Context&, const runtime::ExecutionRequest& request) {
    return prepareManagedMCPContext(bridge, builder, agent, request);
  };
  auto attachment = [&bridge, root](const Context& caller, const runtime::ExecutionRequest& request,
                                    const runtime::AttachmentRef& reference) {
    return loadAttachment(caller, bridge, root, accountOfTurn(request), reference);
  };
  auto place = [&bridge](auto& request) { return giveFolder(request, *bridge.config()); };
  AdapterOptions common{managedProviderInstance(facts, bridge), folder, attachment, tools,
                        std::make_shared<BrokerApprovals>(broker)};
  const Workshop shop{launcher, executable, folder, std::move(common)};

  auto tellSkills = [&launcher, &facts](const Context& caller, runtime::ExecutionRequest& request, std::string& known) {
    if (!needsTools(request)) return;
    if (facts.forgets) known.clear();
    auto& told = facts.forgets ? request.knownInstructions : request.instructions;
    told.insert(0, launcher.skillsFor(caller, known));
  };

  static const std::map<std::string, Built (*)(const Workshop&)> builders = {
      {"claude", buildClaude}, {"codex", buildCodex}, {"cursor", buildCursor}, {"opencode", buildOpenCode}};
  auto probe = std::make_shared<ManagedSetupProbe>(launcher, executable);
  AgentProvider::Options options{
      .base = shop.common.instance,
      .setup = [probe](const Context& caller) { return probe->status(caller); },
      .compatibility = facts.tried,
      .build = [shop, build = builders.at(agent)] { return build(shop); },
      .place = place,
      .tellSkills = tellSkills,
  };
  // A helper has the sign-in read anew for each turn.
  auto file = facts.needsHelper ? fs::path() : signInFile(executable);
  // Codex starts commands by its own file, which an update takes away.
  options.isOutdated = [signIn = files::ChangeCheck(file), program = files::ChangeCheck(executable.program),
                        proxy = std::string()]() mutable {
    auto now = Environment::ofThisProcess().get("https_proxy");
    bool hasMoved = std::exchange(proxy, now) != now, isReplaced = program.changed();
    return signIn.changed() || hasMoved || isReplaced;
  };
  return std::make_shared<AgentProvider>(std::move(options));
}

}  // namespace pelora::agents
