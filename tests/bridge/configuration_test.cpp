#include "bridge/configuration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <set>
#include <thread>

#include "base/product_settings.h"
#include "bridge/device.h"
#include "fakes/folder.h"

namespace pelora {
namespace {

mode_t modeOf(const fs::path& path) {
  struct stat status {};
  ::stat(path.c_str(), &status);
  return status.st_mode & 0777;
}

TEST(Configuration, MakesAPrivateFileWithOnlyWhatIsSet) {
  fakes::Folder folder;
  auto file = folder.path() / "Pelora" / "config.json";
  auto configuration = Configuration::load(file);
  ASSERT_TRUE(configuration) << configuration.error().text();
  auto token = (*configuration)->snapshot()->shutdownToken;
  EXPECT_EQ(token.size(), 64u);
  EXPECT_EQ(*files::read(file), fmt::format("{{\n  \"api_base\": \"{}\",\n  \"shutdown_token\": \"{}\"\n}}\n",
                                            product::defaultAPIBase, token));
  EXPECT_EQ(modeOf(file), 0600u);
  EXPECT_EQ(modeOf(file.parent_path()), 0700u);
  EXPECT_EQ((*configuration)->snapshot()->dataFolder(), product::dataFolder());
}

TEST(Configuration, KeepsWhatPeopleWroteAcrossAChange) {
  fakes::Folder folder;
  auto file = folder.path() / "config.json";
  ASSERT_TRUE(files::create(file, R"({"API_BASE": "https://cloud.test/api//", "shutdown_token": "t",
      "local_data_dir": "/data", "remote_local_adapters": [{"Kind": "x", "z": [1.0, {}]}],
      "remote_max_concurrent_runs": 4, "remote_run_max_minutes": 5, "write_enabled": null})"));
  auto configuration = Configuration::load(file);
  ASSERT_TRUE(configuration) << configuration.error().text();
  auto before = (*configuration)->snapshot();
  EXPECT_EQ(before->cloudBase(), "https://cloud.test/api");
  EXPECT_EQ(before->remoteMaxConcurrentRunsOrDefault(), 1);
  EXPECT_EQ(before->remoteRunMaxMinutesOrDefault(), 5);

  ASSERT_TRUE((*configuration)->update([](Config& config) { config.bridgePort = 4000; }));
  EXPECT_EQ(before->bridgePort, 0);
  auto saved = json::Value::parse(*files::read(file));
  EXPECT_EQ(saved["bridge_port"], 4000);
  EXPECT_EQ(saved["remote_local_adapters"], json::Value::parse(R"([{"Kind": "x", "z": [1.0, {}]}])"));
}

TEST(Configuration, AFailedSaveKeepsTheChangeInMemory) {
  fakes::Folder folder;
  auto file = folder.path() / "Pelora" / "config.json";
  auto configuration = Configuration::load(file);
  ASSERT_TRUE(configuration);
  fs::rename(file.parent_path(), folder.path() / "elsewhere");
  ASSERT_TRUE(files::create(file.parent_path(), "in the way"));
  EXPECT_FALSE((*configuration)->update([](Config& config) { config.accessToken = "new"; }));
  EXPECT_EQ((*configuration)->snapshot()->accessToken, "new");
}

TEST(Configuration, ABrokenFileIsNamedButNeitherQuotedNorChanged) {
  fakes::Folder folder;
  auto file = folder.path() / "config.json";
  for (std::string content : {R"({"api_base": "a", "access_token": "secret-tok)", R"({"access_token": ["secret-tok"]})",
                              R"({"tenant_id": "secret-tok"})", "secret-tok"}) {
    ASSERT_TRUE(files::replace(file, content));
    auto configuration = Configuration::load(file);
    ASSERT_FALSE(configuration) << content;
    EXPECT_TRUE(configuration.error().text().starts_with(file.string())) << configuration.error().text();
    EXPECT_EQ(configuration.error().text().find("secret"), std::string::npos) << configuration.error().text();
    EXPECT_EQ(*files::read(file), content);
  }
}

// One process reads the token from the file that another has written.
TEST(Configuration, ThoseWhoStartTogetherAgree) {
  for (std::string content : {"", R"({"tenant_id": 7})"}) {
    fakes::Folder folder;
    auto file = folder.path() / "config.json";
    if (!content.empty()) {
      ASSERT_TRUE(files::create(file, content));
    }
    std::mutex mutex;
    std::set<std::string> tokens, installs;
    std::vector<std::thread> starts;
    for (int i = 0; i < 16; ++i) {
      starts.emplace_back([&] {
        auto configuration = Configuration::load(file);
        auto device = DeviceState::load(folder.path());
        std::lock_guard lock(mutex);
        tokens.insert(configuration ? (*configuration)->snapshot()->shutdownToken : configuration.error().text());
        installs.insert(device ? (*device)->installID() : device.error().text());
      });
    }
    for (auto& start : starts) start.join();
    EXPECT_THAT(tokens, testing::ElementsAre(testing::SizeIs(64)));
    EXPECT_THAT(installs, testing::ElementsAre(testing::SizeIs(36)));
  }
}

TEST(DeviceState, AnyOtherTargetClearsTheDevelopmentEnvironment) {
  fakes::Folder folder;
  auto device = DeviceState::load(folder.path());
  ASSERT_TRUE(device);
  DevEnvironment chosen;
  chosen.target = "wsl";
  chosen.distro = "Debian";
  ASSERT_TRUE((*device)->storeDevEnvironment(chosen));
  EXPECT_EQ((*DeviceState::load(folder.path()))->devEnvironment().distro, "Debian");
  chosen.target = "Host";
  EXPECT_EQ((*device)->storeDevEnvironment(chosen)->distro, "");
  EXPECT_EQ(json::Value::parse(*files::read(folder.path() / "device.json")),
            json::Value({{"install_id", (*device)->installID()}}));
}

}  // namespace
}  // namespace pelora
