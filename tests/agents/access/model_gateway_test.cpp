#include "agents/access/model_gateway.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/queue.h"
#include "fakes/bridge.h"
#include "fakes/patience.h"
#include "http/replies.h"
#include "http/serving.h"

namespace pelora::agents {
namespace {

using testing::HasSubstr;
using testing::Not;

// A gateway on a port of its own, with one server behind it that passes for all services.
class GatewayTest : public testing::Test {
 protected:
  GatewayTest() {
    for (const auto& route : gateway.room().routes) fakes::need(routes.add(route));
    fakes::need(front.listen());
  }

  std::string grantFor(std::string_view service, Duration lifetime = 1h, int requests = 9) {
    return fakes::need(gateway.issue("run-1", service, "real-key", lifetime, requests));
  }

  // Sends the first lines of a request for `target`, which begins with a service.
  void ask(http::PlainClient& client, std::string_view method, std::string_view target, std::string_view headers) {
    client.send(fmt::format("{} /internal/model-gateway/{} HTTP/1.1\r\nHost: container.internal:9\r\n{}\r\n", method,
                            target, headers));
  }
  std::string bearer(std::string_view service) {
    return fmt::format("Authorization: Bearer {}\r\n", grantFor(service));
  }

  http::Handler answer;  // of the service
  std::unique_ptr<http::Server> service = http::serve([this](auto& request, auto& reply) { answer(request, reply); });
  std::string address = fmt::format("http://127.0.0.1:{}", service->port());

  fakes::TestBridge bridge;
  ModelGateway gateway{*bridge, {{"anthropic", address}, {"openai", address}}};
  http::RouteTable routes;
  http::Server front{http::guarded(routes)};
};

TEST_F(GatewayTest, PutsTheRealKeyInTheGrantsPlace) {
  std::string seen;
  answer = [&](http::Request& request, http::ResponseWriter& reply) {
    seen = fmt::format("{} {}?{}\n", request.method, request.rawPath, request.query);
    for (const auto& [name, value] : request.headers) seen += fmt::format("{}: {}\n", text::lower(name), value);
    seen += request.body().value_or("");
    reply.headers().set("Content-Encoding", "gzip");
    reply.headers().set("Retry-After", "7");
    reply.headers().set("Connection", "X-Back");
    reply.headers().set("X-Back", "1");
    reply.start(429);
    (void)reply.write("as it came");
  };
  const struct {
    std::string service, grantHeader;
    std::string_view expected, absent;
  } cases[] = {
      {"anthropic", "Authorization: Bearer ", "authorization: Bearer real-key\n", "x-api-key"},
      {"anthropic", "Authorization: \r\nX-Api-Key: ", "x-api-key: real-key\n", "authorization"},
      {"OpenAI", "X-API-Key: ", "authorization: Bearer real-key\n", "x-api-key"},
  };
  for (const auto& [service, header, expected, absent] : cases) {
    http::PlainClient client(front.port());
    auto grant = grantFor(service);
    ask(client, "POST", service + "/v1/messages?q=%20+c",
        fmt::format("{}{}\r\nX-Beta: 1\r\nConnection: keep-alive, X-Hop\r\nX-Hop: 1\r\nContent-Length: 2\r\n", header,
                    grant));
    client.send("hi");
    auto reply = client.readAnswer();
    EXPECT_EQ(reply.status(), "429");
    EXPECT_THAT(reply.head, HasSubstr("Content-Encoding: gzip\r\n"));
    EXPECT_THAT(reply.head, HasSubstr("Retry-After: 7\r\n"));
    EXPECT_THAT(reply.head, Not(HasSubstr("X-Back")));
    EXPECT_EQ(reply.body, "as it came");

    EXPECT_THAT(seen, testing::StartsWith("POST /v1/messages?q=%20+c\n"));
    EXPECT_THAT(seen, testing::EndsWith("hi"));
    EXPECT_THAT(seen, HasSubstr("x-beta: 1\n"));
    EXPECT_THAT(seen, Not(HasSubstr("x-hop")));
    EXPECT_THAT(seen, HasSubstr(expected));
    EXPECT_THAT(seen, Not(HasSubstr(absent)));
    EXPECT_THAT(seen, Not(HasSubstr(grant)));
    EXPECT_THAT(seen, Not(HasSubstr("container.internal")));
  }
}

TEST_F(GatewayTest, OpensOnlyWhatAgentsNeed) {
  answer = [](http::Request&, http::ResponseWriter& reply) { http::writeText(reply, 200, "done"); };
  constexpr std::string_view open[] = {
      "GET v1/models",
      "GET api/v1/models?limit=9",
      "POST v1/messages?beta=true",
      "POST v1/messages/count_tokens",
      "POST v1/responses",
      "POST v1/responses/compact",
      "POST openai/deployments/gpt-4.1/chat/completions",
  };
  constexpr std::string_view shut[] = {
      "HEAD api/hello",
      "DELETE v1/models/ft:gpt:mine",
      "DELETE v1/models",
      "GET v1/files",
      "GET v1/files?x=/models",
      "GET v1/responses/resp_1",
      "GET v1/models/../files",
      "GET v1/files%3F/models",
      "POST v1/files",
      "POST v1/files#/v1/messages",
      "POST v1/threads/t/messages",
      "POST v1/messages/batches",
      "POST v1/messages%2F..%2Ffiles",
      "POST v1/%2e%2e/files/chat/completions",
      "POST ../v1/responses",
  };
  auto statusOf = [&](std::string_view call) {
    http::PlainClient client(front.port());
    auto blank = call.find(' ');
    ask(client, call.substr(0, blank), fmt::format("openai/{}", call.substr(blank + 1)),
        bearer("openai") + "Connection: close\r\n");
    return client.readAll().substr(std::size("HTTP/1.1"), 3);
  };
  for (auto call : open) EXPECT_EQ(statusOf(call), "200") << call;
  for (auto call : shut) EXPECT_THAT(statusOf(call), testing::StartsWith("4")) << call;
}

TEST_F(GatewayTest, HoldsBackNoPieceInEitherDirection) {
  Queue<std::string> arrived(1), said(1);
  answer = [&](http::Request& request, http::ResponseWriter& reply) {
    char piece[16];
    while (auto size = request.stream->read(piece, sizeof piece).value_or(0)) arrived.offer({piece, size});
    while (auto word = said.pop(request.context)) {
      (void)reply.write(*word);
      (void)reply.flush();
    }
  };
  http::PlainClient client(front.port());
  ask(client, "POST", "openai/v1/responses", bearer("openai") + "Transfer-Encoding: chunked\r\n");
  for (auto piece : {"a", "b", "c"}) {
    client.send(fmt::format("1\r\n{}\r\n", piece));
    EXPECT_EQ(arrived.pop(fakes::patience()), piece);
  }
  client.send("0\r\n\r\n");
  for (auto piece : {"d", "e"}) {
    said.offer(piece);
    EXPECT_THAT(client.readUntil(fmt::format("\r\n{}\r\n", piece)), HasSubstr(piece));
  }
  said.close();
  EXPECT_EQ(client.readUntil("0\r\n\r\n"), "0\r\n\r\n");
}

TEST_F(GatewayTest, TakesTheKeyToNoOtherServer) {
  std::atomic<bool> asked = false;
  auto other = http::serve([&](auto&, auto&) { asked = true; });
  answer = [&](http::Request&, http::ResponseWriter& reply) {
    reply.headers().set("Location", fmt::format("http://127.0.0.1:{}/", other->port()));
    reply.start(307);
  };
  http::PlainClient client(front.port());
  ask(client, "GET", "anthropic/v1/models", bearer("anthropic"));
  EXPECT_EQ(client.readAnswer().status(), "307");
  EXPECT_FALSE(asked);
}

TEST_F(GatewayTest, NeitherTellsNorTriesAgainAKeyThatWasRefused) {
  answer = [](http::Request& request, http::ResponseWriter& reply) {
    auto key = std::string(request.headers.get("Authorization"));
    reply.headers().set("X-Refused", key);
    reply.start(401);
    (void)reply.write("Bad " + key);
  };
  auto grant = fakes::need(gateway.issue("run-1", "openai", "key-of-the-user", 1h, 1));
  http::PlainClient client(front.port());
  ask(client, "GET", "openai/v1/models", fmt::format("Authorization: Bearer {}\r\n", grant));
  auto reply = client.readAnswer();
  EXPECT_EQ(reply.body, "Bad Bearer ***************");
  EXPECT_THAT(reply.head, Not(HasSubstr("key-of-the-user")));
  EXPECT_THAT(reply.head, HasSubstr("X-Should-Retry: false\r\n"));
}

TEST_F(GatewayTest, EndsWithItsCallerAndItsRun) {
  Queue<std::string> ended(1);
  answer = [&](http::Request& request, http::ResponseWriter& reply) {
    http::startEventStream(reply);
    (void)request.context.sleep(1h);
    ended.offer("ended");
  };
  for (bool hangsUp : {true, false}) {
    http::PlainClient client(front.port());
    ask(client, "GET", "anthropic/v1/models", bearer("anthropic"));
    client.readUntil("\r\n\r\n");
    hangsUp ? client.hangUp() : gateway.revoke("run-1");
    EXPECT_TRUE(ended.pop(fakes::patience())) << hangsUp;
  }
}

TEST_F(GatewayTest, AnAnswerThatBreaksOffDoesNotPassForWhole) {
  answer = [](http::Request&, http::ResponseWriter& reply) {
    (void)reply.write("half");
    (void)reply.flush();
    reply.breakOff();
  };
  http::PlainClient client(front.port());
  ask(client, "GET", "anthropic/v1/models", bearer("anthropic"));
  EXPECT_TRUE(client.readAll().ends_with("\r\n\r\n4\r\nhalf\r\n"));
}

TEST_F(GatewayTest, RefusesWhatItCannotForward) {
  const struct {
    std::string target, headers, expected;
  } cases[] = {
      {"anthropic", "", "404 404 page not found\n"},
      {"anthropic/", "", "404 404 page not found\n"},
      {"other/v1", "", "404 404 page not found\n"},
      {"openai/v1", "", "401 unauthorised model gateway request\n"},
      {"openai/v1", bearer("anthropic"), "401 unauthorised model gateway request\n"},
      {"openai/v1", "Upgrade: websocket\r\nConnection: Upgrade\r\n", "426 the model gateway takes no WebSocket\n"},
  };
  for (const auto& [target, headers, expected] : cases) {
    http::PlainClient client(front.port());
    ask(client, "GET", target, headers);
    auto reply = client.readAnswer();
    EXPECT_EQ(reply.status() + " " + reply.body, expected) << target;
  }
  http::PlainClient last(front.port());
  ask(last, "GET", "openai/v1", fmt::format("Authorization: Bearer {}\r\n", grantFor("openai", 1ns)));
  auto refusal = last.readAnswer();
  EXPECT_EQ(refusal.status(), "400") << "codex tries others again";
  EXPECT_THAT(refusal.body, testing::StartsWith(R"({"error":{"message":"The task has used up its requests)"));
  service.reset();
  http::PlainClient client(front.port());
  ask(client, "GET", "openai/v1/models", bearer("openai"));
  EXPECT_EQ(client.readAnswer().body, "provider request failed\n");
}

TEST_F(GatewayTest, AGrantOpensOnlyWhatItWasIssuedFor) {
  auto once = grantFor(" Anthropic ", 12h, 1);
  EXPECT_FALSE(gateway.redeem(once, "openai"));
  EXPECT_EQ(gateway.redeem(" " + once, "anthropic")->credential, "real-key");
  EXPECT_FALSE(gateway.redeem(once, "anthropic")) << "it was for one request";

  auto brief = grantFor("openai", 1ns);
  EXPECT_FALSE(gateway.redeem(brief, "openai"));

  auto ofRun = grantFor("openai");
  auto ofAnother = fakes::need(gateway.issue("run-2", "openai", "k", 1h, 1));
  gateway.revoke("run-1");
  EXPECT_FALSE(gateway.redeem(ofRun, "openai"));
  EXPECT_TRUE(gateway.redeem(ofAnother, "openai"));

  EXPECT_FALSE(gateway.issue("run-1", "openai", "k", 12h + 1ns, 1));
  EXPECT_FALSE(gateway.issue("run-1", "openai", "k", 1h, 4097));
  EXPECT_FALSE(gateway.issue("run-1", "other", "k", 1h, 1));
  EXPECT_FALSE(gateway.issue("run-1", "openai", " ", 1h, 1));
}

TEST(LentService, HidesTheKeyBehindAGrantThatEndsWithIt) {
  fakes::TestBridge bridge({}, [](Config& config) { config.bridgePort = 4711; });
  ModelGateway gateway(*bridge);
  auto lend = [&](const char* agent, const char* address) {
    return fakes::need(gateway.lend(agent, {address, "glm", "own-key"}));
  };
  const std::tuple<const char*, const char*, const char*, const char*> cases[] = {
      {"claude", "https://openrouter.ai/api/v1", "/api", "https://openrouter.ai:443"},
      {"codex", "https://openrouter.ai/api/v1", "/api/v1", "https://openrouter.ai:443"},
      {"claude", "http://models.test:81", "", "http://models.test:81"},
  };
  for (const auto& [agent, address, path, origin] : cases) {
    auto lent = lend(agent, address);
    EXPECT_EQ(lent.service.baseURL, std::string("http://127.0.0.1:4711/internal/model-gateway/lent") + path);
    EXPECT_EQ(lent.service.model, "glm");
    auto access = gateway.redeem(lent.service.apiKey, "lent");
    ASSERT_TRUE(access);
    EXPECT_EQ(access->address, origin);
    EXPECT_EQ(access->credential, "own-key");
    lent.grant.reset();
    EXPECT_FALSE(gateway.redeem(lent.service.apiKey, "lent"));
  }
}

}  // namespace
}  // namespace pelora::agents
