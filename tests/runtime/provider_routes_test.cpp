#include "runtime/provider_routes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/json_value.h"
#include "fakes/bridge.h"
#include "fakes/call.h"
#include "runtime/described_adapter.h"
#include "runtime/protocol/adapter_registry.h"

namespace pelora::runtime {
namespace {

using fakes::need;

class ProviderRoutesTest : public testing::Test {
 protected:
  ProviderRoutesTest() {
    addProviderRoutes(room, *bridge, store, adapters, 200ms);
    addProviderHealth(room, adapters, 200ms);
    for (auto [id, provider] : {std::pair("codex-desktop", "openai"), std::pair("local-desktop", "local")}) {
      auto adapter = std::make_shared<DescribedAdapter>(id);
      adapter->instance.provider = provider;
      adapter->instance.health.version = "1.19.1";
      adapter->instance.health.testedMaximum = "1.18";
      need(adapters.add(Context(), adapter));
      described[id] = adapter;
    }
    adapters.complete();
  }

  fakes::Recorder call(std::string method, std::string path, std::string body = {}) {
    return fakes::call(room, std::move(method), std::move(path), std::move(body),
                       {{"Origin", "pelora-app://localhost"}});
  }
  json::Value ask(std::string method, std::string path, std::string body = {}) {
    auto reply = call(std::move(method), std::move(path), std::move(body));
    EXPECT_EQ(reply.status, 200) << reply.body;
    return need(json::decode<json::Value>(reply.body));
  }

  fakes::TestBridge bridge{{schema()}};
  Store store{*bridge, need(loadOrCreateKey(*bridge->config()))};
  AdapterRegistry adapters;
  std::map<std::string, std::shared_ptr<DescribedAdapter>> described;
  Room room;
};

TEST_F(ProviderRoutesTest, TellWhoIsThere) {
  auto instances = ask("GET", "/ai-runtime/provider-instance?refresh=true")["instances"];
  ASSERT_EQ(instances.size(), 2u);
  EXPECT_EQ(instances[0]["id"], "codex-desktop");
  auto health = ask("GET", "/health/providers")["providers"];
  EXPECT_EQ(health[1]["id"], "local-desktop");
  EXPECT_EQ(health[1]["health"]["state"], "ready");
  EXPECT_EQ(fakes::call(room, "GET", "/ai-runtime/doctor").status, 403);
}

TEST_F(ProviderRoutesTest, TheDoctorTellsOfAllThatATurnNeeds) {
  auto healthy = ask("GET", "/ai-runtime/doctor?feature=site&surface=desktop");
  EXPECT_TRUE(healthy["ok"]) << healthy;
  EXPECT_EQ(healthy["checks"].size(), 4u);
  EXPECT_TRUE(healthy["providers"][0]["beyondTestedMaximum"]);
  EXPECT_EQ(ask("POST", "/ai-runtime/doctor", R"({"provider":"local"})")["providers"].size(), 1u);

  need(bridge->configuration().update([](Config& config) { config.accessToken.clear(); }));
  EXPECT_FALSE(ask("GET", "/ai-runtime/doctor")["ok"]);

  const std::tuple<std::string, std::string, std::string> refusals[] = {
      {"feature=games", "", "feature is not supported"},
      {"surface=desktop", R"({"surface":"watch"})", "surface is not supported"},
      {"provider=cloud", "", "provider is not supported"},
      {"", "[]", "bad JSON: "},
  };
  for (const auto& [query, body, reason] : refusals) {
    auto reply = call("POST", "/ai-runtime/doctor?" + query, body);
    EXPECT_EQ(reply.status, 400);
    EXPECT_THAT(reply.body, testing::HasSubstr(reason));
  }
}

TEST_F(ProviderRoutesTest, AProviderThatHangsHoldsUpNobodyElse) {
  described["codex-desktop"]->hangs = true;
  auto diagnosis = ask("GET", "/ai-runtime/doctor");
  EXPECT_TRUE(diagnosis["ok"]);
  EXPECT_EQ(diagnosis["providers"][0]["health"]["state"], "unavailable");
  EXPECT_EQ(diagnosis["providers"][0]["health"]["message"], "it doesn't answer");
  EXPECT_EQ(diagnosis["providers"][1]["health"]["state"], "ready");
  EXPECT_EQ(ask("GET", "/ai-runtime/provider-instance")["instances"].size(), 2u);

  adapters.renew();  // as after a sign-in: they are being made again
  diagnosis = ask("GET", "/ai-runtime/doctor");
  EXPECT_FALSE(diagnosis["ok"]);
  EXPECT_EQ(call("GET", "/health/providers").status, 503);
}

}  // namespace
}  // namespace pelora::runtime
