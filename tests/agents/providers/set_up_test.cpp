#include "agents/providers/set_up.h"

#include <gmock/gmock.h>

#include <future>

#include "agents/machine.h"
#include "agents/providers/provider_factories.h"
#include "agents/turns/conversation_folders.h"
#include "fakes/call.h"

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace pelora::agents {
namespace {

const http::Headers page = {{"Origin", "pelora-app://localhost"}};

class SetUpTest : public testing::Test, public Machine {
 protected:
  void TearDown() override { bridge->tasks().stop(); }

  fakes::Recorder ask(const std::string& path, const std::string& body = {}, const Context& context = {}) {
    return fakes::call(setUp.room(), body.empty() ? "GET" : "POST", path, body, page, context);
  }
  // Passes for a program that is signed in as long as the user has this file.
  void install(const std::string& program, const std::string& credential) {
    this->program("path/" + program, fmt::format("[ \"$1\" = --version ] && echo 1.2 || [ -s ~/{} ]", credential));
  }
  // Passes for npm, whose folder is the user's own.
  void installNPM(const std::string& script) {
    program("path/npm", "[ \"$1\" = root ] && echo ~/modules && exit\n" + script);
  }
  void signIn(const std::string& credential, const std::string& content) const {
    auto file = home() / credential;
    fakes::need(files::makeFolders(file.parent_path()));
    fakes::need(files::replace(file, content));
  }

  // Until its provider knows of the program.
  void awaitProvider(const std::string& agent) {
    auto version = [&] { return fakes::need(providers.resolve(patience, agent + "-desktop")).instance.health.version; };
    while (version() != "1.2") ASSERT_TRUE(patience.sleep(1ms));
  }

  fakes::Variable usersShell{"SHELL", program("shell", "exec sh -c \"$2\"")};
  fakes::Variable helper{"PELORA_CLAUDE_HELPER_DIR", program("helper/helper.mjs", "").parent_path()};
  const fs::path node = program("path/node", "");
  fakes::Variable token{"CLAUDE_CODE_OAUTH_TOKEN", ""}, key{"CODEX_API_KEY", ""};
  models::Models models{*bridge};
  chat::BuilderTools builder{*bridge};
  Broker broker{*bridge};
  Providers providers{*bridge, launcher, models, builder, broker};
  CodexModels codexModels{launcher};
  ModelGateway gateway{*bridge};
  SandboxDriver sandbox{launcher, gateway, models};
  agents::SetUp setUp{*bridge, launcher, providers, codexModels, sandbox};
};

TEST_F(SetUpTest, IsForThePagesOfTheDesktopOnly) {
  for (const auto& route : setUp.room().routes) {
    if (!route.path.starts_with("/setup/")) continue;
    for (const char* origin : {"", "https://pelora.tovrin.com", "https://example.com"}) {
      auto reply = fakes::call(setUp.room(), "PUT", route.path, {}, {{"Origin", origin}});
      EXPECT_EQ(reply.status, 403) << route.path << origin;
      EXPECT_EQ(reply.body, "{\"error\":\"origin not allowed\"}\n") << route.path << origin;
    }
    EXPECT_EQ(fakes::call(setUp.room(), "PUT", route.path, {}, page).status, 405) << route.path;
  }
}

TEST_F(SetUpTest, RefusesWhatItCannotDo) {
  install("codex", ".codex/auth.json");
  struct Case {
    const char *path, *body;
    int status;
    std::string_view error;
  };
  const char* unknown = "unsupported cli: expected claude, codex, or cursor";
  const char* managed = "OpenCode is managed by the desktop installation";
  const char* action = "adapter action is not supported";
  const Case cases[] = {
      {"/setup/install-cli", "nonsense", 400, unknown},
      {"/setup/install-cli", R"({"cli":"gemini"})", 400, unknown},
      {"/setup/install-cli", R"({"cli":" OpenCode"})", 400, managed},
      {"/setup/cli-login", R"({"cli":""})", 400, unknown},
      {"/setup/cli-login", R"({"cli":"cursor"})", 404,
       "cursor-agent CLI not found on PATH. Install it and ensure it is signed in."},
      {"/setup/cli-login-status?cli=local", "", 400, "unsupported cli"},
      {"/setup/export-subscription", "nonsense", 400, "invalid request"},
      {"/setup/export-subscription", R"({"cli":"cursor","consent":true})", 400,
       "unsupported cli: expected claude or codex"},
      {"/setup/export-subscription", R"({"cli":"codex"})", 400, "explicit consent is required"},
      {"/setup/export-subscription", R"({"cli":"codex","consent":true})", 400,
       "finish signing in before connecting this subscription"},
      {"/setup/adapter-action", "nonsense", 400, "invalid request"},
      {"/setup/adapter-action", R"({"adapter_id":"codex","action":"install"})", 400, action},
      {"/setup/adapter-action", R"({"adapter_id":"local-llama","action":"install"})", 400, action},
      {"/setup/adapter-action", R"({"adapter_id":"codex-cli","action":"Login"})", 400, action},
      {"/setup/adapter-action", R"({"adapter_id":"opencode","action":"install"})", 400, managed},
      {"/setup/adapter-action", R"({"adapter_id":"opencode","action":"export-credential","consent":true})", 400,
       "credential export is not supported for OpenCode"},
      {"/setup/adapter-action", R"({"adapter_id":"cursor-agent","action":"export-credential","consent":true})", 400,
       "credential export is not supported for Cursor"},
      {"/setup/adapter-action", R"({"adapter_id":"codex-cli","action":"export-credential"})", 400,
       "explicit consent is required"},
  };
  for (const auto& [path, body, status, error] : cases) {
    auto reply = ask(path, body);
    EXPECT_EQ(reply.status, status) << path << body;
    EXPECT_EQ(reply.body, fmt::format("{{\"error\":\"{}\"}}\n", error)) << path << body;
  }
}

TEST_F(SetUpTest, ListsTheAgentsWithWhatCanBeDoneAboutThem) {
  install("codex", ".codex/auth.json");
  install("claude", ".claude/.credentials.json");
  signIn(".claude/.credentials.json", "{}");
  EXPECT_EQ(ask("/setup/adapters").body,
            R"({"adapters":[{"id":"claude-code","label":"Claude Code","installed":true,"signed_in":true,)"
            R"("credential_formats":["claude.credentials-json.v1"],"actions":["install","login","export-credential"],)"
            R"("health":"ready","version":"1.2","verified":true},)"
            R"({"id":"codex-cli","label":"Codex CLI","installed":true,"signed_in":false,)"
            R"("credential_formats":["codex.auth-json.v1"],"actions":["install","login","export-credential"],)"
            R"("health":"authentication-required","version":"1.2","message":"CLI authentication is required",)"
            R"("verified":true},)"
            R"({"id":"opencode","label":"OpenCode","installed":false,"signed_in":false,)"
            R"("credential_formats":["opencode.api-key.v1","openrouter.api-key.v1"],"actions":["login"],)"
            R"("health":"unavailable","message":"CLI is not installed","verified":false},)"
            R"({"id":"cursor-agent","label":"Cursor","installed":false,"signed_in":false,)"
            R"("actions":["install","login"],"health":"unavailable","message":"CLI is not installed",)"
            R"("verified":false}]})"
            "\n");
}

TEST_F(SetUpTest, TellsWhatRunsCanUse) {
  auto codex = program("path/codex", R"([ "$1" = debug ] || exit 0
echo '{"models":[{"slug":"m","display_name":"M","visibility":"list"}]}')");
  program("path/docker", "[ \"$1\" = image ] || echo 25.0");
  auto told = fakes::call(setUp.room(), "GET", "/code-agent/clis").body;
  EXPECT_THAT(told, StartsWith(R"({"claude":false,"codex":true,"wslAvailable":false,"os":"darwin",)"
                               R"("docker":{"available":true,"engine":"docker","version":"25.0"},"sandboxReady":true,)"
                               R"("models":{"codex":[{"ID":"m","Label":"M","CLI":"codex","Vision":false}]},)"
                               R"("signedIn":{"claude":false,"codex":true},"diag":{"claude":"claude not found.)"));
  EXPECT_THAT(told, EndsWith(fmt::format("\"codex\":\"found at {}\"}}}}\n", codex.string())));
}

// Each may take seconds, such as an engine that starts.
TEST_F(SetUpTest, AsksProgramsSideBySide) {
  constexpr auto meet = "touch ~/{}; until [ -e ~/{} ]; do sleep 0.01; done; {}";
  program("path/codex", fmt::format(meet, "codex", "docker", "echo 1.2"));
  program("path/docker", fmt::format(meet, "docker", "codex", "echo 25.0"));
  EXPECT_THAT(fakes::call(setUp.room(), "GET", "/code-agent/clis").body,
              AllOf(HasSubstr(R"("version":"25.0")"), HasSubstr(R"("signedIn":{"claude":false,"codex":true})")));
}

TEST_F(SetUpTest, TellsWhatIsMissingForRuns) {
  program("path/docker", "echo no daemon >&2; exit 1");
  program("path/podman", "exit 1");
  EXPECT_THAT(fakes::call(setUp.room(), "GET", "/code-agent/clis").body,
              HasSubstr(R"("docker":{"available":false,"engine":"docker","version":"","error":"no daemon"},)"
                        R"("sandboxReady":false,"models":{"codex":[]},"signedIn":{"claude":false,"codex":false},)"));
}

TEST_F(SetUpTest, InstallsWhileThePageWatches) {
  installNPM(R"(echo "$*"; echo; printf '10%%\r\033[31mcareful\033[0m\n' >&2; cp ~/codex ~/path)");
  program("codex", "[ \"$1\" = --version ] && echo 1.2");
  fakes::need(providers.rebuild(patience, "codex"));
  EXPECT_EQ(ask("/setup/install-cli", R"({"cli":" Codex"})").body,
            "data: {\"phase\":\"running\",\"line\":\"$ npm install -g @openai/codex\"}\n\n"
            "data: {\"phase\":\"running\",\"line\":\"install -g @openai/codex\"}\n\n"
            "data: {\"phase\":\"running\",\"line\":\"\"}\n\n"
            "data: {\"phase\":\"running\",\"line\":\"careful\"}\n\n"
            "data: {\"phase\":\"done\"}\n\n");
  awaitProvider("codex");

  installNPM("echo no network; exit 7");
  EXPECT_THAT(ask("/setup/adapter-action", R"({"adapter_id":"claude-code","action":" install "})").body,
              AllOf(HasSubstr("npm install -g @anthropic-ai/claude-code"),
                    EndsWith("\"no network\"}\n\ndata: {\"phase\":\"error\",\"error\":\"exit status 7\"}\n\n")));
}

TEST_F(SetUpTest, RunsNoInstallerThatArrivedInPart) {
  struct Case {
    const char *download, *end;
  };
  program("path/cursor-agent", "echo 1.2");
  const Case cases[] = {
      {"printf '%s\\n' 'echo \"it\\nruns\"'", "\"it\\\\nruns\"}\n\ndata: {\"phase\":\"done\"}\n\n"},
      {"echo 'echo it runs'; exit 18", "\"phase\":\"error\",\"error\":\"exit status 18\"}\n\n"},
      {"", "\"phase\":\"error\",\"error\":\"exit status 1\"}\n\n"},
  };
  for (const auto& [download, end] : cases) {
    program("path/curl", fmt::format("[ \"$1\" = -fsS ] || exit 1\n{}", download));
    auto reply = ask("/setup/install-cli", R"({"cli":"cursor"})");
    EXPECT_THAT(reply.body, EndsWith(end));
  }
}

// Debian's npm would write to folders of root, and there may be none.
TEST_F(SetUpTest, InstallsWhereTheUserMayWrite) {
  const std::pair<const char*, const char*> cases[] = {
      {"[ \"$1\" = root ] && echo /proc/nowhere && exit; echo \"to $npm_config_prefix\"", "/.local\"}\n\n"},
      {"[ \"$1\" = root ] && echo ~/chosen && exit; echo \"to $npm_config_prefix\"", "\"line\":\"to \"}\n\n"},
      {"exit 127", "npm is missing: install it, such as by \\\"sudo apt install npm\\\", and try again\"}\n\n"},
  };
  for (const auto& [npm, said] : cases) {
    program("path/npm", npm);
    EXPECT_THAT(ask("/setup/install-cli", R"({"cli":"codex"})").body, HasSubstr(said));
  }
}

// Such as "exec zsh", where the company lets nobody change the login shell.
TEST_F(SetUpTest, InstallsAlsoWhereStartUpFilesPutAnotherShellInPlace) {
  fakes::Variable another{"SHELL", program("another", "exec sh")};
  installNPM("echo at work");
  EXPECT_THAT(ask("/setup/install-cli", R"({"cli":"codex"})").body, HasSubstr("at work"));
}

// npm leaves out what it can't store or download.
TEST_F(SetUpTest, TellsWhenWhatItHasInstalledDoesNotStart) {
  installNPM("echo no space left");
  program("path/codex", "exit 1");
  EXPECT_THAT(ask("/setup/install-cli", R"({"cli":"codex"})").body,
              AllOf(HasSubstr("\"phase\":\"error\",\"error\":\"codex doesn't start"), Not(HasSubstr("done"))));
}

// An update that is cut off leaves no program at all.
TEST_F(SetUpTest, AnInstallerOutlivesTheClientButNotTheBridge) {
  installNPM("setsid sh -c 'echo $$ > ~/new; mv ~/new ~/left; exec sleep 600' & wait");
  Context client = patience.child();
  auto reply = std::async(std::launch::async, [&] { return ask("/setup/install-cli", R"({"cli":"codex"})", client); });
  while (!fs::exists(home() / "left")) ASSERT_TRUE(patience.sleep(1ms));
  client.cancel();
  EXPECT_EQ(reply.wait_for(100ms), std::future_status::timeout);
  bridge->context().cancel();
  reply.get();
  auto left = fmt::format("/proc/{}/cmdline", text::trim(files::read(home() / "left").value()));
  while (files::read(left).value_or("") != "") ASSERT_TRUE(patience.sleep(1ms));
}

TEST_F(SetUpTest, OpensTheSignInOfTheAgent) {
  program("path/x-terminal-emulator", "echo \"$4\" > ~/new; mv ~/new ~/window");
  install("codex", ".codex/auth.json");
  fakes::need(bridge->device().storeDevEnvironment({.target = "host", .projectRoot = " /work "}));
  fakes::Variable wayland{"WAYLAND_DISPLAY", ""}, display{"DISPLAY", ""};
  EXPECT_THAT(ask("/setup/cli-login", R"({"cli":"codex"})").body, HasSubstr("without a screen"));
  display.set(":1");
  EXPECT_EQ(ask("/setup/cli-login", R"({"cli":"codex"})").body, "{\"launched\":true,\"command\":\"codex login\"}\n");
  while (!fs::exists(home() / "window")) ASSERT_TRUE(patience.sleep(1ms));
  EXPECT_THAT(files::read(home() / "window").value(), HasSubstr("; cd '/work'; env "));

  EXPECT_EQ(ask("/setup/cli-login-status?cli=codex").body, "{\"signedIn\":false}\n");
  signIn(".codex/auth.json", "key");
  EXPECT_EQ(ask("/setup/cli-login-status?cli=%20Codex").body, "{\"signedIn\":true}\n");
}

TEST_F(SetUpTest, EachAgentHasAProvider) {
  for (const auto& agent : allAgents()) fakes::need(providers.rebuild(patience, agent.name));
}

TEST_F(SetUpTest, AnUpdatedAgentTakesThePlaceOfTheRunningOne) {
  // As Codex, whose answer to anything is that all is fine.
  constexpr auto script = R"([ "$1" = --version ] && exec echo 1.2
    case "$*" in *app-server*) echo {} > ~/running ;; *) exit 0 ;; esac
    sed -nu 's/.*"id":\([0-9]*\).*/{{"id":\1,"result":{{}}}}/p')";
  program("path/codex", fmt::format(script, "old"));
  fakes::need(files::makeFolders(conversationFolders(*bridge->config())));
  const auto provider = fakes::need(newManagedProvider(patience, "codex", launcher, builder, broker));
  for (const auto* version : {"old", "new"}) {
    program("path/codex", fmt::format(script, version));
    fakes::need(provider->refreshCatalogue(patience));
    EXPECT_EQ(files::read(home() / "running").value_or(""), std::string(version) + "\n");
  }
}

TEST_F(SetUpTest, NoticesAnAgentThatWasInstalledByHand) {
  fakes::need(providers.rebuild(patience, "codex"));
  install("codex", "shell");
  EXPECT_EQ(ask("/setup/cli-login-status?cli=codex").body, "{\"signedIn\":true}\n");
  awaitProvider("codex");
}

TEST_F(SetUpTest, HandsOverASignInAsItIs) {
  install("codex", ".codex/auth.json");
  install("claude", ".claude/.credentials.json");
  signIn(".codex/auth.json", "{\"a\": 1}\n");
  signIn(".claude/.credentials.json", "c");
  EXPECT_EQ(ask("/setup/export-subscription", R"({"cli":"codex","consent":true})").body,
            R"({"provider":"openai","credentialType":"codex_auth_json","credential":"{\"a\": 1}\n"})"
            "\n");
  EXPECT_EQ(
      ask("/setup/adapter-action", R"({"adapter_id":"claude-code","action":"export-credential","consent":true})").body,
      R"({"provider":"anthropic","credentialType":"claude_credentials","credential":"c"})"
      "\n");

  codexHome.set(home() / "elsewhere");
  signIn("elsewhere/auth.json", "moved");
  const std::string consent = R"({"cli":"codex","consent":true})";
  EXPECT_THAT(ask("/setup/export-subscription", consent).body, HasSubstr(R"("credential":"moved")"));

  install("codex", "shell");
  fs::remove(home() / "elsewhere/auth.json");
  EXPECT_EQ(ask("/setup/export-subscription", consent).body,
            "{\"error\":\"could not read local subscription credentials\"}\n");
}

}  // namespace
}  // namespace pelora::agents
