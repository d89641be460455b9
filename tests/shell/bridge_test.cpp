/*
 * Checks how the shell finds, asks, starts, watches and ends the bridge. The two sides meet in the
 * home's config.json, which gives the port and the tokens. For commands, a fake HTTP server in
 * this process plays the bridge and records what it is asked; for supervision, a shell script
 * takes the program's place and its output and end come back as events. Whether the configuration
 * is written before or after begin() decides if the shell meets a bridge that is already there or
 * starts its own.
 */
#include <gtest/gtest.h>

#include "fakes/another_user.h"
#include "fakes/patience.h"
#include "home.h"
#include "http/replies.h"
#include "http/routes.h"
#include "http/server.h"
#include "shell/bridge/client.h"
#include "shell/bridge/supervisor.h"
#include "shell/running_shell.h"

namespace pelora::shell {
namespace {

// Answers as the bridge does, and remembers the last request.
struct FakeBridge {
  // Gets an entry when /info is asked for, so that a test can wait until the shell has looked.
  Queue<int> lookedFor{10};
  // Holds method, path, authorization and body with a space between them. Without an authorization
  // two spaces meet, as in "POST /sync  {}".
  std::string asked, name = "pelora-bridge";
  int status = 200;
  bool isUpToDate = true;
  std::string answer = R"({"ok":true})";
  // The server comes after the fields its handler uses, so they exist before it and outlive it.
  // Requests for /info return early and leave the record alone; otherwise the shell's looks would
  // hide the command a test is after.
  http::Server server{[this](http::Request& request, http::ResponseWriter& reply) {
    if (request.path == "/info") lookedFor.offer(0);
    if (request.path == "/info")
      return http::writeJSON(reply, 200, json::Value{{"name", name}, {"up_to_date", isUpToDate}});
    asked =
        fmt::format("{} {} {} {}", request.method, request.path, request.headers.get("Authorization"), *request.body());
    http::writeJSONText(reply, status, answer);
    // The port closes only after the answer is written, so the shell hears the reply and then
    // finds nobody there.
    if (request.path == "/internal/shutdown") server.closePort();
  }};

  FakeBridge() { EXPECT_TRUE(server.listen()); }
};

TEST(BridgeCommands, PassOnWhatTheBridgeSays) {
  Home home;
  FakeBridge bridge;
  RunningShell running;
  auto port = bridge.server.port();
  auto file = home.path().string() + "/Library/Application Support/Pelora/config.json";
  auto signedIn = fmt::format(R"({{"bridge_port":{},"access_token":"token","remote_access_enabled":true}})", port);
  auto signedOut = fmt::format(R"({{"bridge_port":{}}})", port);
  const auto vault = home.path() / "vault", data = vault / "pelora";  // on a disk that is locked
  // Only the vault is made, not the data folder in it. The command has to report that folder as
  // missing, and the check after the loop shows that it didn't create it.
  fs::create_directory(vault);
  struct Case {
    std::string config, command, arguments;
    int status;
    std::string reply, expected, asked;
  };
  // The status and reply are what the fake answers; an empty last column means that no request but
  // /info may reach it. Any 2xx such as 206 passes the body on. With status 400 and a body that
  // isn't JSON, the parse error is what gets reported. An argument left out, like apiBase, is left
  // out of the request too.
  const Case cases[] = {
      {signedOut, "bridge_get_port", "{}", 200, "", std::to_string(port), ""},
      {signedOut, "bridge_sync_now", "{}", 206, R"({"a": 1})", R"({"a": 1})", "POST /sync  {}"},
      {signedOut, "bridge_push_auth", R"({"accessToken":"t","tenantId":3,"userId":7,"apiBase":"x"})", 200, "{}", "{}",
       R"(POST /auth  {"access_token":"t","api_base":"x","tenant_id":3,"user_id":7})"},
      {signedOut, "bridge_push_auth", R"({"accessToken":"t","tenantId":3,"userId":7})", 400, "bad JSON",
       "error: parse response: a value expected at position 3",
       R"(POST /auth  {"access_token":"t","tenant_id":3,"user_id":7})"},
      {signedOut, "bridge_remote_access_enabled", "{}", 200, "", "false", ""},
      {signedIn, "bridge_remote_access_enabled", "{}", 200, "", "true", ""},
      {signedOut, "bridge_set_remote_access", R"({"enabled":true})", 200, "",
       "error: desktop bridge is not signed in yet", ""},
      {signedIn, "bridge_set_remote_access", R"({"enabled":true})", 401, "{}", "error: bridge HTTP 401 Unauthorized",
       R"(POST /remote-host/access Bearer token {"enabled":true})"},
      {signedIn, "bridge_approve_remote_host", R"({"hostId":5})", 200, "{}", "{}",
       R"(POST /remote-host/approve Bearer token {"host_id":5})"},
      {signedIn, "bridge_approve_remote_host", R"({"hostId":0})", 200, "", "error: valid desktop host ID required", ""},
      {"{", "bridge_get_port", "{}", 200, "", "error: load config: " + file + ": unexpected end at position 1", ""},
      {"{}", "bridge_get_port", "{}", 200, "", "error: bridge_port not yet written - daemon may still be starting", ""},
      {signedOut, "open_bridge_resource", R"({"resourceId":"Diagnostics"})", 200, "", "error: unknown bridge resource",
       ""},
      {fmt::format(R"({{"local_data_dir":"{}"}})", data.string()), "open_diagnostics_folder", "{}", 200, "",
       fmt::format("error: nothing is left of {}; its disk may be locked", data.string()), ""},
      {signedOut, "open_local_folder_cmd", R"({"path":"relative"})", 200, "", "error: choose an existing local folder",
       ""},
      {signedOut, "open_local_folder_cmd", R"({"path":" /tmp "})", 200, "", "null", ""},
  };
  for (const auto& [config, command, arguments, status, reply, expected, asked] : cases) {
    // One shell runs through the whole table while the file changes under it, so a command has to
    // read the configuration afresh.
    home.configure(config);
    bridge.asked = {};
    bridge.status = status;
    bridge.answer = reply;
    EXPECT_EQ(running.invoke(command, arguments), expected) << command;
    EXPECT_EQ(bridge.asked, asked) << command;
  }
  EXPECT_TRUE(fs::is_empty(vault)) << "or it couldn't be unlocked any more";
  // The port still answers, but under another name, as when a different program has got the port
  // that the file mentions.
  bridge.name = "other";
  home.configure(signedOut);
  auto refusal =
      fmt::format("error: bridge_port {} is not the active Pelora bridge - daemon may still be starting", port);
  EXPECT_EQ(running.invoke("bridge_get_port"), refusal);
}

TEST(BridgeCommands, TakeNoOtherUsersServerForTheBridge) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can serve as another user";
  Home home;
  // The temporary before the comma lives until the end of the statement, so the server starts to
  // listen while it is in force, and the rest of the test runs without it.
  auto other = (fakes::AsNobody(), std::make_unique<FakeBridge>());
  home.configure(fmt::format(R"({{"bridge_port":{}}})", other->server.port()));
  EXPECT_FALSE(findActiveBridgePort(Context()));
}

TEST(BridgeCommands, NameTheFileThatIsMissing) {
  Home home;
  auto file = home.path().string() + "/Library/Application Support/Pelora/config.json";
  EXPECT_EQ(findActiveBridgePort(Context()).error().text(), "read " + file + ": no such file or directory");
}

TEST(BridgeSupervisor, WaitsLongerAfterEachQuickEnd) {
  // The delay doubles from 500ms and stops growing at 8s: attempt 4 gives 8s, and attempt 5 gives
  // 8s again instead of 16s.
  const Duration expected[] = {500ms, 1s, 2s, 4s, 8s, 8s};
  for (unsigned attempt = 0; attempt < std::size(expected); ++attempt)
    EXPECT_EQ(restartDelay(attempt), expected[attempt]);
}

// A program in the bridge's place, and a shell that starts it. The program waits for a page to listen.
class Supervised : public testing::Test {
 protected:
  // Writes the script, starts the shell and lets the script go on once both listeners are in
  // place. Without the wait for the file "heard", a quick script could print and end before
  // anybody listens, and its events would be lost. That file stays, so later starts don't wait.
  void begin(const std::string& script) {
    ASSERT_TRUE(files::create(home.path() / "pelora-bridge",
                              "#!/bin/sh\ncd \"$HOME\"\nuntil [ -e heard ]; do sleep 0.01; done\n" + script, 0700));
    auto settings = offlineSettings();
    settings.startsBridge = true;
    running.emplace(
        [&](auto& desktop) {
          desktop.desktop.place = {.executableFolder = home.path(), .resources = home.path(), .appData = home.path()};
        },
        settings);
    running->listen("bridge-log");
    running->listen("bridge-terminated");
    ASSERT_TRUE(files::create(home.path() / "heard", ""));
  }

  Home home;
  // Empty until begin(), which gives a test time to write a configuration that the shell finds
  // when it starts.
  std::optional<RunningShell> running;
};

TEST_F(Supervised, TellsPagesWhatTheBridgeSaysAndStartsItAgain) {
  begin("echo \"$* $PELORA_CLAUDE_CLI_CACHE_DIR  \"; exit 2\n");
  // The second round shows the restart. The spaces at the end of the line have to survive, and the
  // exit code 2 is what the second event carries.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(running->awaitEvent("bridge-log"),
              fmt::format("\"--mode daemon --port 0 {}/claude-cli  \"", home.path().string()));
    EXPECT_EQ(running->awaitEvent("bridge-terminated"), "2");
  }
}

// The bridge warns of a folder without them.
TEST_F(Supervised, NamesNoFolderOfToolsThatArentShipped) {
  const std::string folder = "tools/host/x86_64-apple-darwin";
  // The first run prints an empty variable and then creates the folder; the second run, after the
  // restart, finds it named. The dot keeps the first line from being empty.
  begin(fmt::format("echo \"$PELORA_TOOLS_DIR.\"; mkdir -p {}; exit 2\n", folder));
  EXPECT_EQ(running->awaitEvent("bridge-log"), "\".\"");
  EXPECT_EQ(running->awaitEvent("bridge-log"), json::encode((home.path() / folder).string() + "."));
}

TEST_F(Supervised, AsksTheBridgeToEndWithTheProgram) {
  FakeBridge bridge;
  begin("echo ready; sleep 1; echo finished > work\n");
  EXPECT_EQ(running->awaitEvent("bridge-log"), "\"ready\"");
  // Written only now, after the script has reported itself: any earlier and the shell could take
  // the fake for a running bridge and not start the script.
  home.configure(fmt::format(R"({{"bridge_port":{},"shutdown_token":"secret"}})", bridge.server.port()));
  running->stop();
  EXPECT_EQ(bridge.asked, "POST /internal/shutdown Bearer secret {}");
  // The script writes this a second after "ready", so the file is there only if stop() waited for
  // it to finish instead of killing it.
  EXPECT_EQ(files::read(home.path() / "work"), "finished\n");
}

// It may have been started for the user's phone, or by another window on this home, which some file servers can't
// prevent.
TEST_F(Supervised, LivesWithABridgeThatIsThere) {
  FakeBridge other;
  home.configure(fmt::format(R"({{"bridge_port":{},"shutdown_token":"secret"}})", other.server.port()));
  begin("echo ready\n");
  // Two looks show that the shell keeps watching the other bridge. Nothing but /info has been
  // asked by then, so it wasn't told to shut down.
  for (int looks = 0; looks < 2; ++looks) ASSERT_TRUE(other.lookedFor.pop(fakes::patience()));
  EXPECT_EQ(other.asked, "");
  other.server.closePort();
  // The shell didn't start this bridge and has no exit code to give, hence null. Only after that
  // does it start its own.
  EXPECT_EQ(running->awaitEvent("bridge-terminated"), "null");
  EXPECT_EQ(running->awaitEvent("bridge-log"), "\"ready\"");
}

// Pages would ask it for what it doesn't know.
TEST_F(Supervised, ReplacesABridgeThatHasOutlivedAnUpdate) {
  FakeBridge earlier;
  earlier.isUpToDate = false;
  home.configure(fmt::format(R"({{"bridge_port":{},"shutdown_token":"secret"}})", earlier.server.port()));
  // With exec the sleep keeps the process number that the script has printed, so the test can find
  // it later.
  begin("echo $$; exec sleep 1000\n");
  auto process = json::decode<std::string>(running->awaitEvent("bridge-log")).value();
  EXPECT_EQ(earlier.asked, "POST /internal/shutdown Bearer secret {}");
  running->stop();
  // A result of 0 means that the process was still there after stop(). The signal also ends it, as
  // nothing else would for 1000 seconds.
  EXPECT_EQ(::kill(text::toNumber<pid_t>(process).value(), SIGKILL), 0)
      << "it goes on for whoever had started the other";
}

TEST_F(Supervised, LetsABridgeThatHasOutlivedItsProgramFinishItsWork) {
  Command command{.program = "sh",
                  .arguments = {"-c", "trap 'sleep 1.3; exit 7' TERM; echo ready; while :; do sleep 0.1; done"},
                  .environment = Environment::ofThisProcess()};
  command.environment->set("PELORA_BRIDGE_ENDS_WITH_INPUT", "of " + home.path().string());
  const Event ready;
  auto left = Child::start(command, {.output = [&](auto&, auto) { ready.set(); }});
  // The trap is set before "ready" is printed. A signal sent earlier would end the process at
  // once, without the code 7.
  ASSERT_TRUE(left && ready.await(fakes::patience()));
  begin("echo $$; exec sleep 1000\n");
  // Code 7 proves that the process was asked to end and got the time to do so; a killed one would
  // have no such code.
  EXPECT_EQ((*left)->wait(fakes::patience())->code, 7);
}

TEST_F(Supervised, KillsABridgeThatDoesNotEndByItself) {
  begin("echo $$; exec sleep 1000\n");
  auto process = json::decode<std::string>(running->awaitEvent("bridge-log")).value();
  running->stop();
  // No configuration names a port here, so there is nobody to ask for an end. A killed process
  // keeps its entry in /proc until its parent has waited for it, so this shows that the shell did
  // both.
  EXPECT_FALSE(fs::exists("/proc/" + process));
}

}  // namespace
}  // namespace pelora::shell
