/*
 * Checks how agents' programs are found, which environment they get, and how their errors are
 * read. The launcher asks the user's login shell for its variables, and lookups and commands
 * combine that answer with the bridge's own environment. The tests write start-up files and small
 * scripts into a fake home, run the commands and compare what these print or leave behind. A
 * start-up file must be in place before a launcher asks the shell, so tests that change it later
 * create another launcher. The last two tests need no machine: they sort error texts into codes,
 * and into those that pass by themselves with the pause they ask for.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agents/access/agent_facts.h"
#include "agents/access/turn_folder.h"
#include "agents/cli/agent_executables.h"
#include "agents/cli/cli_errors.h"
#include "agents/machine.h"
#include "bridge/cloud.h"

using testing::ElementsAre;
using testing::EndsWith;
using testing::StartsWith;

namespace pelora::agents {
namespace {

class Launching : public testing::Test, public Machine {
 protected:
  std::string found(std::string_view agent) { return launcher.resolveCLILaunch(patience, agent); }
};

TEST_F(Launching, FindsWhatTheLoginShellFindsHoweverItsStartUpFilesBehave) {
  // This start-up file prints a greeting, reads from the input, prints something like a closing
  // mark and becomes tmux unless TMUX is set. The PATH that it sets must come through all the
  // same.
  program(".bash_profile",
          "echo Welcome; read -n 1 answer; PATH=\"$HOME/tools:$PATH\"; echo '</pelora-variables-0>'\n"
          "[ $TMUX ] || exec tmux");
  auto cursor = program("tools/cursor-agent", "");
  EXPECT_EQ(found("cursor"), cursor);

  program("path/cursor-agent", "");
  EXPECT_EQ(found("cursor"), cursor) << "the one that the user gets in a terminal";

  program(".bash_profile", "export PATH=~/other:$PATH; exec sh");
  auto others = program("other/cursor-agent", "");
  // A new launcher asks the shell again. Its start-up file now ends by replacing the shell with
  // another one, after PATH was exported.
  Launcher later(*bridge);
  later.awaitLoginShell(patience);
  EXPECT_EQ(later.resolveCLILaunch(patience, "cursor"), others);
}

TEST_F(Launching, AHangingLoginShellHoldsUpOneCallForAMomentOnly) {
  shell.set(program("shell", "touch \"$HOME/asked\"; sleep 100"));
  // The call gives up after 1ms and finds nothing, though the shell would go on for 100 seconds.
  Launcher hasty(*bridge, {.patience = 1ms});
  EXPECT_EQ(hasty.resolveCLILaunch(patience, "cursor"), "");

  // Here the limit cuts the shell off, so a call that could wait 100 seconds returns early, as the
  // last check confirms.
  Launcher patient(*bridge, {.limit = 1ms, .patience = 100s});
  patient.awaitLoginShell(patience);
  EXPECT_EQ(patient.resolveCLILaunch(patience, "cursor"), "");
  // Found without the shell's help, and although the same launcher has just looked in vain: a miss
  // is not remembered.
  auto installed = program(".local/bin/cursor-agent", "");
  EXPECT_EQ(patient.resolveCLILaunch(patience, "cursor"), installed);
  EXPECT_FALSE(patience.ended());
}

TEST_F(Launching, ProgramsHaveWhatTheyHaveInATerminal) {
  // PATH gets go/bin only when the function node is called, so the expected list below requires
  // that the shell was asked after such a call. The line break inside KEY must survive as well.
  program(".bash_profile",
          "PATH=/usr/bin; node() { PATH=\"$PATH:$HOME/go/bin:.\"; }; export OURS=shell KEY='of two\nlines' "
          "CODEX_HOME=~/codex");
  auto codex = program(".nvm/versions/node/v22/bin/codex", "echo \"$PATH $OURS $KEY $A $PELORA_INTERNAL_SECRET\"");
  // The empty entry and node_modules/.bin depend on the current folder. They are missing from the
  // expected PATH, as is the "." that the shell adds.
  path.set("/usr/bin::node_modules/.bin:/bin");
  ::unsetenv("CODEX_HOME");
  fakes::Variable ours("OURS", "own"), secret("PELORA_INTERNAL_SECRET", "of the bridge"),
      tools("PELORA_TOOLS_DIR", program("bundled/rg", "").parent_path());

  // Also those that start before the shell has answered.
  auto plain = run(patience, launcher.newCLICommand(patience, "codex", {}));
  // After the folders of the bridge, of codex itself and of the bundled tools come the shell's,
  // then those that only this process has. /usr/bin is in both and appears once.
  auto folders =
      fmt::format("{0}/.programs:{1}:{2}/bundled:/usr/bin:{2}/go/bin:/bin", worktreesFolder(*bridge->config()).string(),
                  codex.parent_path().string(), home().string());
  // OURS has the shell's value and not that of this process. The two blanks at the end stand
  // around A and before the secret, which are both empty.
  EXPECT_EQ(plain.output, folders + " shell of two\nlines  \n");
  auto more = run(patience, launcher.newCLICommand(patience, "codex", {}, {{"A", "1"}}));
  EXPECT_EQ(more.output, folders + " shell of two\nlines 1 \n");
  // CODEX_HOME is unset in this process, so this path can come only from the shell's answer.
  EXPECT_EQ(factsOf("codex").signIn->path(), home() / "codex/auth.json");

  // Only the shell's PATH contains this folder, yet a command without an environment of its own
  // finds the program there.
  program("go/bin/gh", "echo found");
  EXPECT_EQ(run(patience, {.program = "gh"}).output, "found\n") << "commands of the bridge itself";
}

// Laptops change networks.
TEST_F(Launching, TheWayToTheNetworkIsNotTakenForTheShellsOwn) {
  // The proxy is there while the shell is asked and gone afterwards. Taken for a variable of the
  // shell, it would stay in force after the network had changed.
  Environment::alsoSet([] { return Variables{{"https_proxy", "http://office:3128"}}; });
  launcher.awaitLoginShell(patience);
  Environment::alsoSet([] { return Variables(); });
  EXPECT_EQ(environmentVariable("https_proxy"), "");
}

TEST_F(Launching, ProgramsUnpackTheirLibrariesWhereNoOtherAgentCanWrite) {
  auto folderOf = [](const Command& command) { return fs::path(command.environment->get("BUN_TMPDIR")); };
  auto folder = folderOf(launcher.newCLICommand(patience, "claude", {}));
  EXPECT_EQ(folder.parent_path(), bridge->config()->dataFolder());
  EXPECT_EQ(fakes::modeOf(folder), 0700);
  // Commands that are built in the other way must use the same folder.
  for (std::string agent : {"claude", "opencode"}) {
    auto executable = resolveManagedCLIExecutable(launcher, patience, agent);
    EXPECT_EQ(folderOf(managedCLICommand(launcher, executable, {}, home())), folder);
  }

  // Making the next command clears the folder: a library that is an hour old goes, a new one
  // stays.
  ASSERT_TRUE(files::create(folder / ".old.node", "") && files::create(folder / ".new.node", ""));
  fs::last_write_time(folder / ".old.node", fs::file_time_type::clock::now() - 1h);
  (void)launcher.newCLICommand(patience, "claude", {});
  EXPECT_FALSE(fs::exists(folder / ".old.node"));
  EXPECT_TRUE(fs::exists(folder / ".new.node"));
}

TEST_F(Launching, AgentsDontReachTheTmuxThatThisProcessWasStartedIn) {
  fakes::Variable tmux("TMUX", "/tmp/tmux-1000/default,4711,0");
  program(".bash_profile", "export ASKED=$TMUX");  // some ask it for the socket of their keys
  const auto environment = launcher.newCLICommand(patience, "claude", {}).environment;
  EXPECT_EQ(environment->get("ASKED"), "/tmp/tmux-1000/default,4711,0");
  // What precedes the first comma is the path of the socket, so this names none. As the value
  // isn't empty, start-up files that test TMUX, like the one in the first test, don't start tmux.
  EXPECT_EQ(environment->get("TMUX"), ",");
  EXPECT_NE(environment->get("TMUX_TMPDIR"), "");
}

TEST_F(Launching, NoDaemonOfGradleThatEndsWithAnAgentServesOthers) {
  fakes::Variable users("GRADLE_OPTS", "-Xmx1g");
  auto options = [&] { return launcher.newCLICommand(patience, "claude", {}).environment->get("GRADLE_OPTS"); };
  // The user's options stay in front, and the added one is quoted as a whole.
  EXPECT_THAT(options(), testing::StartsWith(R"(-Xmx1g "-Dorg.gradle.daemon.registry.base=/)"));
  // Two commands get different registries, so a Gradle started by one agent doesn't find the
  // daemon of another.
  EXPECT_NE(options(), options());
}

TEST_F(Launching, GitOfAgentsRunsNothingForARepositoryAmongTheFiles) {
  // Git takes a folder with HEAD, objects and refs for a repository. There git status would run
  // the command in fsmonitor, which creates the file sprung.
  auto sprung = home() / "sprung", assets = home() / "app/assets";
  for (const auto* folder : {"objects", "refs"}) fs::create_directories(assets / folder);
  fakes::need(files::replace(assets / "HEAD", "ref: refs/heads/main\n"));
  fakes::need(files::replace(assets / "config",
                             "[core]\nrepositoryformatversion = 0\nbare = false\nworktree = .\n"
                             "fsmonitor = \"touch ~/sprung; false\"\n"));
  program("path/codex", "git status");
  auto agent = launcher.newCLICommand(patience, "codex", {}, {{"A", "1"}});
  auto managed = managedCLICommand(launcher, resolveManagedCLIExecutable(launcher, patience, "codex"), {}, assets);
  agent.folder = assets;
  // Git has to refuse the folder for both ways of building a command; that status fails isn't
  // enough without the missing file.
  for (const auto& command : {agent, managed}) EXPECT_FALSE(run(patience, command).succeeded());
  EXPECT_FALSE(fs::exists(sprung));

  // The counterpart: with the environment of the user's terminal the same command does create the
  // file, which proves that the configuration above works.
  agent.environment = launcher.cliChildEnv(launcher.resolveCLILaunch(patience, "codex"));  // the user's terminal
  (void)run(patience, agent);
  EXPECT_TRUE(fs::exists(sprung));
}

TEST_F(Launching, AProgramThatTheUserNamesCountsOnceItHasAnswered) {
  program("path/codex", "");
  // Leaves a line in the log whenever it is asked for its version, so the log shows how often that
  // happened. The blank in its name must not split the path.
  auto named = program("my codex", "[ \"$1\" = --version ] && echo asked >> \"$HOME/log\"");
  // The blanks around the path are stored too and have to be ignored when it is used.
  auto choose = [&](const std::string& file) {
    ASSERT_TRUE(bridge->device().storeDevEnvironment({.target = "host", .codexPath = " " + file + " "}));
  };
  choose(named);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(launcher.resolveCLILaunch(patience, "codex"), named);
  // Two lookups, one question: the answer of a program that works is remembered.
  EXPECT_EQ(files::read(home() / "log").value(), "asked\n");
  EXPECT_EQ(launcher.cliDiag(patience, "codex").detail, "found on PATH");

  // A named program that fails or is missing gives nothing at all, even though path/codex is still
  // there to fall back on.
  choose(program("broken", "exit 1"));
  EXPECT_EQ(launcher.resolveCLILaunch(patience, "codex"), "");
  choose(home() / "missing");
  EXPECT_EQ(launcher.resolveCLILaunch(patience, "codex"), "");
}

TEST_F(Launching, PrefersTheOpenCodeThatComesWithTheApplication) {
  fakes::Variable staged("OPENCODE_DIR", home() / "staged");
  auto own = program("path/opencode", "");
  // A folder without a program in it doesn't count, so the one on the path is taken until a
  // version lies below active.
  fs::create_directories(home() / "staged/opencode-x64");
  EXPECT_EQ(launcher.resolveOpencodeBinary(patience).value(), own);
  auto version = program("staged/active/1.18.2/opencode", "");
  EXPECT_EQ(launcher.resolveOpencodeBinary(patience).value(), version);
  EXPECT_EQ(found("opencode"), version);
  auto codex = program("path/codex", "");
  program("staged/codex", "");
  EXPECT_EQ(found("codex"), codex) << "whatever else lies there";
}

TEST_F(Launching, TellsWhereAMissingProgramWasLookedFor) {
  auto [isThere, detail] = launcher.cliDiag(patience, "cursor");
  EXPECT_FALSE(isThere);
  // The message has the name of the program, which differs from that of the agent.
  EXPECT_THAT(detail, StartsWith("cursor-agent not found. "));
  // An agent that isn't known gets the message for Claude.
  EXPECT_EQ(cliNotFoundMessage("other"), "claude CLI not found on PATH. Install it and ensure it is signed in.");
}

TEST_F(Launching, FindsNothingInASubsystemThatThereIsnt) {
  // Neither the codex on this machine's path nor the path stored for claude may be used in place
  // of one inside the subsystem.
  program("path/codex", "");
  ASSERT_TRUE(bridge->device().storeDevEnvironment({.target = "wsl", .distro = "Debian", .claudePath = "/bin/true"}));
  for (const auto* agent : {"claude", "codex"}) EXPECT_EQ(launcher.resolveCLILaunch(patience, agent), "");
}

TEST(CLIErrors, TellWhatTheUserCanDo) {
  // The first text has both a missing command and a 401, and the missing command wins. In the
  // third, the 401 inside the time stamp must not be read as a status, so the 429 decides. The
  // text of the error counts even when there is no output.
  const std::tuple<const char*, std::optional<Error>, const char*> cases[] = {
      {"sh: codex: command not found (401)", {}, "cli_missing"},
      {"Please run /LOGIN", {}, "cli_auth"},
      {"10:20:26.011401Z ERROR last status: 429 Too Many Requests", {}, "cli_usage"},
      {"", Error("exit status 1: Usage Limit reached"), "cli_usage"},
      {"You've hit your session limit · resets 9:46am (UTC)", {}, "cli_usage"},
      {"", {}, "cli_error"},
  };
  for (const auto& [output, error, code] : cases) EXPECT_EQ(classifyCLIError(output, error).code, code) << output;
}

TEST(CLIErrors, TellWhatPassesByItself) {
  // January 5th, 2026, 20:50:20 in local time: months count from 0 and years from 1900, and -1
  // leaves summer time to mktime.
  std::tm evening{.tm_sec = 20, .tm_min = 50, .tm_hour = 20, .tm_mday = 5, .tm_mon = 0, .tm_year = 126, .tm_isdst = -1};
  const auto now = Time::at(std::mktime(&evening));
  // A time of day gets a minute on top: 9pm is 9min 40s away and gives 10min 40s, and 8:50pm, 20
  // seconds ago, gives 40s rather than a day. A span such as 70 s is taken as it is, while 3 days
  // 2 hours gives 72h. Texts with a date still pass but give no pause. "Connection closed" alone
  // doesn't decide, as the MCP server that fails to start shows.
  const std::tuple<const char*, bool, Duration> cases[] = {
      {"fatal: unable to access 'x': The requested URL returned error: 502", true, 0s},
      {"Empty reply from server", true, 0s},
      {"gnutls_handshake() failed: The TLS connection was non-properly terminated.", true, 0s},
      {"git.test: openssl ssl_connect: ssl_error_syscall in connection to git.test:443", true, 0s},
      {"fatal: the remote end hung up unexpectedly", true, 0s},
      {"fetch-pack: unexpected disconnect; early EOF", true, 0s},
      {"ssh: connect to host git.test port 22: No route to host", true, 0s},
      {"HTTP 429: slow down; try again in 70 s", true, 70s},
      {"Rate limit reached. Please try again in 250ms.", true, 250ms},
      {"You've hit your usage limit. Try again in 3 days 2 hours.", true, 72h},
      {"You've hit your usage limit. Visit https://x.test/usage or try again at 9:04 PM.", true, 14min + 40s},
      {"You've hit your usage limit. Visit https://x.test/usage or try again at Jan 6th, 2026 9:04 PM.", true, 0s},
      {"You've hit your session limit · resets 9pm (Europe/Berlin)", true, 10min + 40s},
      {"You've hit your session limit · resets 8:50pm (Europe/Berlin)", true, 40s},
      {"You've hit your session limit · resets 12:05am (Europe/Berlin)", true, 3h + 15min + 40s},
      {"You've hit your weekly limit · resets Jan 9, 10am (Europe/Berlin)", true, 0s},
      {"API Error: Unable to connect to API (FailedToOpenSocket)", true, 0s},
      {"stream disconnected before completion: error sending request for url (https://x.test/v1/responses)", true, 0s},
      {"resolve lifecycle profile: pelora.test: host not found", true, 0s},
      {"cloud completion: pelora.test: connection closed without an answer", true, 0s},
      {"docker is not available: it hasn't answered within 10s, and may still be starting", true, 0s},
      {"Cannot connect to the Docker daemon at unix:///x.sock. Is the docker daemon running?", true, 0s},
      {"required MCP servers failed to initialize: pelora: connection closed: initialize response", false, 0s},
      {"The requested URL returned error: 403", false, 0s},
      {"! [rejected] (non-fast-forward)", false, 0s},
  };
  for (const auto& [words, passes, pause] : cases) {
    EXPECT_EQ(mayPass(withKindOfWords(Error(words))), passes) << words;
    EXPECT_EQ(pauseIn(words, now), pause) << words;
  }
  fakes::Variable zone("TZ", "America/New_York");  // the laptop has landed there
  // 20:50:20 UTC is 15:50:20 in New York, so 4pm is 9min 40s away, plus the minute. The zone must
  // be read anew, since it changed while the process was running.
  EXPECT_EQ(pauseIn("resets 4pm", *Time::parse("2026-01-05T20:50:20Z")), 10min + 40s);
}

}  // namespace
}  // namespace pelora::agents
