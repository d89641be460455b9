/*
 * Checks calls from a bridge to a daemon on the same computer. callDaemon follows the port saved
 * in the configuration file they share, and fromOwnProcess wraps a handler so that it refuses
 * callers who can't show they belong.
 */
#include "bridge/daemon_calls.h"

#include <gtest/gtest.h>

#include "fakes/another_user.h"
#include "fakes/bridge.h"
#include "fakes/call.h"
#include "fakes/patience.h"
#include "http/server.h"

namespace pelora {
namespace {

// Answers with what it was asked.
void echo(http::Request& request, http::ResponseWriter& reply) { (void)reply.write(request.body().value()); }

TEST(DaemonCalls, ReachTheDaemonWhereItIsNow) {
  fakes::TestBridge bridge;
  auto call = [&] { return callDaemon(*bridge, fakes::patience(), "/internal/ask", R"({"a":1})"); };
  EXPECT_TRUE(call().error().is(noDaemon));

  http::RouteTable routes;
  ASSERT_TRUE(routes.add({"POST", "/internal/ask", fromOwnProcess(echo)}));
  auto daemon = Configuration::load(bridge->configuration().file()).value();
  for (int start = 0; start < 2; ++start) {
    http::Server server(http::guarded(routes));
    ASSERT_TRUE(server.listen("127.0.0.1", 0));
    // Port 0 lets the system choose, so the number is known only after listen(), and the second
    // round may get another.
    ASSERT_TRUE(daemon->savePort(server.port()));
    auto answer = call();
    ASSERT_TRUE(answer) << answer.error().text();
    EXPECT_EQ(answer->body, R"({"a":1})");
  }
  // The server is gone but its port is still saved, which is another error than having no daemon
  // at all.
  EXPECT_FALSE(call().error().is(noDaemon)) << "there is one that has ended";
}

TEST(DaemonCalls, TellNothingToAnotherUserWhoHasTakenThePort) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can serve as another user";
  fakes::TestBridge bridge;
  http::Server other(echo);
  // The temporary lives until the end of the whole expression, so listen() still runs as the other
  // user.
  ASSERT_TRUE((fakes::AsNobody(), other.listen()));
  ASSERT_TRUE(bridge->configuration().savePort(other.port()));
  EXPECT_FALSE(callDaemon(*bridge, fakes::patience(), "/internal/ask", "{}"));
  EXPECT_FALSE(askDaemon(*bridge, fakes::patience(), "/skills"));
}

TEST(DaemonCalls, StrangersAreRefused) {
  Room room;
  room.answer(http::anyMethod, "/internal/ask", fromOwnProcess(echo));
  // The GET row has no secret either, yet gets 405: the method is looked at first.
  const std::tuple<const char*, http::Headers, int, const char*> cases[] = {
      {"POST", {}, 403, "forbidden\n"},
      {"POST", {{"X-Pelora-Internal-Secret", std::string(64, '0')}}, 403, "forbidden\n"},
      {"GET", {}, 405, "method not allowed\n"},
  };
  for (const auto& [method, headers, status, body] : cases) {
    auto reply = fakes::call(room, method, "/internal/ask", "", headers);
    EXPECT_EQ(reply.status, status);
    EXPECT_EQ(reply.body, body);
  }
}

}  // namespace
}  // namespace pelora
