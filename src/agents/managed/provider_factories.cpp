#include "agents/managed/provider_factories.h"

#include "agents/adapters/claude_adapter.h"
#include "agents/adapters/codex_adapter.h"
#include "agents/adapters/opencode_adapter.h"
#include "agents/managed/opencode_server.h"
#include "agents/managed/run_tool_context.h"
#include "base/json_value.h"
#include "base/secrets.h"
#include "bridge/diagnostic_text.h"

namespace pelora::agents {

namespace {

using runtime::AttachmentRef;
using runtime::ExecutionRequest;

// All that an agent's adapter is made of, for as long as its provider lives.
struct Workshop {
  Launcher& launcher;
  chat::BuilderTools& builder;
  ManagedCLISetup setup;
  runtime::ProviderInstance base;
  fs::path folder;  // where turns work that name no place
  ManagedAttachmentLoader attachments;

  Bridge& bridge() const { return launcher.bridge(); }
  const CLILaunchMode& mode() const { return setup.executable.mode; }
  std::string folderForAgent() const { return cliExecutablePath(mode(), folder); }

  Command command(const std::vector<std::string>& arguments) const {
    return managedCLICommand(launcher, setup.executable, arguments, setup.variables, folder);
  }

  std::function<void(std::string_view line)> log(std::string_view program) const {
    return [&bridge = bridge(), program](std::string_view line) {
      bridge.managedRuntimeLogf("{}: {}", program, sanitizeManagedDiagnostic(line));
    };
  }

  Result<RunTools> toolsFor(const ExecutionRequest& request) const {
    auto named = text::trim(request.workingDirectory);
    return prepareManagedMCPContext(bridge(), builder, base.adapterID, mode(), named.empty() ? folder : fs::path(named),
                                    request);
  }

  Result<LoadedAttachment> imageOnly(const Context& context, const AttachmentRef& attachment) const {
    if (attachment.kind != "image") return fail("{} only accepts image attachments", base.label);
    return attachments.load(context, attachment);
  }
};

using Shared = std::shared_ptr<const Workshop>;
using Built = Result<std::shared_ptr<AgentAdapter>>;

runtime::ProviderInstance managedProviderInstance(Bridge& bridge, std::string adapter, std::string label,
                                                  std::string provider) {
  return {.id = adapter + "-desktop",
          .provider = std::move(provider),
          .adapterID = std::move(adapter),
          .transport = "local-cli",
          .label = std::move(label),
          .runnerID = "desktop:" + bridge.device().installID(),
          .location = "desktop",
          .capabilities = {.textOutput = true,
                           .tools = true,
                           .imageInput = true,
                           .sessions = true,
                           .interrupt = true,
                           .approvals = true,
                           .questions = true},
          .health = {.state = "unavailable", .checkedAt = Time::now()}};
}

Built buildClaude(const Shared& shop) {
  auto life = shop->bridge().context();
  auto command = TRY(managedClaudeHelperCommand(shop->launcher, life, shop->setup.executable,
                                                shop->setup.helper.value_or(""), shop->setup.variables, shop->folder));
  ClaudeOptions options{.instance = shop->base,
                        .command = std::move(command),
                        .workingDirectory = shop->folderForAgent(),
                        .errorOutput = shop->log("claude-helper")};
  options.attachment = [shop](const Context& context, const AttachmentRef& attachment) -> Result<ClaudeAttachment> {
    auto loaded = TRY(shop->attachments.load(context, attachment));
    return ClaudeAttachment{attachment.kind, loaded.mediaType, toBase64(loaded.bytes)};
  };
  options.tools = [shop](const Context&, const ExecutionRequest& request) -> Result<ClaudeTools> {
    auto tools = TRY(shop->toolsFor(request));
    if (tools.command.empty()) return ClaudeTools{};
    return ClaudeTools{{{"pelora", {.command = tools.command.front(), .arguments = tools.arguments()}}}, tools.held};
  };
  return TRY(ClaudeAdapter::start(std::move(options)));
}

Built buildCodex(const Shared& shop) {
  CodexOptions options{.instance = shop->base,
                       .command = shop->command({"app-server"}),
                       .workingDirectory = shop->folderForAgent(),
                       .clientVersion = "desktop",
                       .errorOutput = shop->log("codex-app-server")};
  options.instance.provider = "codex";
  options.diagnostic = [&bridge = shop->bridge()](std::string_view line) { bridge.managedRuntimeLogf("{}", line); };
  options.imageFile = [shop](const Context& context, const AttachmentRef& image) -> Result<std::string> {
    return TRY(shop->imageOnly(context, image)).path.string();
  };
  options.threadConfig = [shop](const Context&, const ExecutionRequest& request) -> Result<CodexThreadConfig> {
    auto tools = TRY(shop->toolsFor(request));
    if (tools.command.empty()) return CodexThreadConfig{};
    json::Value server = {{"command", tools.command.front()},
                          {"args", tools.arguments()},
                          {"default_tools_approval_mode", "approve"},
                          {"tool_timeout_sec", longestToolCall}};
    return CodexThreadConfig{json::encode(json::Value{{"mcp_servers", {{"pelora", server}}}}), tools.held};
  };
  return TRY(CodexAdapter::start(std::move(options)));
}

Built buildOpenCode(const Shared& shop, const std::shared_ptr<ManagedOpenCodeServer>& server) {
  OpencodeOptions options{.instance = shop->base, .workingDirectory = shop->folderForAgent()};
  options.server = [server](const Context& context) { return server->ensure(context); };
  options.attachment = [shop](const Context& context, const AttachmentRef& attachment) -> Result<OpencodeFile> {
    auto loaded = TRY(shop->attachments.load(context, attachment));
    return OpencodeFile{loaded.mediaType, loaded.path.filename(), loaded.dataURL()};
  };
  options.tools = [shop](const Context&, const ExecutionRequest& request) -> Result<OpencodeTools> {
    auto tools = TRY(shop->toolsFor(request));
    if (tools.command.empty()) return OpencodeTools{};
    return OpencodeTools{.name = "pelora-" + request.segmentID, .command = tools.command, .held = tools.held};
  };
  return std::make_shared<OpencodeAdapter>(std::move(options));
}

}  // namespace

Result<std::shared_ptr<ManagedProviderAdapter>> newManagedProvider(const Context& context, const std::string& agent,
                                                                   Launcher& launcher, chat::BuilderTools& builder) {
  auto& bridge = launcher.bridge();
  auto root = managedProvidersFolder(*bridge.config());
  Workshop workshop{.launcher = launcher,
                    .builder = builder,
                    .setup = TRY(managedCLISetup(launcher, context, agent)),
                    .folder = root / "workspace",
                    .attachments = ManagedAttachmentLoader(bridge, root)};
  ManagedProviderAdapter::Options options;
  auto& base = workshop.base;
  auto& can = base.capabilities;
  if (agent == "claude") {
    base = managedProviderInstance(bridge, agent, "Claude", "anthropic");
    can.structuredOutput = can.pdfInput = can.resume = can.steer = true;
    options.compatibility = {"2.0.0", "2.1.224"};
  } else if (agent == "codex") {
    base = managedProviderInstance(bridge, agent, "Codex", "openai");
    can.structuredOutput = can.resume = can.steer = true;
    options.compatibility = {"0.1.0", "0.144.4"};
  } else if (agent == "cursor") {
    base = managedProviderInstance(bridge, agent, "Cursor", "cursor");
    options.compatibility = {"2026.03.11", "2026.07.09"};
  } else {
    base = managedProviderInstance(bridge, agent, "OpenCode", "opencode");
    can.pdfInput = can.resume = can.steer = true;
    options.compatibility = {"1.0.0", "1.18.2"};
  }
  options.base = base;
  auto probe = std::make_shared<ManagedSetupProbe>(launcher, workshop.setup);
  options.setup = [probe](const Context& caller) { return probe->status(caller); };

  auto shop = std::make_shared<const Workshop>(std::move(workshop));
  if (agent == "claude") options.build = [shop] { return buildClaude(shop); };
  if (agent == "codex") options.build = [shop] { return buildCodex(shop); };
  if (agent == "opencode") {
    auto server = std::make_shared<ManagedOpenCodeServer>(
        launcher, ManagedOpenCodeServer::Options{shop->setup.executable, shop->setup.variables, shop->folder,
                                                 shop->log("opencode-runtime")});
    options.build = [shop, server] { return buildOpenCode(shop, server); };
    options.closeExtra = [server] { server->close(); };
  }
  return std::make_shared<ManagedProviderAdapter>(std::move(options));
}

}  // namespace pelora::agents
