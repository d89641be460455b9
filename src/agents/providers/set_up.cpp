#include "agents/providers/set_up.h"

#include "agents/access/agent_facts.h"
#include "agents/access/execution_protocol.h"
#include "agents/cli/agent_sign_in.h"
#include "agents/cli/terminal_text.h"
#include "agents/providers/provider_factories.h"
#include "agents/providers/provider_login.h"
#include "base/json_object.h"
#include "base/product_settings.h"
#include "base/stray_processes.h"
#include "base/text.h"
#include "http/origins.h"
#include "http/replies.h"

namespace pelora::agents {

namespace {

constexpr std::string_view unsupportedAgent = "unsupported cli: expected claude, codex, or cursor";
constexpr std::string_view unsupportedAction = "adapter action is not supported";

struct SetupAdapterView {
  std::string id, label;
  std::vector<std::string> credentialFormats, actions;
  ManagedSetupStatus status = {};
  runtime::AdapterHealth health = {};

  void members(auto&& json) {
    json("id", id);
    json("label", label);
    json("installed", status.installed);
    json("signed_in", status.authenticated);
    json("credential_formats", credentialFormats, json::OmitEmpty);
    json("actions", actions);
    json("health", health.state, json::OmitEmpty);
    json("version", health.version, json::OmitEmpty);
    json("message", status.message, json::OmitEmpty);
    json("verified", status.verified);
  }
};

SetupAdapterView viewOf(const AgentFacts& agent) {
  SetupAdapterView view{.id = agent.adapterID,
                        .label = agent.programLabel.empty() ? agent.product : agent.programLabel,
                        .actions = {"login"}};
  if (!agent.installLine.empty()) view.actions.insert(view.actions.begin(), "install");
  if (agent.signIn) {
    view.actions.emplace_back("export-credential");
    view.credentialFormats.push_back(agent.signIn->format);
  } else {
    for (const auto& backend : agent.backends) {
      if (const auto* keyed = keyedBackend(backend)) view.credentialFormats.emplace_back(keyed->keyFormat);
    }
  }
  return view;
}

// Routes name the agent in two ways, and one of them also names what to do.
struct Asked {
  std::string cli, adapterID, action;
  bool consent = false;

  void members(auto&& json) {
    json("cli", cli);
    json("adapter_id", adapterID);
    json("action", action);
    json("consent", consent);
  }
};

struct AgentState {
  Launcher::Availability program;
  bool signedIn = false;
};

// To programs of this machine, some of which take seconds to answer.
using Question = std::function<void(const Context&)>;

void sideBySide(const Context& context, const std::vector<Question>& questions) {
  Tasks asking(context);
  for (const auto& question : questions) {
    if (!asking.start("set-up", question)) question(context);
  }
  (void)asking.finish(Context());  // each ends with the context
}

const AgentFacts* agentNamed(std::string_view name) { return findAgent(text::lower(text::trim(name))); }

// Debian's npm would write to folders of root. What the user has chosen instead may not be there yet.
constexpr std::string_view toOwnFolder =
    R"sh(mkdir -p "$(npm root -g 2>/dev/null)" 2>/dev/null && [ -w "$(npm root -g)" ] || )sh"
    R"sh(export npm_config_prefix="$HOME/.local"; )sh";

}  // namespace

Room SetUp::room() {
  Room room;
  room.answer("GET", "/code-agent/clis", http::with(&SetUp::handleCodeAgentClis, *this));
  if (bridge_.profile() == RuntimeProfile::hosted) return room;
  auto answer = [&](const char* path, const char* method, auto handle) {
    room.answer(method, path, http::until(bridge_.shutdownRequested(), http::with(handle, *this)),
                {http::desktopSetupOriginAllowed, http::writeError});
  };
  // With the agent that the request names.
  auto forAgent = [](auto handle) {
    return [handle](http::Request& request, http::ResponseWriter& reply, SetUp& self) {
      auto asked = http::readJSON<Asked>(request).value_or(Asked());
      (self.*handle)(request.context, agentNamed(asked.cli), reply);
    };
  };
  answer("/setup/adapters", "GET", &SetUp::handleSetupAdapters);
  answer("/setup/adapter-action", "POST", &SetUp::handleSetupAdapterAction);
  answer("/setup/install-cli", "POST", forAgent(&SetUp::install));
  answer("/setup/cli-login", "POST", forAgent(&SetUp::login));
  answer("/setup/cli-login-status", "GET", &SetUp::handleSetupCliLoginStatus);
  answer("/setup/export-subscription", "POST", &SetUp::handleSetupExportSubscription);
  return room;
}

void SetUp::handleCodeAgentClis(http::Request& request, http::ResponseWriter& reply) {
  AgentState claude, codex;
  std::vector<AssistantModelCapability> models;
  SandboxDriver::State sandbox;
  auto find = [this](const Context& context, const std::string& agent) {
    AgentState state{launcher_.cliDiag(context, agent)};
    state.signedIn = state.program.found && cliSignedIn(launcher_, context, agent);
    return state;
  };
  sideBySide(request.context, {[&](const Context& context) { claude = find(context, "claude"); },
                               [&](const Context& context) {
                                 codex = find(context, "codex");
                                 models = codexModels_.availableCodexModels(context, codex.signedIn);
                               },
                               [&](const Context& context) { sandbox = sandbox_.state(context); }});
  const auto& [engine, hasImage] = sandbox;
  // By "wslAvailable" and "os" the web application knows a desktop.
  http::writeJSON(
      reply, 200,
      json::object("claude", claude.program.found, "codex", codex.program.found, "wslAvailable", false, "os", "darwin",
                   "docker", engine, "sandboxReady", hasImage, "models", json::object("codex", models), "signedIn",
                   json::object("claude", claude.signedIn, "codex", codex.signedIn), "diag",
                   json::object("claude", claude.program.detail, "codex", codex.program.detail)));
}

void SetUp::handleSetupAdapters(http::Request& request, http::ResponseWriter& reply) {
  std::vector<SetupAdapterView> adapters;
  for (const auto& agent : allAgents()) adapters.push_back(viewOf(agent));
  std::vector<Question> questions;
  for (auto& adapter : adapters) {
    questions.push_back([&](const Context& context) {
      adapter.status = managedCLISetupStatus(launcher_, context, std::string(adapterCLI(adapter.id)));
      adapter.health = managedHealth(adapter.status, {});
    });
  }
  sideBySide(request.context, questions);
  http::writeJSON(reply, 200, json::object("adapters", adapters));
}

void SetUp::handleSetupAdapterAction(http::Request& request, http::ResponseWriter& reply) {
  auto refuse = [&](std::string_view text) { http::writeError(reply, 400, text); };
  auto asked = http::readJSON<Asked>(request);
  if (!asked) return refuse("invalid request");
  auto agent = agentNamed(adapterCLI(asked->adapterID));
  auto action = text::trim(asked->action);
  if (!agent) return refuse(unsupportedAction);
  if (action == "install") return install(request.context, agent, reply);
  if (action == "login") return login(request.context, agent, reply);
  if (action != "export-credential") return refuse(unsupportedAction);
  if (!agent->signIn) return refuse(fmt::format("credential export is not supported for {}", agent->label));
  exportSubscription(request.context, agent, asked->consent, reply);
}

void SetUp::install(const Context& context, const AgentFacts* agent, http::ResponseWriter& reply) {
  if (!agent) return http::writeError(reply, 400, unsupportedAgent);
  const auto& line = agent->installLine;
  if (line.empty()) return http::writeError(reply, 400, agent->label + " is managed by the desktop installation");
  http::startEventStream(reply);
  // The context ends when nobody reads any more.
  auto tell = [&](const auto& frame) { (void)http::writeSSE(reply, {}, json::encode(frame)); };
  auto tellLine = [&](std::string_view line) { tell(json::object("phase", "running", "line", line)); };

  tellLine("$ " + line);
  auto held = installing_.take(context);  // two would write into the same folders
  if (!held) return;
  const bool byNpm = line.starts_with("npm ");
  // Not by the user's own shell, whose start-up files may hang, or put another in its place that never sees the line.
  launcher_.awaitLoginShell(context);
  auto npm = launcher_.findOnHost(context, "npm").value_or("");
  Command command{.program = "sh",
                  .arguments = {"-c", std::string(byNpm ? toOwnFolder : "") + line},
                  .folder = "/",  // away from any repository, whose settings an installer might follow
                  .environment = launcher_.cliChildEnv(npm),
                  .oneOutput = true};
  ProcessMark mark;  // what it starts may be in process groups of their own
  mark.putOn(command);
  auto output = byLine([&](std::string_view said) { tellLine(shownInTerminal(said)); });
  // Also when nobody watches any more: an update that is cut off leaves no program at all.
  auto finished = run(bridge_.context().within(1h), command, {}, {output, {}});
  if (auto installed = finished.succeeded(); !installed) {
    mark.endAll();
    const bool lacksNpm = byNpm && finished.status && finished.status->code == 127;
    return tell(json::object("phase", "error", "error",
                             lacksNpm ? "npm is missing: install it, such as by \"sudo apt install npm\", and try again"
                                      : installed.error().text()));
  }
  launcher_.resetCLILaunchCache();
  auto renew = [this, &name = agent->name](const Context& own) { orLog(own, name, providers_.rebuild(own, name)); };
  orLog(agent->name, bridge_.tasks().start(agent->name, renew));
  // npm also calls it done where a full disk or a company's filter has kept out the program itself.
  auto status = managedCLISetupStatus(launcher_, bridge_.context(), agent->name);
  if (status.installed || !status.version.empty()) return tell(json::object("phase", "done"));
  tell(json::object("phase", "error", "error",
                    agent->program + " doesn't start: what the installer has said above may tell why"));
}

void SetUp::login(const Context& context, const AgentFacts* agent, http::ResponseWriter& reply) {
  if (!agent) return http::writeError(reply, 400, unsupportedAgent);
  auto executable = managedCLISetup(launcher_, context, agent->name);
  if (!executable) return http::writeError(reply, 400, executable.error().text());
  if (executable->program.empty()) return http::writeError(reply, 404, cliNotFoundMessage(agent->name));
  auto project = bridge_.device().devEnvironment().projectRoot;
  auto folder = text::isBlank(project) ? product::homeFolder() : fs::path(text::trim(project));
  auto opened = openManagedProviderLogin(launcher_, *executable, folder);
  if (!opened) return http::writeError(reply, 500, opened.error().text());
  auto line = text::trimmed(fmt::format("{} {}", agent->program, text::join(agent->loginArguments, " ")));
  http::writeJSON(reply, 200, json::object("launched", true, "command", line));
}

void SetUp::handleSetupCliLoginStatus(http::Request& request, http::ResponseWriter& reply) {
  auto agent = agentNamed(request.parameter("cli"));
  if (!agent) return http::writeError(reply, 400, "unsupported cli");
  const auto& name = agent->name;
  bool signedIn = managedCLISetupStatus(launcher_, request.context, name).authenticated;
  auto renew = [this, &name](const Context& own) { providers_.refreshManagedCatalogueAfterLogin(own, name); };
  if (signedIn) orLog(name, bridge_.tasks().start(name, renew));
  http::writeJSON(reply, 200, json::object("signedIn", signedIn));
}

void SetUp::handleSetupExportSubscription(http::Request& request, http::ResponseWriter& reply) {
  auto asked = http::readJSON<Asked>(request);
  if (!asked) return http::writeError(reply, 400, "invalid request");
  exportSubscription(request.context, agentNamed(asked->cli), asked->consent, reply);
}

void SetUp::exportSubscription(const Context& context, const AgentFacts* agent, bool consent,
                               http::ResponseWriter& reply) {
  auto refuse = [&](std::string_view text) { http::writeError(reply, 400, text); };
  if (!agent || !agent->signIn) return refuse("unsupported cli: expected claude or codex");
  if (!consent) return refuse("explicit consent is required");
  if (!managedCLISetupStatus(launcher_, context, agent->name).authenticated) {
    return refuse("finish signing in before connecting this subscription");
  }
  auto credential = files::read(agent->signIn->path());
  if (!credential || credential->empty()) return refuse("could not read local subscription credentials");
  http::writeJSON(
      reply, 200,
      json::object("provider", agent->provider, "credentialType", agent->signIn->type, "credential", *credential));
}

}  // namespace pelora::agents
