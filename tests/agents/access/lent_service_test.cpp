#include "agents/access/lent_service.h"

#include <gtest/gtest.h>

#include "fakes/bridge.h"

namespace pelora::agents {
namespace {

TEST(LentService, HidesTheKeyBehindAGrantThatEndsWithIt) {
  fakes::TestBridge bridge({}, [](Config& config) { config.bridgePort = 4711; });
  ModelGateway gateway(*bridge);
  auto lend = [&](const char* agent, const char* address) {
    return fakes::need(lendService(*bridge, gateway, agent, {address, "glm", "own-key"}));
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
