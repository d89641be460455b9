/*
 * Hands requests to a Core's room and checks the answers together with what they leave in the
 * configuration and tell the callbacks. Those write into the fixture's members: atSignIn has run
 * before the answer comes back, so its list can be read at once, while afterSignIn is awaited
 * through a queue, with a limit on the wait. The requests of a test share one bridge, so their
 * order matters: each sign-in is judged against what the earlier ones left.
 */
#include "bridge/core.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/product_settings.h"
#include "fakes/bridge.h"
#include "fakes/call.h"
#include "fakes/patience.h"

namespace pelora {
namespace {

class CoreTest : public testing::Test {
 protected:
  // Stops the tasks while the queue and the Core they use still exist: the members are destroyed
  // only after this.
  void TearDown() override { bridge_->tasks().stop(); }

  fakes::Recorder call(std::string method, std::string path, std::string body = {}, http::Headers headers = {}) {
    return fakes::call(core_.room(), std::move(method), std::move(path), std::move(body), std::move(headers));
  }

  // What those that follow a sign-in were told, once all of it is over: a newer one would interrupt it.
  std::optional<bool> newScope() {
    // The one limit covers both waits. An empty result equals neither true nor false, so a missing
    // call fails either expectation.
    auto patience = fakes::patience();
    auto followed = followed_.pop(patience);
    if (!followed || !followed->context.awaitEnd(patience)) return {};
    return followed->newScope;
  }

  struct Followed {
    Context context;
    bool newScope;
  };
  fakes::TestBridge bridge_;
  Queue<Followed> followed_{8};
  std::vector<bool> newAccounts_;
  std::string claudePath_;
  // Comes last because its callbacks write into the members above, which so exist before it and
  // outlive it.
  Core core_{*bridge_,
             {.atSignIn = {[this](bool newAccount) { newAccounts_.push_back(newAccount); }},
              .afterSignIn = {[this](const Context& context, bool newScope) {
                followed_.offer({context, newScope});
              }},
              .devEnvironment = [this](const DevEnvironment& chosen) { claudePath_ = chosen.claudePath; }}};
};

TEST_F(CoreTest, AnswerInTheirFixedForms) {
  struct Case {
    std::string method, path, body;
    int status;
    std::string reply;
  };
  const Case cases[] = {
      {"GET", "/health", "", 200, "{\"ok\":true}\n"},
      {"GET", "/info", "", 200, "{\"name\":\"pelora-bridge\","},
      {"HEAD", "/info", "", 405, "{\"error\":\"GET only\"}\n"},
      {"GET", "/capabilities", "", 200,
       R"({"ProtocolVersion":2,"Runtime":"desktop","Operations":["setup.adapters.dis)"},
      {"GET", "/device/pubkey", "", 503, "{\"error\":"},
      {"GET", "/auth", "", 405, "method not allowed\n"},
      {"POST", "/auth", "{\"tenant_id\":\"x\"}", 400, "bad JSON: tenant_id: "},
      {"DELETE", "/config/dev-environment", "", 405, "{\"error\":\"GET or PUT only\"}\n"},
      {"PUT", "/config/dev-environment", "[]", 400, "{\"error\":\"bad JSON: "},
      {"GET", "/internal/shutdown", "", 405, "{\"error\":\"POST only\"}\n"},
  };
  for (const auto& row : cases) {
    auto reply = call(row.method, row.path, row.body);
    EXPECT_EQ(reply.status, row.status) << row.path;
    // Only the start is compared, so a row can stop where the text begins to vary, as after "bad
    // JSON: ".
    EXPECT_TRUE(reply.body.starts_with(row.reply)) << row.path << ": " << reply.body;
  }
}

TEST_F(CoreTest, SigningInKeepsWhatIsNotGivenAndTellsTheRooms) {
  auto reply = call("POST", "/auth", R"({"access_token":"new","tenant_id":0,"user_id":9,"api_base":""})");
  // A tenant of 0 and an empty api_base count as not given: tenant 3 stays, while user 9 is taken
  // over.
  EXPECT_EQ(reply.body, "{\"ok\":true,\"tenant_id\":3}\n");
  EXPECT_EQ(reply.headers().get("Access-Control-Allow-Origin"), "*");
  EXPECT_EQ(newAccounts_, std::vector{true}) << "before the answer";
  EXPECT_EQ(newScope(), true);
  EXPECT_NE(call("GET", "/info").body.find(R"("signed_in":true,"tenant_id":3)"), std::string::npos);

  call("POST", "/auth", R"({"access_token":"newer"})");
  EXPECT_EQ(newAccounts_, (std::vector{true, false}));
  EXPECT_EQ(newScope(), false);
  auto saved = (*Configuration::load(bridge_.folder() / "config.json"))->snapshot();
  EXPECT_EQ(saved->accessToken, "newer");
  EXPECT_EQ(saved->userID, 9u);
  EXPECT_EQ(saved->apiBase, bridge_->config()->apiBase);
}

TEST_F(CoreTest, SigningInThroughTheFileCountsAsWell) {
  // A second Configuration on the same file plays another process that signs out or in.
  auto others = Configuration::load(bridge_->configuration().file()).value();
  auto signIn = [&](std::string token, std::uint64_t user) {
    return others->update([&](Config& config) {
      config.accessToken = token;
      config.userID = user;
    });
  };
  ASSERT_TRUE(signIn("", 7));
  EXPECT_NE(call("GET", "/info").body.find(R"("signed_in":false)"), std::string::npos);
  EXPECT_EQ(newScope(), false);
  ASSERT_TRUE(signIn("other", 8));
  EXPECT_NE(call("GET", "/info").body.find(R"("signed_in":true)"), std::string::npos);
  EXPECT_EQ(newScope(), true);
  EXPECT_EQ(newAccounts_, (std::vector{false, true}));
  // Nothing has changed in the file since, so this request must not announce the same sign-in
  // again.
  call("GET", "/info");
  EXPECT_FALSE(followed_.poll());
}

TEST_F(CoreTest, ATokenStaysWithTheServiceThatGaveIt) {
  auto service = bridge_->config()->apiBase;
  // The added slash still names the same service, so the token stays.
  call("POST", "/auth", fmt::format(R"({{"api_base":"{}/"}})", service));
  EXPECT_EQ(bridge_->config()->accessToken, "access-token");
  // Another service without a token of its own leaves none, or the old token would go to a service
  // that didn't give it.
  call("POST", "/auth", R"({"api_base":"http://elsewhere.test"})");
  EXPECT_EQ(bridge_->config()->accessToken, "");
  call("POST", "/auth", fmt::format(R"({{"api_base":"{}","access_token":"new"}})", service));
  EXPECT_EQ(bridge_->config()->accessToken, "new");
}

TEST_F(CoreTest, ANewerSignInEndsWhatFollowedTheOlderOne) {
  auto patience = fakes::patience();
  Queue<bool> begun(8), beside(8);
  // Announces itself, then needs an entry that the other callback makes, which comes in time only
  // if both run at once. For a new scope it then stays until its context ends.
  auto waits = [&](const Context& context, bool newScope) {
    begun.offer(newScope);
    EXPECT_TRUE(beside.pop(patience)) << "the others must not wait for this one";
    Waiter waiter(context);
    while (newScope && waiter.wait()) {
    }
  };
  auto isQuick = [&](const Context&, bool) { beside.offer(true); };
  Core core(*bridge_, {.afterSignIn = {waits, isQuick}});
  auto signIn = [&](const char* body) { fakes::call(core.room(), "POST", "/auth", body); };

  signIn(R"({"user_id":9})");
  EXPECT_EQ(begun.pop(patience), true);
  signIn(R"({"user_id":9})");  // the same again changes nothing
  signIn(R"({"access_token":"newer"})");
  EXPECT_EQ(begun.pop(patience), true) << "nobody has finished for user 9 yet";
  signIn(R"({"user_id":7})");
  EXPECT_EQ(begun.pop(patience), true);
  // Stopped here and not just in TearDown, because the tasks use local queues that are gone by
  // then.
  bridge_->tasks().stop();
  // Four sign-ins, three starts: the repeated one for user 9 added none.
  EXPECT_FALSE(begun.poll());
}

TEST_F(CoreTest, ADevelopmentEnvironmentIsTrimmedStoredAndAnswered) {
  auto reply =
      call("POST", "/config/dev-environment",
           R"({"target":" host ","claudePath":" ~/bin/claude\n","codex_path":"/bin/codex","wslDistros":["x"]})");
  EXPECT_EQ(reply.status, 200);
  EXPECT_EQ(claudePath_, product::homeFolder() / "bin/claude");
  claudePath_ = "unchanged";  // agents would be made anew for nothing
  // Sends back the bridge's own answer: equal values must not call devEnvironment, which would
  // overwrite the marker.
  call("PUT", "/config/dev-environment", call("GET", "/config/dev-environment").body);
  EXPECT_EQ(claudePath_, "unchanged");
  auto answered = json::Value::parse(call("GET", "/config/dev-environment").body);
  EXPECT_EQ(answered["target"], "host");
  EXPECT_EQ(answered["codexPath"], "/bin/codex");
  EXPECT_EQ(answered["wslDistros"], json::Value::array());
}

TEST_F(CoreTest, OnlyTheShutdownTokenEndsTheBridge) {
  auto token = bridge_->config()->shutdownToken;
  // The header must match to the letter: a missing token, a space too many, a small b and a
  // missing scheme are all refused.
  for (const auto& refused :
       std::vector<std::string>{"", "Bearer ", "Bearer " + token + " ", "bearer " + token, token}) {
    EXPECT_EQ(call("POST", "/internal/shutdown", "{}", {{"Authorization", refused}}).status, 403);
  }
  EXPECT_FALSE(bridge_->shutdownRequested().isSet());
  EXPECT_EQ(call("POST", "/internal/shutdown", "{}", {{"Authorization", "Bearer " + token}}).status, 202);
  EXPECT_TRUE(bridge_->shutdownRequested().isSet());
  // The answer 202 only means that the wish is noted: the bridge's context has not ended yet.
  EXPECT_FALSE(bridge_->context().ended());
}

}  // namespace
}  // namespace pelora
