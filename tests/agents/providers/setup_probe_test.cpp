#include "agents/providers/setup_probe.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agents/machine.h"
#include "agents/providers/provider_login.h"
#include "base/shell_command.h"

using testing::HasSubstr;

namespace pelora::agents {
namespace {

class SetUp : public testing::Test, public Machine {
 protected:
  // Passes for an agent's program.
  void install(std::string_view agent, const std::string& version, const std::string& signIn) {
    program("path/" + factsOf(agent).program,
            fmt::format("case \"$1\" in --version) {};; *) {};; esac", version, signIn));
  }
  ManagedSetupStatus status(const std::string& agent) { return managedCLISetupStatus(launcher, patience, agent); }

  fakes::Variable helper{"PELORA_CLAUDE_HELPER_DIR", program("helper/dist/helper.js", "").parent_path().parent_path()};
  const fs::path node = program("path/node", "");
};

TEST_F(SetUp, UnderstandsWhatTheProgramsSay) {
  struct Case {
    const char *agent, *version, *signIn;
    ManagedSetupStatus status;
  };
  const char* required = "CLI authentication is required";
  fakes::Variable token{"CLAUDE_CODE_OAUTH_TOKEN", "of an earlier Claude, which can't be asked"};
  const Case cases[] = {
      {"claude", "echo '2.1.224 (Claude Code)'", "echo '{\"loggedIn\": true}'", {true, true, true, "2.1.224", ""}},
      {"claude",
       "echo '2.1.224 (Claude Code)'",
       "echo '{\"loggedIn\": false}'; exit 1",
       {true, false, true, "2.1.224", required}},
      {"claude",
       "echo '2.0.5 (Claude Code)'",
       "[ \"$3\" ] || echo What is auth?; echo \"error: unknown option '$3'\" >&2; exit 1",
       {true, true, true, "2.0.5", ""}},
      {"codex",
       "echo codex-cli 0.144.4; echo WARNING: 2 old files >&2",
       "echo Logged in using an API key >&2",
       {true, true, true, "0.144.4", ""}},
      {"codex", "echo codex-cli 0.144.4", ":", {true, true, true, "0.144.4", ""}},
      {"cursor", "echo unknown", "echo Not logged in", {true, false, true, "", required}},
      {"opencode", "echo 1.17.19", "echo '└  10 credentials'", {true, true, true, "1.17.19", ""}},
      {"opencode", "echo 1.17.19", "echo '└  0 credentials'", {true, false, true, "1.17.19", required}},
      {"opencode",
       "echo 1.17.19",
       "echo '0 credentials'; echo '1 environment variable'",
       {true, true, true, "1.17.19", ""}},
      {"opencode", "echo 1.17.19", ":", {true, false, true, "1.17.19", required}},
      {"codex", "exit 1", ":", {false, false, true, "", "CLI version check failed"}},
  };
  for (const auto& [agent, version, signIn, expected] : cases) {
    install(agent, version, signIn);
    EXPECT_EQ(status(agent), expected) << agent << ": " << signIn;
  }
}

TEST_F(SetUp, AsksOnceAlsoWhenTheFirstCallerIsInAHurry) {
  install("codex", "echo asked >> \"$HOME/log\"; while [ -e \"$HOME/busy\" ]; do sleep 0.01; done; echo 1.0", ":");
  program("busy", "");
  ManagedSetupProbe probe(launcher, managedCLISetup(launcher, patience, "codex").value());
  auto unanswered = probe.status(patience.within(1ms));
  EXPECT_EQ(
      unanswered,
      (ManagedSetupStatus{.installed = true, .verified = true, .message = "CLI version check did not finish in time"}));
  EXPECT_EQ(managedHealth(unanswered, {}).state, "unavailable") << "nobody need sign in";
  fs::remove(home() / "busy");
  for (int i = 0; i < 2; ++i) EXPECT_EQ(probe.status(patience).version, "1.0");
  EXPECT_EQ(files::read(home() / "log").value(), "asked\n");
}

TEST_F(SetUp, NobodyWaitsForAProgramThatWasFineAWhileAgo) {
  install("codex", "while [ -e ~/busy ]; do sleep 0.01; done; [ -e ~/gone ] && exit 1; echo 1.0", ":");
  ManagedSetupProbe probe(launcher, managedCLISetup(launcher, patience, "codex").value(),
                          {.holds = 0s, .signedInHolds = 0s});
  EXPECT_TRUE(probe.status(patience).installed);
  for (auto* file : {"busy", "gone"}) program(file, "");
  EXPECT_TRUE(probe.status(patience).installed);
  fs::remove(home() / "busy");
  while (probe.status(patience).installed) ASSERT_TRUE(patience.sleep(1ms));
}

TEST_F(SetUp, OnlyAProgramThatCannotBeUsedIsAskedAgainAndAgain) {
  install("codex", "echo asked >> \"$HOME/log\"; echo 1.0", "[ -e \"$HOME/signed-in\" ] || exit 1");
  ManagedSetupProbe probe(launcher, managedCLISetup(launcher, patience, "codex").value(), {.holds = 0s});
  EXPECT_FALSE(probe.status(patience).authenticated);
  program("signed-in", "");
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(probe.status(patience).authenticated);
  EXPECT_EQ(files::read(home() / "log").value(), "asked\nasked\n");
}

TEST_F(SetUp, AProgramThatHangsIsWhatItWasBefore) {
  install("codex", "[ -e \"$HOME/hang\" ] && sleep 100; echo 1.0", "[ -e \"$HOME/signed-in\" ] || exit 1");
  auto setup = managedCLISetup(launcher, patience, "codex").value();
  ManagedSetupProbe patient(launcher, setup, {.holds = 0s, .patience = 30s});
  ManagedSetupProbe hasty(launcher, setup, {.holds = 0s, .patience = 1ms});
  for (auto* probe : {&patient, &hasty}) EXPECT_FALSE(probe->status(patience).authenticated);
  program("signed-in", "");
  EXPECT_TRUE(patient.status(patience).authenticated);
  program("hang", "");
  EXPECT_EQ(hasty.status(patience).message, "CLI authentication is required");
}

// Where agents build, it may take long to start any program.
TEST_F(SetUp, NobodyIsSignedOutByABusyMachine) {
  install("codex", "echo 1.0", "[ -e \"$HOME/busy\" ] && { echo asked >> \"$HOME/log\"; exec sleep 100; }; :");
  ManagedSetupProbe probe(launcher, managedCLISetup(launcher, patience, "codex").value(),
                          {.holds = 0s, .signedInHolds = 0s, .answer = 300ms});
  while (!probe.status(patience).authenticated) ASSERT_TRUE(patience.sleep(1ms));
  program("busy", "");
  while (files::read(home() / "log").value_or("").find("asked\nasked\n") == std::string::npos) {
    ASSERT_TRUE(patience.sleep(1ms));
    EXPECT_TRUE(probe.status(patience).authenticated);
  }
}

TEST_F(SetUp, TellsWhatIsMissing) {
  EXPECT_EQ(status("cursor").message, "CLI is not installed");
  EXPECT_EQ(status("gemini").message, "Provider setup is unavailable");
  install("claude", "echo 2.1.224", ":");
  helper.set(home());
  EXPECT_EQ(status("claude"),
            (ManagedSetupStatus{
                .verified = true, .version = "2.1.224", .message = "Managed Claude helper is not installed"}));
}

TEST_F(SetUp, SignInRunsInATerminalWindow) {
  const fakes::Variable display("DISPLAY", ":1");
  program("path/x-terminal-emulator",
          "for a in \"$@\"; do echo \"$a\"; done > \"$HOME/new\"; mv \"$HOME/new\" \"$HOME/window\"");
  auto cursor = program("path/cursor-agent", "");
  auto setup = managedCLISetup(launcher, patience, "cursor").value();
  ASSERT_TRUE(openManagedProviderLogin(launcher, setup, "/it's"));
  while (!fs::exists(home() / "window")) ASSERT_TRUE(patience.sleep(1ms));
  auto agentHome = (bridge.folder() / "data/ai-runtime/providers/cursor/home").string();
  EXPECT_THAT(files::read(home() / "window").value(),
              HasSubstr(fmt::format("cd '/it'\\''s'; env {} {} {} {} 'login'; exec", shellQuoted("HOME=" + agentHome),
                                    shellQuoted(fmt::format("XDG_CONFIG_HOME={}/.config", agentHome)),
                                    shellQuoted(fmt::format("XDG_DATA_HOME={}/.local/share", agentHome)),
                                    shellQuoted(cursor.string()))));

  program("path/x-terminal-emulator", "shift; \"$@\" </dev/null");
  program("path/cursor-agent",
          "ps -o sid= $PPID $$ | sort -u | wc -l > \"$0.new\"; mv \"$0.new\" \"$0.sessions\"");
  ASSERT_TRUE(openManagedProviderLogin(launcher, setup, "/"));
  while (!fs::exists(cursor.string() + ".sessions")) ASSERT_TRUE(patience.sleep(1ms));
  EXPECT_EQ(files::read(cursor.string() + ".sessions").value(), "2\n") << "the browser closes with the window";

  program("path/osascript", "printf '%s' \"$2\" > \"$HOME/new\"; mv \"$HOME/new\" \"$HOME/script\"");
  ASSERT_TRUE(openTerminalWindow(*bridge, Environment::ofThisProcess(), "echo \"a\\b\""));
  while (!fs::exists(home() / "script")) ASSERT_TRUE(patience.sleep(1ms));
  EXPECT_EQ(files::read(home() / "script").value(), R"(tell application "Terminal" to do script "echo \"a\\b\"")");
}

TEST(ManagedHealth, FollowsFromStatusAndVersion) {
  const ManagedCompatibility tried{"1.2.0", "1.18.2"};
  const std::tuple<ManagedSetupStatus, const char*, const char*> cases[] = {
      {{true, true, true, "1.2", ""}, "ready", ""},
      {{true, true, true, "2.0", ""}, "ready", ""},
      {{true, true, true, "1.1.9", ""}, "degraded", "Provider CLI is older than the tested compatibility range"},
      {{true, true, true, "", ""}, "degraded", "Provider CLI is older than the tested compatibility range"},
      {{true, true, false, "1.2", ""}, "degraded", "External executable override is unverified"},
      {{true, false, false, "1.2", " late "}, "authentication-required", "late"},
      {{}, "unavailable", "Provider CLI is not installed"},
  };
  for (const auto& [status, state, message] : cases) {
    auto health = managedHealth(status, tried);
    EXPECT_EQ(health.state, state) << status.version;
    EXPECT_EQ(health.message, message);
  }
}

}  // namespace
}  // namespace pelora::agents
