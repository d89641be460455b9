#include "remote/host/capabilities.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fakes/machine.h"
#include "fakes/scripted_adapter.h"
#include "models/model_folders.h"
#include "runtime/protocol/adapter_registry.h"

using testing::ElementsAre;

namespace pelora::remote {
namespace {

TEST(LocalAdapter, IsAPlainNameOfAServerOnThisMachine) {
  const RemoteLocalAdapter good{.id = "mine", .kind = "ollama", .baseURL = "http://127.0.0.1:11434", .model = "qwen"};
  auto with = [&](auto member, std::string value) {
    auto adapter = good;
    adapter.*member = std::move(value);
    return normaliseRemoteLocalAdapter(adapter);
  };
  auto url = &RemoteLocalAdapter::baseURL;
  EXPECT_EQ(normaliseRemoteLocalAdapter(good)->label, "mine");
  EXPECT_EQ(with(url, " http://LOCALHOST:1/v//")->baseURL, "http://LOCALHOST:1/v");
  for (auto* local : {"http://127.9.9.9", "HTTP://[::1]:80", "http://[::ffff:127.0.0.1]:80"}) {
    EXPECT_TRUE(with(url, local)) << local;
  }
  for (auto* other : {"https://127.0.0.1", "http://192.168.0.5", "http://localhost.example.test", "http://me@127.0.0.1",
                      "http://127.0.0.1?a=b", "http://127.0.0.1/#a", "http://[::2]", "127.0.0.1", ""}) {
    auto refused = with(url, other);
    ASSERT_FALSE(refused) << other;
    EXPECT_EQ(refused.error().text(), "adapter endpoint must be local loopback");
  }
  EXPECT_EQ(with(&RemoteLocalAdapter::id, "a b").error().text(), "adapter identifier is not valid");
  EXPECT_EQ(with(&RemoteLocalAdapter::model, " ").error().text(), "adapter identifier is not valid");
  EXPECT_EQ(with(&RemoteLocalAdapter::model, "hf.co/org/llama3.2:3b")->model, "hf.co/org/llama3.2:3b");
  EXPECT_EQ(with(&RemoteLocalAdapter::label, "ü").error().text(), "adapter label is not valid");
  EXPECT_EQ(with(&RemoteLocalAdapter::kind, "Ollama").error().text(), "adapter kind is not supported");
}

class CapabilitiesTest : public testing::Test, public fakes::Machine {
 protected:
  CapabilitiesTest() { adapters.complete(); }
  ~CapabilitiesTest() override { bridge->tasks().stop(); }

  void addAdapters(int count) {
    fakes::need(bridge->configuration().update([&](Config& config) {
      for (int i = count; i > 0; --i) {
        config.remoteLocalAdapters.push_back({fmt::format(
            R"({{"id":"a{:02}","kind":"ollama","base_url":"http://127.0.0.1:{}","model":"m"}})", i, 1000 + i)});
      }
    }));
  }
  void install(int count) {
    auto folder = models::modelsDir(*bridge->config());
    fakes::need(files::makeFolders(folder));
    fakes::need(files::create(folder / "ears.bin", "x"));  // can't chat
    for (int i = 0; i < count; ++i) fakes::need(files::create(folder / fmt::format("model-3.{:02}.gguf", i), "x"));
  }

  agents::Launcher launcher{*bridge, {.patience = 30s}};
  agents::CodexModels codexModels{launcher};
  runtime::AdapterRegistry adapters;
  Capabilities capabilities{launcher, adapters, codexModels};
};

TEST_F(CapabilitiesTest, TellWhatIsThereAndSignedIn) {
  program("path/codex", "[ \"$1 $2\" = 'login status' ]");
  program("path/claude", "exit 1");
  program("path/cursor-agent", "exit 1");
  program("path/opencode", "exit 1");
  addAdapters(2);
  install(1);
  auto offered = capabilities.remoteHostAdvertisement(patience);
  EXPECT_THAT(offered.methods, ElementsAre("cli:codex", "automation:board-v1", "cli:cursor", "harness:opencode",
                                           "harness:ollama", "harness:local-llama"));
  EXPECT_EQ(json::encode(offered.models), R"([{"ID":"a01","Label":"a01"},{"ID":"a02","Label":"a02"},)"
                                          R"({"ID":"model-3.00","Label":"model-3.00"}])");
  EXPECT_EQ(capabilities.remoteLocalAdapter("a02", "harness:ollama")->baseURL, "http://127.0.0.1:1002");
  EXPECT_FALSE(capabilities.remoteLocalAdapter("a02", "harness:openai-compatible"));
}

TEST_F(CapabilitiesTest, KnowANewSignInOnceTheyAreAskedFor) {
  program("path/codex", "exit 1");
  EXPECT_THAT(capabilities.remoteHostAdvertisement(patience).methods, ElementsAre("automation:board-v1"));
  program("path/codex", "exit 0");
  EXPECT_THAT(capabilities.remoteHostAdvertisement(patience).methods, ElementsAre("automation:board-v1"));
  capabilities.renewSignIns();
  EXPECT_THAT(capabilities.remoteHostAdvertisement(patience).methods, ElementsAre("cli:codex", "automation:board-v1"));
}

TEST_F(CapabilitiesTest, KeepToTheRoomThatTheServiceHasForThem) {
  addAdapters(17);
  install(40);
  auto offered = capabilities.remoteHostAdvertisement(patience);
  EXPECT_EQ(offered.localAdapters.size(), 16u);
  EXPECT_FALSE(capabilities.remoteLocalAdapter("a17", "harness:ollama"));
  EXPECT_EQ(offered.methods.size() + offered.models.size(), 32u);
  EXPECT_EQ(offered.localModels.size(), 13u);
  EXPECT_EQ(offered.localModels.back(), "model-3.12");

  Config config;
  std::vector<std::string> full(32, "word");
  EXPECT_EQ(withLocalLoop(config, full), full);
  config.localLoopEnabled = true;
  full.back() = "desktop.local-loop.v1";
  EXPECT_EQ(withLocalLoop(config, std::vector<std::string>(32, "word")), full);
  EXPECT_EQ(withLocalLoop(config, full), full);
}

TEST_F(CapabilitiesTest, NameTheModelsOfAgentsAsTheirProvidersKnowThem) {
  program("path/codex", "exit 0");
  auto codex = std::make_shared<fakes::ScriptedAdapter>("codex-desktop");
  codex->instance.catalogue = runtime::ModelCatalogueStatus{.known = true, .lastSuccessfulAt = Time::now()};
  codex->instance.models = {{.id = "gpt-5.5"}, {.id = "gpt/5"}, {.id = "gpt-6", .label = "GPT: 6"}};
  fakes::need(adapters.add(patience, codex));
  auto snapshot = capabilities.remoteHostCapabilitySnapshot(patience);
  EXPECT_EQ(json::encode(snapshot.assistantModels), R"([{"ID":"gpt-5.5","Label":"","CLI":"codex","Vision":false}])");
  EXPECT_TRUE(snapshot.assistantCatalogues.at("codex").known);
  EXPECT_EQ(snapshot.os, "darwin");
  EXPECT_EQ(snapshot.readiness, "ready");
}

}  // namespace
}  // namespace pelora::remote
