/*
 * Starts the real bridge program as a child process and judges it from outside: by its log, its
 * exit status, its HTTP answers, its configuration file and its database. Home supplies the folder
 * and configuration of a test, and StartedBridge runs the program on it, so several runs on one
 * Home see what the earlier ones left. A daemon test first waits for the "listening on" line,
 * since the port that calls need is known from then on. After that it makes its calls and ends the
 * program by request, by signal or by closing its input. Some tests place fakes around it, such as
 * a cloud, a model server or another user.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <atomic>
#include <set>
#include <thread>

#include "bridge/daemon_lock.h"
#include "bridge/database.h"
#include "bridge/database_file.h"
#include "bridge/process_context.h"
#include "fakes/another_user.h"
#include "fakes/cloud_skills.h"
#include "fakes/model_file.h"
#include "http/plain_client.h"
#include "http/sockets.h"
#include "programs/started_bridge.h"
#include "wiki/document_writer.h"
#include "wiki/schema.h"

namespace pelora {
namespace {

// Port 0 lets the system pick a free port, so runs do not collide with each other or with a bridge
// already on the machine. Tests that need the number read bridgePort from the configuration once
// the program listens.
const std::vector<std::string> asDaemon = {"--mode", "daemon", "--port", "0"};

// A wrong option ends with status 2, a failure while starting with status 1. All the cases share
// one Home, because none of them gets as far as running.
TEST(BridgeProgram, SaysInOneLineWhyItCannotStart) {
  struct Case {
    std::vector<std::string> arguments;
    // `line` has to occur somewhere in the log, while `end` has to match the whole description of
    // how the process ended.
    std::string line, end;
  };
  // The socket stays open in `taken` until the test is over. If it were closed here, the port
  // would be free again and the third case would start a daemon that runs.
  auto taken = http::openPort("127.0.0.1", 0).value();
  auto port = std::to_string(http::portOf(taken));
  // /dev/null is a device and not a folder, so a path below it can't be opened on any machine, not
  // even by root.
  const Case cases[] = {
      {{"--prot", "1"}, "unknown option \"--prot\"", "exit status 2"},
      {{"--config", "/dev/null/config.json"}, "load config: /dev/null", "exit status 1"},
      {{"--mode", "daemon", "--port", port},
       "listen on 127.0.0.1:" + port + ": address already in use",
       "exit status 1"},
  };
  Home home;
  for (const auto& row : cases) {
    StartedBridge bridge(home, row.arguments);
    EXPECT_EQ(bridge.end(), row.end);
    EXPECT_THAT(bridge.log(), testing::HasSubstr(row.line));
  }
}

// The JSON breaks off inside the token's string. The message has to name the file and the field,
// which is enough to repair it, without quoting the value.
TEST(BridgeProgram, ABrokenConfigurationIsAClearLineWithoutTheToken) {
  Home home;
  ASSERT_TRUE(files::makeFolders(home.support()));
  auto file = home.support() / "config.json";
  ASSERT_TRUE(files::create(file, R"({"access_token": "eyJhbGciOi)"));
  StartedBridge bridge(home, asDaemon);
  EXPECT_EQ(bridge.end(), "exit status 1");
  // Looking for the first three characters of the token also catches a message that quotes a
  // shortened piece of it.
  EXPECT_THAT(bridge.log(), testing::AllOf(testing::HasSubstr("load config: " + file.string() + ": access_token: "),
                                           testing::Not(testing::HasSubstr("eyJ"))));
}

// People would find an empty Pelora, and some disks can't be unlocked any more when anything lies in their folder.
TEST(BridgeProgram, WaitsForTheDiskThatHasItsData) {
  Home home;
  // A plain folder plays the mount point. Renaming it to .vault and putting an empty one in its
  // place gives what a locked disk leaves: a path that exists with nothing below it.
  const auto disk = home.path() / "Vault", data = disk / "pelora", locked = home.path() / ".vault";
  ASSERT_TRUE(home.configuration()->update([&](Config& config) { config.localDataDir = data; }));
  // True if a daemon came to listen, took the request to end and left with status 0. A start that
  // fails gives false at once, with no request sent.
  auto runs = [&] {
    StartedBridge bridge(home, asDaemon);
    if (!bridge.wrote("listening on")) return false;
    return bridge.askToEnd() && bridge.end() == "exit status 0";
  };
  // This run lets the bridge work in the folder while the disk is there, so what is moved away
  // next is a folder that it has used.
  ASSERT_TRUE(runs());
  fs::rename(disk, locked);
  fs::create_directory(disk);
  // Both modes have to refuse, as either one could otherwise begin a new, empty set of data at
  // that path.
  for (const std::string mode : {"daemon", "stdio"}) {
    StartedBridge bridge(home, {"--mode", mode});
    EXPECT_EQ(bridge.end(), "exit status 1") << mode;
    EXPECT_THAT(bridge.log(), testing::HasSubstr("its disk may be locked")) << mode;
  }
  // An exit with an error is not enough: a single file or folder made before the refusal would
  // already lie in the mount point.
  EXPECT_TRUE(fs::is_empty(disk));
  fs::remove(disk);
  fs::rename(locked, disk);
  // The refusals must leave nothing behind that hinders a later start, so the same configuration
  // works again once the disk is back.
  EXPECT_TRUE(runs());
}

// It may have been started by SSH, and go on when its user has logged out.
TEST(BridgeProgram, OutlivesTheDesktopSessionThatItWasStartedIn) {
  Home home;
  // Carries the first line that dbus-daemon prints, the address of its bus, from the callback that
  // reads its output to the test.
  Queue<std::string> addresses{1};
  auto tell = [&](std::string_view line) { addresses.offer(std::string(line)); };
  // With --nofork the bus stays in this very child, so ending the child later really ends the bus.
  auto session = Child::start({.program = "dbus-daemon", .arguments = {"--session", "--nofork", "--print-address"}},
                              {byLine(tell), {}});
  ASSERT_TRUE(session) << session.error().text();
  auto command = home.command(asDaemon);
  command.environment->set("DBUS_SESSION_BUS_ADDRESS", addresses.pop(fakes::patience()).value());
  StartedBridge bridge(home, std::move(command));
  ASSERT_TRUE(bridge.wrote("listening on"));
  // Asks for the proxy while the bus is still there, so that the bridge has done this work inside
  // the session before the session ends.
  ASSERT_TRUE(bridge.call("GET", "/internal/proxy?url=https://far.test/"));
  (*session)->end(5s);
  // Running out of time is the success here: the process is still there one second after its bus
  // has gone.
  EXPECT_FALSE(bridge.child().wait(Context().within(1s)));
  ASSERT_TRUE(bridge.askToEnd());
  EXPECT_EQ(bridge.end(), "exit status 0");
}

// In this mode the end of input is the normal way to stop, so it gives status 0 and not an error.
TEST(BridgeProgram, ServesAnAgentUntilItsInputEnds) {
  Home home;
  StartedBridge bridge(home, {"--mode", "stdio"});
  EXPECT_TRUE(bridge.wrote("stdio MCP server ready - awaiting initialize"));
  ASSERT_TRUE(bridge.child().write(Context(), "{\"jsonrpc\":\"2.0\",\"id\":1,\"method\":\"initialize\"}\n"));
  EXPECT_TRUE(bridge.wrote("\"protocolVersion\":\"2024-11-05\""));
  bridge.child().closeInput();
  EXPECT_EQ(bridge.end(), "exit status 0");
  EXPECT_THAT(bridge.log(), testing::HasSubstr("stdin closed - exiting"));
  // Port 0 in the configuration shows that a stdio run has not entered itself there as a daemon
  // would.
  EXPECT_EQ(home.config().bridgePort, 0);
}

// Else an agent would write what is for one workspace into another that its user has opened meanwhile. One that the
// user has started may go on there once it knows.
TEST(BridgeProgram, AnAgentsToolsServeOnlyTheAccountThatItWorksFor) {
  fakes::Cloud cloud;
  Home home;
  // Signs in to a workspace by writing the configuration file, as another process would. A bridge
  // that already runs has to notice the change from the file.
  auto open = [&](std::uint64_t tenant) {
    ASSERT_TRUE(home.configuration()->update([&](Config& config) {
      config.apiBase = cloud.apiBase();
      config.accessToken = fakes::Cloud::usualToken;
      config.tenantID = tenant;
      config.userID = 7;
      config.writeEnabled = true;
    }));
  };
  // Without a context file the program serves whatever account is configured, and may follow a
  // change after telling of it. With one it is bound to tenant 3 and user 7, and has to refuse
  // while tenant 4 is open.
  for (bool registeredByUser : {false, true}) {
    open(3);
    std::vector<std::string> arguments = {"--mode", "stdio"};
    if (!registeredByUser) {
      auto context = newMCPProcessContext({cloud.apiBase(), 3, 7}, "12", "", {});
      arguments.insert(arguments.end(), {"--mcp-context", *writeMCPProcessContext(home.path(), context)});
    }
    StartedBridge bridge(home, arguments);
    auto write = [&](std::string_view title) {
      EXPECT_TRUE(bridge.child().write(
          Context(), fmt::format(R"({{"id":1,"method":"tools/call","params":{{"name":"pelora_create_document",)"
                                 R"("arguments":{{"title":"{}","markdown":"x"}}}}}})"
                                 "\n",
                                 title)));
    };
    write("first");
    EXPECT_TRUE(bridge.wrote("\"id\":1,"));
    // Counted after the first document has arrived. The cloud is shared by both rounds, so the
    // checks compare with this number and not with a fixed one.
    auto before = cloud.documents().size();
    open(4);
    write("second");
    EXPECT_TRUE(bridge.wrote("Another Pelora workspace"));
    EXPECT_EQ(cloud.documents().size(), before);
    if (!registeredByUser) {  // the copy of its own account's wiki is here all the time
      EXPECT_TRUE(bridge.child().write(
          Context(), "{\"id\":2,\"method\":\"tools/call\",\"params\":{\"name\":\"pelora_list_recent\"}}\n"));
      EXPECT_TRUE(bridge.wrote("first"));
      // Going back to tenant 3 lets the bound program write again. The one that the user
      // registered stays at tenant 4, where its next writes have to succeed.
      open(3);
    }
    // Writes may still be refused just after the change, so they are repeated until a document
    // arrives or patience runs out.
    for (auto patience = fakes::patience(); cloud.documents().size() == before && !patience.ended();) {
      write("third");  // what comes at once may be of the same message
      EXPECT_TRUE(bridge.wrote("\"id\":1,"));
    }
    // Exactly one more: the loop stops at the first write that arrives, and a refused write must
    // not turn up later.
    EXPECT_EQ(cloud.documents().size(), before + 1);
    bridge.child().closeInput();
    EXPECT_EQ(bridge.end(), "exit status 0");
  }
}

// Some agents start their tools with hardly any variables.
TEST(BridgeProgram, ShowsAnAgentsToolsTheWayToTheNetwork) {
  fakes::Cloud cloud;
  Home home;
  ASSERT_TRUE(home.configuration()->update([&](Config& config) {
    // Names under .test are reserved and have no address, so this cloud can be reached only
    // through a proxy.
    config.apiBase = text::replaceAll(cloud.apiBase(), "127.0.0.1", "behind-the-proxy.test");
    config.accessToken = fakes::Cloud::usualToken;
    config.userID = 7;
    config.writeEnabled = true;
  }));
  auto command = home.command(asDaemon);
  command.environment->set("http_proxy", cloud.apiBase().substr(0, cloud.apiBase().find('/', 8)));
  StartedBridge daemon(home, command);
  ASSERT_TRUE(daemon.wrote("listening on 127.0.0.1:"));
  // Only the daemon's command was given http_proxy. These tools have to find the way with the
  // daemon's help, so it must be listening before they start.
  StartedBridge tools(home, {"--mode", "stdio"});
  ASSERT_TRUE(tools.child().write(Context(),
                                  R"({"id":1,"method":"tools/call","params":{)"
                                  R"("name":"pelora_create_document","arguments":{"title":"Far","markdown":"x"}}})"
                                  "\n"));
  EXPECT_TRUE(tools.wrote("\"id\":1,"));
  // MCP marks the result of a failed tool call with isError, and such a result still carries the
  // id. The answer awaited above would therefore not prove success.
  EXPECT_THAT(tools.log(), testing::Not(testing::HasSubstr("isError")));
}

// Else an agent makes what nobody takes, or hears that its user has given no answer.
TEST(BridgeProgram, OffersAnAgentOnlyTheWaysToItsUserThatThereAre) {
  constexpr auto conversation = "PELORA_CONVERSATION_ID";
  const struct {
    // Without a conversation none of the three tools is offered, and with one all are. Forbidding
    // questions takes them all away again, but in a remote session the Word document stays, as it
    // is not a question to the user.
    Variables variables;
    std::set<std::string> offered;
  } cases[] = {
      {{}, {}},
      {{{conversation, "7"}}, {"propose_edit", "ask_user", "create_word_document"}},
      {{{conversation, "7"}, {noQuestionsVariable, "1"}}, {}},
      {{{conversation, "7"}, {noQuestionsVariable, "1"}, {remoteSessionVariable, "1"}}, {"create_word_document"}},
  };
  for (const auto& [variables, offered] : cases) {
    Home home;
    auto command = home.command({"--mode", "stdio"});
    for (const auto& [name, value] : variables) command.environment->set(name, value);
    StartedBridge bridge(home, command);
    ASSERT_TRUE(bridge.child().write(Context(), "{\"id\":1,\"method\":\"tools/list\"}\n"));
    // Input ends right behind the request, yet the request still has to be answered. Waiting for
    // the end also makes the log complete, so a missing tool is truly not offered.
    bridge.child().closeInput();
    EXPECT_EQ(bridge.end(), "exit status 0");
    for (std::string tool : {"propose_edit", "ask_user", "create_word_document"}) {
      EXPECT_EQ(bridge.log().find(text::quote(tool)) != std::string::npos, offered.contains(tool)) << tool;
    }
  }
}

// The agent asks for both within milliseconds of starting the program, and never again.
TEST(BridgeProgram, GivesAnAgentTheSkillsOfItsOrganisation) {
  fakes::Cloud cloud;
  fakes::CloudSkills skills(cloud);
  // The "always_on" skill has to come whole with the answer to initialize. The other is listed by
  // its description, and its text comes when load_skill asks for it.
  skills.set({{1, "tone", "", "", "Be kind.", "always_on"}, {2, "release", "", "How to release", "Tag it."}});
  Home home;
  ASSERT_TRUE(home.configuration()->update([&](Config& config) {
    config.apiBase = cloud.apiBase();
    config.accessToken = fakes::Cloud::usualToken;
    config.userID = 7;
  }));
  StartedBridge bridge(home, {"--mode", "stdio"});
  const std::pair<const char*, const char*> calls[] = {
      {R"({"id":1,"method":"initialize"})", "Be kind."},
      {R"({"id":2,"method":"tools/list"})", "- release: How to release"},
      {R"({"id":3,"method":"tools/call","params":{"name":"load_skill","arguments":{"name":"release"}}})", "Tag it."},
  };
  for (const auto& [line, answer] : calls) {
    ASSERT_TRUE(bridge.child().write(Context(), fmt::format("{}\n", line)));
    EXPECT_TRUE(bridge.wrote(answer)) << line;
  }
  bridge.child().closeInput();
  EXPECT_EQ(bridge.end(), "exit status 0");

  // One that the daemon has started has them in its prompt.
  auto own = newMCPProcessContext(accountOf(home.config()), "1", "", {});
  // The account is the same as before, so the context file is what makes the difference.
  StartedBridge another(home, {"--mode", "stdio", "--mcp-context", writeMCPProcessContext(home.path(), own).value()});
  ASSERT_TRUE(another.child().write(Context(), fmt::format("{}\n", calls[0].first)));
  EXPECT_TRUE(another.wrote("serverInfo"));
  // Absence means something only after the answer to initialize has come, which is why serverInfo
  // is awaited first.
  EXPECT_EQ(another.log().find("Be kind."), std::string::npos);
}

// The daemon starts signed out, and the sign-in is written by this process. The next call has to
// show it, without a restart or a message to the daemon.
TEST(BridgeProgram, TakesASignInFromItsFile) {
  Home home;
  StartedBridge bridge(home, asDaemon);
  ASSERT_TRUE(bridge.wrote("listening on 127.0.0.1:"));
  EXPECT_THAT(bridge.call("GET", "/info")->body, testing::HasSubstr("\"signed_in\":false"));
  ASSERT_TRUE(home.configuration()->update([](Config& config) {
    config.apiBase = "http://127.0.0.1:9";
    config.accessToken = "token";
  }));
  EXPECT_THAT(bridge.call("GET", "/info")->body, testing::HasSubstr("\"signed_in\":true"));
}

// The cloud is given a token that differs from its usual one, so that it refuses the bridge's
// calls.
TEST(BridgeProgram, TellsOnceThatTheSignInHasExpired) {
  fakes::Cloud cloud;
  Home home;
  ASSERT_TRUE(home.configuration()->update([&](Config& config) {
    config.apiBase = cloud.apiBase();
    config.accessToken = "old-token";
  }));
  StartedBridge bridge(home, asDaemon);
  ASSERT_TRUE(bridge.wrote("listening on 127.0.0.1:"));
  EXPECT_THAT(bridge.call("POST", "/sync")->body, testing::HasSubstr("the sign-in has expired - open Pelora Desktop"));
  // Waits until the cloud has had eight calls of any kind. Ending sooner could hide a message that
  // is repeated with each refusal.
  cloud.calls({}, 8);
  EXPECT_EQ(bridge.askToEnd()->status, 202);
  EXPECT_EQ(bridge.end(), "exit status 0");
  // Splitting gives one piece more than there are matches, so 2 pieces mean that the text occurs
  // once.
  EXPECT_EQ(text::split(bridge.log(), "the sign-in has expired").size(), 2u) << bridge.log();
}

TEST(BridgeProgram, OffersLessWhenHosted) {
  Home home;
  StartedBridge bridge(home, {"--mode", "daemon", "--runtime", "hosted"});
  ASSERT_TRUE(bridge.wrote("listening on 127.0.0.1:"));
  auto info = bridge.call("GET", "/info", {}, {{"Host", "agents.example.com"}});  // as it is called there
  EXPECT_THAT(info->body, testing::HasSubstr("\"runtime\":\"hosted\""));
  // These have to be missing altogether, hence 404 and not a refusal.
  for (auto path : {"/auth", "/config/dev-environment", "/remote-host/identity", "/mcp/messages", "/sync"}) {
    EXPECT_EQ(bridge.call("POST", path)->status, 404) << path;
  }
  EXPECT_THAT(bridge.call("GET", "/health/providers")->body, testing::HasSubstr("\"codex-desktop\""));
}

// Whoever gets an answer has a shell.
TEST(BridgeProgram, AnswersOtherUsersOnlyWhenHosted) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can call as another user";
  for (const std::string runtime : {"desktop", "hosted"}) {
    Home home;
    StartedBridge bridge(home, {"--mode", "daemon", "--runtime", runtime});
    ASSERT_TRUE(bridge.wrote("listening on 127.0.0.1:"));
    auto port = int(home.config().bridgePort);
    // The AsNobody object lives until the end of this statement, so the connection is opened as
    // the other user while the rest of the test runs as root.
    http::PlainClient another = (fakes::AsNobody(), http::PlainClient(port));
    another.send("GET /info HTTP/1.1\r\nHost: 127.0.0.1\r\nConnection: close\r\n\r\n");
    // A desktop bridge has to send nothing at all, not even an error. A hosted one answers, and
    // "Connection: close" lets readAll come to an end.
    EXPECT_EQ(another.readAll().empty(), runtime == "desktop");
  }
}

// Whoever stops it takes an open port for a program that hangs.
TEST(BridgeProgram, ClosesItsPortBeforeItsLastRequestsEnd) {
  for (bool bySignal : {false, true}) {
    Home home;
    StartedBridge bridge(home, asDaemon);
    ASSERT_TRUE(bridge.wrote("listening on 127.0.0.1:"));
    int port = home.config().bridgePort;
    http::PlainClient unfinished(port);
    // Announces 9 bytes of body and sends none, so this request stays open until the client hangs
    // up.
    unfinished.send("POST /auth HTTP/1.1\r\nHost: localhost\r\nContent-Length: 9\r\n\r\n");
    // The open request must not hold up others, and the bridge is seen to work before it is told
    // to end.
    EXPECT_EQ(bridge.call("GET", "/info")->status, 200);
    if (bySignal) {
      bridge.child().signal(SIGTERM);
    } else {
      EXPECT_EQ(bridge.askToEnd()->status, 202);
    }
    while (http::PlainClient(port).connected()) std::this_thread::yield();
    // The port is closed by now, but a wait of no length has to time out: the process is still
    // there for its unfinished request.
    EXPECT_TRUE(bridge.child().wait(Context().within(0s)).error().is(errors::timedOut));
    unfinished.hangUp();
    EXPECT_EQ(bridge.end(), "exit status 0");
  }
}

TEST(BridgeProgram, EndsWithTheShellThatHoldsItsInput) {
  // The variable turns the end of input into a reason to stop. Without it a daemon goes on, as one
  // started in the background may have no input.
  for (bool byShell : {true, false}) {
    Home home;
    auto command = home.command(asDaemon);
    if (byShell) command.environment->set("PELORA_BRIDGE_ENDS_WITH_INPUT", "1");
    StartedBridge bridge(home, command);
    ASSERT_TRUE(bridge.wrote("listening on 127.0.0.1:"));
    bridge.child().closeInput();
    // The 30 seconds are a limit that a good run does not use up. The 300 milliseconds are waited
    // out in full, since there the process has to survive.
    auto ended = bridge.child().wait(Context().within(byShell ? 30s : 300ms));
    EXPECT_EQ(ended ? ended->text() : "goes on", byShell ? "exit status 0" : "goes on");
  }
}

TEST(BridgeProgram, TakesOverOnlyFromOneThatEnds) {
  Home home;
  StartedBridge first(home, asDaemon);
  ASSERT_TRUE(first.wrote("listening on 127.0.0.1:"));
  int port = home.config().bridgePort;
  // The first daemon is running and has not been asked to end, so the second has to give up
  // instead of waiting.
  StartedBridge second(home, asDaemon);
  EXPECT_EQ(second.end(), "exit status 1");
  EXPECT_THAT(second.log(), testing::HasSubstr(fmt::format("already running on port {}\n", port)));
  // The one that failed must not have written its own port, or clients would lose the daemon that
  // runs.
  EXPECT_EQ(home.config().bridgePort, port);

  // Another configuration file makes it a separate bridge, which may run beside the first.
  auto other = home.path() / "other.json";
  StartedBridge beside(home, {"--mode", "daemon", "--config", other});
  EXPECT_TRUE(beside.wrote("listening on 127.0.0.1:"));

  // Holds the first daemon in its ending: its port closes, but it can't leave before this request
  // is over.
  http::PlainClient unfinished(port);
  unfinished.send("POST /auth HTTP/1.1\r\nHost: localhost\r\nContent-Length: 9\r\n\r\n");
  EXPECT_EQ(first.askToEnd()->status, 202);
  while (http::PlainClient(port).connected()) std::this_thread::yield();
  // Started while the first still lives, but now the first is on its way out. The new one has to
  // wait for it and then listen, where the second above gave up.
  StartedBridge next(home, asDaemon);
  unfinished.hangUp();
  EXPECT_TRUE(next.wrote("listening on 127.0.0.1:")) << next.log();
  EXPECT_EQ(first.end(), "exit status 0");
}

TEST(BridgeProgram, KeepsWhatItAcknowledgedWhenKilled) {
  Home home;
  // The highest user whose sign-in was answered with 200. It is kept across the rounds, so each
  // start is checked against all that was promised before.
  std::uint64_t acknowledged = 0;
  for (int round = 0; round < 6; ++round) {
    StartedBridge bridge(home, asDaemon);
    ASSERT_TRUE(bridge.wrote("listening on 127.0.0.1:")) << bridge.log();
    // More than what was acknowledged is allowed: if 41 was answered and the kill came after 42
    // was stored but before its answer, the file holds 42.
    EXPECT_GE(home.config().userID, acknowledged);
    EXPECT_EQ(home.config().accessToken, acknowledged == 0 ? "" : "secret-token");

    std::thread killer;
    for (auto user = acknowledged + 1;; ++user) {
      auto reply = bridge.call("POST", "/auth", fmt::format(R"({{"access_token":"secret-token","user_id":{}}})", user));
      if (!reply || reply->status != 200) break;
      acknowledged = user;
      // Begins with the first acknowledged call and runs beside the next ones, so the kill falls
      // at a different point of the writing each time. The loop ends when a call gets no answer.
      if (!killer.joinable()) killer = std::thread([&] { bridge.child().signal(SIGKILL); });
    }
    killer.join();
    EXPECT_EQ(bridge.end(), "signal: killed");
    EXPECT_THAT(bridge.log(), testing::Not(testing::HasSubstr("secret-token")));
  }
}

TEST(BridgeProgram, KeepsChatsWhereAnotherReleaseHasLeftWhatItCannotRead) {
  Home home;
  const auto file = home.support() / "data/cache.db";
  // What to replace in the stored table definitions, and by what. Each round damages what the
  // daemon started in that round has left, so a later pair has an effect only if the earlier
  // damage was mended.
  const std::pair<const char*, const char*> left[] = {
      {"fts5", "later"}, {"anyscript_2", "later"}, {"anyscript_2", "anyscript"}};
  for (auto [own, other] : left) {
    StartedBridge first(home, asDaemon);
    ASSERT_TRUE(first.wrote("listening on 127.0.0.1:")) << first.log();
    ASSERT_TRUE(first.askToEnd());
    first.end();
    // Opened after the daemon has ended, and closed at the end of the round, before the next one
    // starts.
    auto database = Database::open(file).value();
    ASSERT_TRUE(database->run({R"(INSERT INTO pending_messages (conversation_id, role, content, created_at)
                                    VALUES ('1', 'user', 'Hello', '2026-01-01T00:00:00Z'))"}));
    // SQLite refuses changes to sqlite_schema unless this is on. It holds for this connection.
    ASSERT_TRUE(database->run({"PRAGMA writable_schema = ON"}));
    ASSERT_TRUE(database->run({"UPDATE sqlite_schema SET sql = replace(sql, ?, ?)", {own, other}}));
  }
  StartedBridge bridge(home, asDaemon);
  ASSERT_TRUE(bridge.wrote("listening on 127.0.0.1:")) << bridge.log();
  std::int64_t messages = 0;
  // The inner count makes the query touch the search index too. It fails if the index can't be
  // read and gives 0 if the index has rows, so one number checks both tables.
  const Query count = {"SELECT count(*) FROM pending_messages WHERE (SELECT count(*) FROM documents_fts) = 0"};
  ASSERT_TRUE(Database::open(file).value()->read(Context(), count, into(messages, numberOf(0))));
  // One message from each of the three rounds: mending the index must not cost the chats.
  EXPECT_EQ(messages, 3);
}

// The daemon goes on until Pelora is restarted, and would fill what an agent's program has made in its own way: the
// search would miss words for good.
TEST(BridgeProgram, AnAgentsToolsLeaveTheTablesToADaemonOfAnEarlierRelease) {
  Home home;
  auto configuration = home.configuration();
  ASSERT_TRUE(configuration->update([](Config& config) {
    config.apiBase = "http://127.0.0.1:9";
    config.accessToken = "token";
    config.tenantID = 3;
    config.userID = 7;
  }));
  auto database = Database::open(home.support() / "data/cache.db").value();
  auto earlier = wiki::schema();
  // Keeps the first three steps, which gives the database a layout that this release reports as
  // unfitting.
  earlier.copySteps.resize(3);
  ASSERT_TRUE(database->prepare({earlier}).error().is(errors::unfitting)) << "this release can't read its indexes";
  {
    auto copy = wiki::DocumentWriter::begin(*database, Context(), accountOf(home.config())).value();
    ASSERT_TRUE(copy.put({.id = 1, .title = "Müller", .updatedAt = "2026-03-01T00:00:00Z"}));
    ASSERT_TRUE(copy.finish("tag"));
  }
  // This FTS5 command empties the index and leaves the documents themselves. A search can find
  // "Müller" again only after the index has been filled anew.
  ASSERT_TRUE(database->run({"INSERT INTO documents_fts (documents_fts) VALUES ('delete-all')"}));  // by other rules
  database.reset();

  // Starts new tools for each expected text and repeats the search until it appears or patience
  // ends, as the first answers may come too early. The query "muller" has no umlaut, so a hit also
  // shows that the index ignores accents.
  auto ask = [&](std::string_view expected) {
    StartedBridge tools(home, {"--mode", "stdio"});
    for (auto patience = fakes::patience(); tools.log().find(expected) == std::string::npos && !patience.ended();) {
      EXPECT_TRUE(tools.child().write(Context(), R"({"id":1,"method":"tools/call","params":{)"
                                                 R"("name":"pelora_search","arguments":{"query":"muller"}}})"
                                                 "\n"));
      EXPECT_TRUE(tools.wrote("\"id\":1,"));
    }
    EXPECT_THAT(tools.log(), testing::HasSubstr(expected));
  };
  // The test holds the daemon's lock itself, which looks to the tools like a running daemon. While
  // it is held they must leave the tables alone and say so; once it is closed they may rebuild
  // them.
  auto daemon = files::lock(Context(), daemon_lock::fileOf(*configuration)).value();
  ask("Pelora has been updated: restart it");
  daemon.close();
  ask("Müller");
}

TEST(BridgeProgram, LeavesNoModelServerBehindWhenKilled) {
  Home home;
  auto model = home.path() / "tiny.gguf";
  ASSERT_TRUE(files::create(model, "{}"));
  ::setenv("LLAMA_DIR", fakes::modelServers.c_str(), 1);
  ::setenv("PELORA_BUNDLED_MODELS_DIR", home.path().c_str(), 1);
  // The variables have to be set before this line, because a child gets its environment when it
  // starts.
  StartedBridge bridge(home, asDaemon);
  ::unsetenv("PELORA_BUNDLED_MODELS_DIR");
  ASSERT_TRUE(bridge.wrote("listening on 127.0.0.1:"));
  while (bridge.call("GET", "/local-models/warm")->body.find("true") == std::string::npos) std::this_thread::yield();

  auto log = fakes::logOfServer(model);
  auto commandLine = text::split(log, " ");
  // Takes the word behind "--port" from the logged command line: "--port 4242" gives 4242.
  auto port = text::toNumber<std::uint16_t>(*(std::find(commandLine.begin(), commandLine.end(), "--port") + 1));
  // Without this check, a server that never listened would pass for one that has gone.
  ASSERT_TRUE(http::PlainClient(port.value()).connected());
  // SIGKILL can't be caught, so the bridge has no chance to stop the server. The server has to go
  // without its help.
  bridge.child().signal(SIGKILL);
  while (http::PlainClient(*port).connected()) std::this_thread::yield();
}

// What a model has said by then reaches the conversation once the bridge is back.
TEST(BridgeProgram, AnAnswerOutlivesTheBridgeThatGivesIt) {
  // SIGTERM leaves the bridge time to store the answer while it ends. With SIGKILL, just what was
  // stored before counts.
  for (int signal : {SIGTERM, SIGKILL}) {
    fakes::Cloud cloud;
    Home home;
    ASSERT_TRUE(home.configuration()->update([&](Config& config) {
      config.apiBase = cloud.apiBase();
      config.accessToken = fakes::Cloud::usualToken;
    }));
    auto models = home.support() / "data/models";
    ASSERT_TRUE(files::makeFolders(models));
    // So many pieces with pauses between them that the answer can't be finished when the signal
    // comes.
    fakes::ModelFile endless{.pieces = 1'000'000, .pause = 10'000};
    ASSERT_TRUE(files::create(models / "endless.gguf", json::encode(endless)));
    ::setenv("LLAMA_DIR", fakes::modelServers.c_str(), 1);
    ::setenv("PELORA_AI_RUNTIME_GENERATION", "legacy", 1);
    {
      StartedBridge bridge(home, asDaemon);
      ASSERT_TRUE(bridge.wrote("listening on 127.0.0.1:"));
      http::PlainClient client(home.config().bridgePort);
      constexpr std::string_view question = R"({"model":"endless","stream":true,"conversation_id":"7","messages":[]})";
      client.send(fmt::format("POST /v1/chat/completions HTTP/1.1\r\nHost: localhost\r\nContent-Length: {}\r\n\r\n{}",
                              question.size(), question));
      EXPECT_NE(client.readUntil("content"), "");
      // Starts at 1 for SIGTERM, which skips the wait below. For SIGKILL it starts at 0, and the
      // kill has to wait until a row is in pending_messages.
      std::int64_t kept = signal == SIGTERM;
      auto database = Database::open(home.support() / "data/cache.db").value();
      while (kept == 0) {
        ASSERT_TRUE(database->read(Context(), {"SELECT count(*) FROM pending_messages"}, [&](const Row& row) {
          kept = row.number(0);
          return false;
        }));
      }
      client.hangUp();
      bridge.child().signal(signal);
      EXPECT_EQ(bridge.end(), signal == SIGTERM ? "exit status 0" : "signal: killed");
    }
    // The first bridge sent nothing, so what arrives later comes from the stored message.
    EXPECT_TRUE(cloud.calls("/chat/7/append").empty());
    StartedBridge next(home, asDaemon);
    auto sent = cloud.calls("/chat/7/append", 1);
    ASSERT_EQ(sent.size(), 1u) << next.log();
    EXPECT_THAT(sent[0].body, testing::StartsWith(R"({"Role":"assistant","Content":")"));
    EXPECT_EQ(next.askToEnd()->status, 202);
    EXPECT_EQ(next.end(), "exit status 0");
    // Counted again after the end, because a message that stays stored after it was sent would
    // arrive twice.
    EXPECT_EQ(cloud.calls("/chat/7/append").size(), 1u);
  }
}

TEST(BridgeProgram, EndsWhileItIsBusy) {
  Home home;
  StartedBridge bridge(home, asDaemon);
  ASSERT_TRUE(bridge.wrote("listening on 127.0.0.1:"));
  std::atomic<int> answered = 0;
  std::vector<std::thread> clients;
  for (int i = 0; i < 8; ++i) {
    clients.emplace_back([&, i] {
      // Eight clients share four calls, so clients 0 and 4 both ask for /info. Any answer counts,
      // whatever its status, as the aim is to keep the bridge busy.
      const std::pair<const char*, const char*> calls[] = {
          {"GET", "/info"}, {"POST", "/auth"}, {"PUT", "/config/dev-environment"}, {"GET", "/remote-host/identity"}};
      auto [method, path] = calls[i % 4];
      while (bridge.call(method, path, R"({"tenant_id":1,"target":"host"})")) ++answered;
    });
  }
  while (answered < 200) std::this_thread::yield();
  EXPECT_EQ(bridge.askToEnd()->status, 202);
  // Each client stops when its call gets no answer, so these joins return only if the bridge
  // really ceases to answer.
  for (auto& client : clients) client.join();
  EXPECT_EQ(bridge.end(), "exit status 0") << bridge.log();
}

}  // namespace
}  // namespace pelora
