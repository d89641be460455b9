#include "http/routes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fakes/recorder.h"
#include "fakes/variable.h"
#include "http/origins.h"
#include "http/replies.h"

namespace pelora::http {
namespace {

constexpr std::string_view service = "https://pelora.tovrin.com";

Handler named(std::string name) {
  return [name](Request&, ResponseWriter& reply) { writeText(reply, 200, name); };
}

TEST(RouteTable, TheLongestMatchWins) {
  RouteTable routes;
  for (std::string path : {"/models/", "/models/embedding", "/models/install/", "/info", "/models/{id}/log"}) {
    ASSERT_TRUE(routes.add({"GET", path, named(path)}));
  }
  const std::pair<const char*, const char*> cases[] = {
      {"/models/7/log", "/models/{id}/log\n"},
      {"/models//log", "/models/\n"},
      {"/models/7/log/", "/models/\n"},
      {"/models/embedding", "/models/embedding\n"},
      {"/models/embedding2", "/models/\n"},
      {"/models/install/a/b", "/models/install/\n"},
      {"/models/", "/models/\n"},
      {"/models", nullptr},
      {"/info/", nullptr},
      {"", nullptr},
  };
  for (const auto& [path, expected] : cases) {
    const auto* route = routes.find("GET", path).route;
    ASSERT_EQ(route != nullptr, expected != nullptr) << path;
    if (!route) continue;
    Request request;
    fakes::Recorder reply;
    route->handler(request, reply);
    EXPECT_EQ(reply.body, expected) << path;
  }
}

TEST(RouteTable, TwoRoutesForOnePathAreAnError) {
  RouteTable routes;
  for (std::string path : {"/run/", "/run/list", "/run/{id}/log", "/run/{id}"}) {
    ASSERT_TRUE(routes.add({"GET", path, named(path)}));
  }
  for (std::string path : {"/run/list", "/run/{run}/log", "/run/{id}/{what}", "/run/{name}"}) {
    auto added = routes.add({"GET", path, named(path)});
    ASSERT_FALSE(added) << path;
    EXPECT_TRUE(added.error().text().starts_with("two routes for " + path)) << added.error().text();
  }
  EXPECT_TRUE(routes.add({"POST", "/run/{id}", named("start")}));
  EXPECT_FALSE(routes.add({"", "/run/{id}", named("any")}));
}

TEST(Handlers, MayEndWithSomethingElseThanTheirClient) {
  Context end;
  auto listening = until(end, [&](Request& request, ResponseWriter& reply) {
    end.cancel(Error("told to stop"));
    writeText(reply, 200, request.context.sleep(20s).error().text());
  });
  Request request;
  fakes::Recorder reply;
  listening(request, reply);
  EXPECT_EQ(reply.body, "told to stop\n");
}

TEST(Guard, HandsOutWhatStandsInThePlacesOfAPath) {
  RouteTable routes;
  ASSERT_TRUE(routes.add({"GET", "/run/{id}/log", [](Request& request, ResponseWriter& reply) {
                            writeText(reply, 200, request.parameter("id") + " " + request.parameter("from"));
                          }}));
  Request request{.method = "GET", .path = "/run/a b/log", .query = "from=3&id=x", .headers = {{"Host", "localhost"}}};
  fakes::Recorder reply;
  guarded(routes)(request, reply);
  EXPECT_EQ(reply.body, "a b 3\n");
}

TEST(Guard, LetsInLocalProgramsAndTheProductsOwnPages) {
  RouteTable routes;
  const Route all[] = {
      {"GET", "/info", named("info")},
      {"PUT", "/info", named("changed")},
      {"GET", "/setup", named("setup"), {desktopSetupOriginAllowed, writeError}},
      {"GET", "/studio", named("studio"), {desktopSetupOriginAllowed}},
      {"POST", "/internal/event", named("event")},
      {"", "/internal/model-gateway/", named("gateway")},
  };
  for (const auto& route : all) ASSERT_TRUE(routes.add(route));
  auto guard = guarded(routes);

  struct Case {
    std::string method, path, host, origin;
    int status;
    std::string body;
    std::string allowed;  // Access-Control-Allow-Origin
  };
  const Case cases[] = {
      {"GET", "/info", "127.0.0.1:4000", "", 200, "info\n", "*"},
      {"GET", "/info", "LocalHost", " https://Pelora.tovrin.com ", 200, "info\n", "https://Pelora.tovrin.com"},
      {"GET", "/info", "[::1]:4000", "https://evil.example", 403, "origin not allowed\n", ""},
      {"GET", "/info", "localhost", "null", 403, "origin not allowed\n", ""},
      {"GET", "/none", "localhost", "", 404, "404 page not found\n", "*"},
      {"GET", "/none", "localhost", "https://evil.example", 403, "origin not allowed\n", ""},
      {"POST", "/info", "localhost", "", 200, "changed\n", "*"},
      {"DELETE", "/info", "localhost", "", 405, "{\"error\":\"GET or PUT only\"}\n", "*"},
      {"POST", "/setup", "localhost", "https://evil.example", 403, "{\"error\":\"origin not allowed\"}\n", ""},
      {"POST", "/setup", "localhost", "pelora-app://localhost", 405, "{\"error\":\"GET only\"}\n",
       "pelora-app://localhost"},
      {"POST", "/studio", "localhost", std::string(service), 403, "origin not allowed\n", std::string(service)},
      {"OPTIONS", "/info", "localhost", std::string(service), 204, "", std::string(service)},
      {"OPTIONS", "/setup", "localhost", "https://evil.example", 403, "origin not allowed\n", ""},
      {"POST", "/internal/event", "localhost", "", 200, "event\n", "*"},
      {"POST", "/internal/event", "localhost", std::string(service), 403, "forbidden\n", ""},
      {"OPTIONS", "/internal/event", "localhost", std::string(service), 403, "forbidden\n", ""},
      {"GET", "/info", "evil.example:4000", "", 403, "host not allowed\n", ""},
      {"GET", "/info", "", "", 403, "host not allowed\n", ""},
      {"POST", "/internal/model-gateway/v1", "host.docker.internal:4000", "", 200, "gateway\n", "*"},
  };
  for (const auto& each : cases) {
    Request request{.method = each.method, .path = each.path, .headers = {{"Host", each.host}}};
    if (!each.origin.empty()) request.headers.set("Origin", each.origin);
    fakes::Recorder reply;
    guard(request, reply);
    SCOPED_TRACE(each.method + " " + each.path + " to " + each.host + " from " + each.origin);
    EXPECT_EQ(reply.status, each.status);
    EXPECT_EQ(reply.body, each.body);
    EXPECT_EQ(reply.headers().get("Access-Control-Allow-Origin"), each.allowed);
    EXPECT_EQ(reply.headers().get("Cache-Control"), "no-store");
    EXPECT_EQ(reply.headers().get("Access-Control-Allow-Methods"),
              each.allowed.empty() ? "" : "GET, POST, PUT, DELETE, OPTIONS");
  }
}

TEST(Origins, EachCheckKnowsItsPages) {
  struct Case {
    std::string_view origin;
    bool terminal, permission, setup;
  };
  const Case cases[] = {
      {"", true, false, false},
      {" \t", true, false, false},
      {service, true, true, false},
      {"pelora-app://localhost", true, true, true},
      {"  Pelora-App://LocalHost ", true, true, true},
      {"http://localhost:3002", false, false, false},
      {"http://localhost:3001/", false, false, false},
      {"http://pelora.tovrin.com", false, false, false},
      {"https://pelora.tovrin.com.evil.example", false, false, false},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.origin);
    EXPECT_EQ(terminalOriginAllowed(each.origin), each.terminal);
    EXPECT_EQ(permissionOriginAllowed(each.origin), each.permission);
    EXPECT_EQ(desktopSetupOriginAllowed(each.origin), each.setup);
  }
}

TEST(Origins, ADevelopmentServersPagesCountOnlyWhereSomebodyAskedForIt) {
  constexpr auto page = "http://localhost:3001";
  fakes::Variable development("PELORA_DEVELOPMENT");
  for (auto [value, allowed] : {std::pair("", false), std::pair("1", true)}) {
    development.set(value);
    for (auto check : {terminalOriginAllowed, permissionOriginAllowed, desktopSetupOriginAllowed}) {
      EXPECT_EQ(check(page), allowed);
    }
    EXPECT_EQ(webSocketOriginAllowed(page, "127.0.0.1:4000"), allowed);
  }
}

TEST(Origins, WebSocketsComeFromTheirOwnHostOrAKnownOne) {
  const std::tuple<std::string_view, std::string_view, bool> cases[] = {
      {"", "127.0.0.1:4000", true},
      {"http://127.0.0.1:4000", "127.0.0.1:4000", true},
      {"http://Name:4000", "nAME:4000", true},
      {"http://127.0.0.1:4001", "127.0.0.1:4000", false},
      {"pelora-app://localhost", "127.0.0.1:4000", true},
      {service, "127.0.0.1:4000", true},
      {"https://evil.example", "127.0.0.1:4000", false},
      {"null", "127.0.0.1:4000", false},
  };
  for (const auto& [origin, host, allowed] : cases) EXPECT_EQ(webSocketOriginAllowed(origin, host), allowed) << origin;
}

TEST(Origins, OnlyThisMachineIsLoopback) {
  for (auto host : {"localhost", "LOCALHOST:1", "127.0.0.1", "127.255.3.4:80", "[::1]", "[::1]:80"}) {
    EXPECT_TRUE(isLoopbackHost(host)) << host;
  }
  for (auto host : {"", "localhost.evil.example", "127.0.0.1.evil.example", "127.0.0.256", "128.0.0.1", "127.0.1",
                    "[::1].evil.example", "[::2]", "10.0.0.1"}) {
    EXPECT_FALSE(isLoopbackHost(host)) << host;
  }
}

}  // namespace
}  // namespace pelora::http
