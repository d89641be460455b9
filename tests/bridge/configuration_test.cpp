/*
 * Checks the settings file and the device file that several processes share and people edit by
 * hand. Configuration::load reads or creates the file, snapshot gives the current values, update
 * and savePort change them in memory and on disk, and refresh takes over what others have written.
 * The tests put texts in the file's place between these calls and then compare the file, the
 * snapshot and what a fresh load sees. A second Configuration on the same file plays another
 * process, as the two share nothing but the file.
 */
#include "bridge/configuration.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>
#include <thread>

#include "base/product_settings.h"
#include "bridge/device.h"
#include "fakes/folder.h"
#include "fakes/need.h"
#include "fakes/refused_calls.h"

namespace pelora {
namespace {

TEST(Configuration, MakesAPrivateFileWithOnlyWhatIsSet) {
  fakes::Folder folder;
  auto file = folder.path() / "Pelora" / "config.json";
  auto configuration = Configuration::load(file);
  ASSERT_TRUE(configuration) << configuration.error().text();
  // load has made up this token and saved it at once. Settings that still have their defaults stay
  // out of the file.
  auto token = (*configuration)->snapshot()->shutdownToken;
  EXPECT_EQ(token.size(), 64u);
  EXPECT_EQ(*files::read(file), fmt::format("{{\n  \"api_base\": \"{}\",\n  \"shutdown_token\": \"{}\"\n}}\n",
                                            product::defaultAPIBase, token));
  EXPECT_EQ(fakes::modeOf(file), 0600u);
  EXPECT_EQ(fakes::modeOf(file.parent_path()), 0700u);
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
  // The file says 4, yet 1 is what counts, while the 5 minutes below pass unchanged.
  EXPECT_EQ(before->remoteMaxConcurrentRunsOrDefault(), 1);
  EXPECT_EQ(before->remoteRunMaxMinutesOrDefault(), 5);

  ASSERT_TRUE((*configuration)->update([](Config& config) { config.bridgePort = 4000; }));
  // A snapshot stays as it was when taken; the change appears in a new one.
  EXPECT_EQ(before->bridgePort, 0);
  auto saved = json::Value::parse(*files::read(file));
  EXPECT_EQ(saved["bridge_port"], 4000);
  // The spelling "Kind", the extra "z" and its contents have to survive a change that concerns the
  // port.
  EXPECT_EQ(saved["remote_local_adapters"], json::Value::parse(R"([{"Kind": "x", "z": [1.0, {}]}])"));
}

TEST(Configuration, AStartRemovesTheDraftsOfKilledProcesses) {
  fakes::Folder folder;
  // The prefix marks a draft, and load clears such files from the folder. The editor's file below
  // has another name and must stay.
  const auto draft = folder.path() / fmt::format("{}3f2a9c", Draft::prefix);
  ASSERT_TRUE(files::create(draft, "{\"access_token\": \"t\"}"));
  const auto edited = folder.path() / ".config.json.swp";  // somebody is at work on the file
  ASSERT_TRUE(files::create(edited, ""));
  ASSERT_TRUE(Configuration::load(folder.path() / "config.json"));
  EXPECT_FALSE(fs::exists(draft));
  EXPECT_TRUE(fs::exists(edited));
}

TEST(Configuration, AFailedSaveKeepsTheChangeInMemory) {
  fakes::Folder folder;
  auto file = folder.path() / "Pelora" / "config.json";
  auto configuration = Configuration::load(file);
  ASSERT_TRUE(configuration);
  // Puts a plain file where the folder was, so nothing can be saved under this path.
  fs::rename(file.parent_path(), folder.path() / "elsewhere");
  ASSERT_TRUE(files::create(file.parent_path(), "in the way"));
  EXPECT_FALSE((*configuration)->update([](Config& config) { config.accessToken = "new"; }));
  EXPECT_EQ((*configuration)->snapshot()->accessToken, "new");
}

TEST(Configuration, ABrokenFileIsNamedButNeitherQuotedNorChanged) {
  fakes::Folder folder;
  auto file = folder.path() / "config.json";
  // A text cut off in the middle, a list instead of a text, a text instead of a number, and no
  // JSON at all. The error begins with the file's name and must not repeat the values, which may
  // be secret; load must not write its own token over such a file either.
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

TEST(Configuration, AllGoesOnInTheFolderWhereItHasBegun) {
  fakes::Folder folder;
  auto configuration = Configuration::load(folder.path() / "config.json").value();
  // Holds for this object alone and is not saved: the setting changes to "/new" below, which a
  // fresh load follows, but this one stays with "/old".
  configuration->keepDataFolder("/old");
  EXPECT_EQ(configuration->snapshot()->dataFolder(), "/old");
  ASSERT_TRUE(configuration->update([](Config& config) { config.localDataDir = "/new"; }));
  EXPECT_EQ(configuration->snapshot()->dataFolder(), "/old");
  EXPECT_EQ(Configuration::load(configuration->file()).value()->snapshot()->dataFolder(), "/new");
}

// Else each program that starts makes a wiki of its own, and there is nothing in it.
TEST(Configuration, FoldersDontDependOnWhereAProgramStarts) {
  fakes::Folder folder;
  auto file = folder.path() / "config.json";
  // Gives null if load refuses the path.
  auto written = [&](std::string_view name, std::string_view path) {
    EXPECT_TRUE(files::replace(file, fmt::format(R"({{"{}": "{}"}})", name, path)));
    auto configuration = Configuration::load(file);
    return configuration ? (*configuration)->snapshot() : nullptr;
  };
  EXPECT_EQ(written("local_data_dir", "~/wiki")->dataFolder(), product::homeFolder() / "wiki");
  // The home folder is filled in when the path is used; the file keeps the ~ as written.
  EXPECT_THAT(*files::read(file), testing::HasSubstr(R"("~/wiki")"));
  EXPECT_EQ(written("local_models_dir", "~/models")->localModelsDir, product::homeFolder() / "models");
  for (const auto* name : {"local_data_dir", "local_models_dir", "video_tools_dir"}) {
    // The first two would depend on the working folder, and the third names somebody else's home;
    // ~ is accepted just before a slash.
    for (const auto* path : {"wiki", "./wiki", "~other/wiki"}) EXPECT_FALSE(written(name, path)) << name << path;
  }
  // The file still holds the loop's last pair, video_tools_dir with "~other/wiki".
  EXPECT_EQ(Configuration::load(file).error().text(),
            file.string() + ": video_tools_dir: a path that begins with / or ~/ expected");
}

TEST(Configuration, AChangeLeavesAllElseAsPeopleWroteItMeanwhile) {
  fakes::Folder folder;
  auto file = folder.path() / "config.json";
  ASSERT_TRUE(files::create(file, R"({"shutdown_token": "t", "access_token": "old"})"));
  auto configuration = *Configuration::load(file);
  // Written behind the back of the loaded configuration, and with no refresh before the update.
  ASSERT_TRUE(files::replace(file, R"({
  "Note": [1.0,
    "mine"],  "API_BASE" : "https://cloud.test/api//",
  "access_token": "old", "write_enabled": true, "bridge_port": 1, "remote_local_adapters": [{"Kind": "x", "z": [{}]}],
  "shutdown_token": "t"
} )"));
  bool seen = false;
  ASSERT_TRUE(configuration->update([&](Config& config) {
    // The change is applied to what the file says now, not to what was loaded: write_enabled was
    // set in the meantime.
    seen = config.writeEnabled;
    config.apiBase = "https://other.test/api/";
    config.accessToken.clear();
    config.tenantID = 3;
    config.bridgePort = 4000;
  }));
  EXPECT_TRUE(seen);
  EXPECT_TRUE(configuration->snapshot()->writeEnabled);
  EXPECT_EQ(configuration->snapshot()->cloudBase(), "https://other.test/api");
  // Changed values stand where the old ones stood, under the key as people spelled it. The cleared
  // token is gone together with its comma, and tenant_id, which is new, comes last. Spaces, line
  // breaks and the unknown "Note" are untouched.
  EXPECT_EQ(*files::read(file), R"({
  "Note": [1.0,
    "mine"],  "API_BASE" : "https://other.test/api/", "write_enabled": true, "bridge_port": 4000, "remote_local_adapters": [{"Kind": "x", "z": [{}]}],
  "shutdown_token": "t",
  "tenant_id": 3
}
)");
}

// As several processes do.
TEST(Configuration, ChangesAtTheSameTimeAreAllKept) {
  fakes::Folder folder;
  auto file = folder.path() / "config.json";
  std::vector<std::thread> writers;
  for (int i = 0; i < 4; ++i) {
    // Each thread loads a Configuration of its own, so a lock inside the object would not keep
    // them apart.
    writers.emplace_back([&, configuration = fakes::need(Configuration::load(file))] {
      for (int n = 0; n < 5; ++n) {
        EXPECT_TRUE(configuration->update([](Config& config) { ++config.remoteLastCommandSequence; }));
      }
    });
  }
  for (auto& writer : writers) writer.join();
  // 4 writers with 5 steps each make 20. If two had read the same number before either saved, a
  // step would be lost and the sum smaller.
  EXPECT_EQ((*Configuration::load(file))->snapshot()->remoteLastCommandSequence, 20u);
}

TEST(Configuration, AChangeThatCannotBeSavedHoldsAndIsSavedWithTheNext) {
  fakes::Folder folder;
  auto file = folder.path() / "config.json";
  ASSERT_TRUE(files::create(file, R"({"shutdown_token": "t", "user_id": 1})"));
  auto configuration = *Configuration::load(file);
  // The token's text has no end, so the file can't be read, and thus not be merged with a change.
  // It is left as it is, while the new token and port wait in memory.
  std::string broken = R"({"shutdown_token": "t", "user_id": 2, "access_token": "half)";
  ASSERT_TRUE(files::replace(file, broken));
  auto saved = configuration->update([](Config& config) { config.accessToken = "new"; });
  ASSERT_FALSE(saved);
  EXPECT_TRUE(saved.error().text().starts_with(file.string() + ": access_token: ")) << saved.error().text();
  EXPECT_FALSE(configuration->savePort(5));
  EXPECT_EQ(*files::read(file), broken);
  EXPECT_EQ(configuration->snapshot()->accessToken, "new");

  ASSERT_TRUE(files::replace(file, R"({"shutdown_token": "t", "user_id": 2, "access_token": "old"})"));
  configuration->refresh();
  // refresh takes the user from the mended file, but the unsaved token wins over the "old" one
  // there.
  EXPECT_EQ(configuration->snapshot()->userID, 2u);
  EXPECT_EQ(configuration->snapshot()->accessToken, "new");
  ASSERT_TRUE(configuration->update([](Config& config) { config.tenantID = 3; }));
  // Both waiting changes, the token and port 5, have reached the file beside the tenant and the
  // other process's user_id.
  EXPECT_EQ(json::Value::parse(*files::read(file)),
            json::Value::parse(
                R"({"shutdown_token": "t", "user_id": 2, "access_token": "new", "bridge_port": 5, "tenant_id": 3})"));
}

// Else this program goes on as one user, and all others as another.
TEST(Configuration, AChangeIsSavedOnceTheFileIsMended) {
  fakes::Folder folder;
  auto file = folder.path() / "config.json";
  const std::string text = R"({"shutdown_token": "t", "user_id": 1})";
  ASSERT_TRUE(files::create(file, text));
  auto configuration = *Configuration::load(file);
  // The first 30 characters end within a key, at "user_.
  ASSERT_TRUE(files::replace(file, text.substr(0, 30)));
  ASSERT_FALSE(configuration->update([](Config& config) { config.userID = 2; }));
  // The file is still broken at this point, and a refresh in this state must not give up the
  // waiting change.
  configuration->refresh();
  ASSERT_TRUE(files::replace(file, text));
  // No further update follows, so this refresh has to write the waiting user itself.
  configuration->refresh();
  EXPECT_EQ((*Configuration::load(file))->snapshot()->userID, 2u);
}

TEST(Configuration, AFullDiskTakesThePortAndNothingElse) {
  fakes::Folder folder;
  auto file = folder.path() / "config.json";
  auto configuration = *Configuration::load(file);
  auto before = *files::read(file);
  // Opening a file with O_EXCL, which insists on creating it, is refused as if the disk were full.
  // The update fails and leaves the old text whole, yet savePort succeeds.
  fakes::withRefused({{SYS_openat, ENOSPC, 2, O_EXCL}}, [&] {
    EXPECT_FALSE(configuration->update([](Config& config) { config.userID = 9; }));
    EXPECT_EQ(*files::read(file), before);
    EXPECT_TRUE(configuration->savePort(4000));
  });
  EXPECT_EQ((*Configuration::load(file))->snapshot()->bridgePort, 4000);
}

TEST(Configuration, TheOwnPortStandsInWhateverOthersWrite) {
  fakes::Folder folder;
  auto file = folder.path() / "config.json";
  auto configuration = *Configuration::load(file);
  ASSERT_TRUE(configuration->savePort(4000));
  // One text names another port and one names none. In both cases refresh writes the own port
  // back, as the fresh load shows.
  for (auto text : {R"({"bridge_port": 3})", R"({"access_token": "a"})"}) {  // from before the last start, or elsewhere
    ASSERT_TRUE(files::replace(file, text));
    configuration->refresh();
    EXPECT_EQ((*Configuration::load(file))->snapshot()->bridgePort, 4000) << text;
  }
}

TEST(Configuration, RefreshTakesOverOnlyWholeFiles) {
  fakes::Folder folder;
  auto file = folder.path() / "config.json";
  ASSERT_TRUE(files::create(file, R"({"shutdown_token": "t"})"));
  auto configuration = *Configuration::load(file);
  auto changesByRefresh = [&] {
    auto before = configuration->snapshot();
    configuration->refresh();
    // Compares pointers, not values: a refresh that finds nothing new has to keep the very same
    // snapshot.
    return configuration->snapshot() != before;
  };
  EXPECT_FALSE(changesByRefresh());
  // Plays another process that changes the file.
  auto other = *Configuration::load(file);
  ASSERT_TRUE(
      other->update([](Config& config) { config.accessToken = "a", config.userID = 7, config.apiBase = "https://b"; }));
  EXPECT_TRUE(changesByRefresh());
  EXPECT_EQ(configuration->snapshot()->apiBase, "https://b");
  EXPECT_FALSE(changesByRefresh());

  auto whole = *files::read(file);
  // Empty, cut in half, and sound JSON that is no object. The values known so far stay in force.
  for (auto text : {std::string(), whole.substr(0, whole.size() / 2), std::string("[]")}) {
    ASSERT_TRUE(files::replace(file, text));
    EXPECT_FALSE(changesByRefresh()) << text;
    EXPECT_EQ(configuration->snapshot()->accessToken, "a") << text;
  }
  // The fault is that of the last text, "[]".
  EXPECT_EQ(configuration->fault(), file.string() + ": an object expected at position 0");
  ASSERT_TRUE(files::replace(file, whole));
  // The mended file says what is already known, so the fault goes away without a new snapshot.
  EXPECT_FALSE(changesByRefresh());
  EXPECT_EQ(configuration->fault(), "");
  fs::remove(file);
  // The file is gone, so the update has to make it again. The other configuration then finds the
  // new port and still has its user.
  ASSERT_TRUE(configuration->update([](Config& config) { config.bridgePort = 2; }));
  other->refresh();
  EXPECT_EQ(other->snapshot()->userID, 7u);
  EXPECT_EQ(other->snapshot()->bridgePort, 2);
}

TEST(Configuration, StartingRemovesWhatKilledProcessesLeft) {
  fakes::Folder folder;
  auto left = folder.path() / fmt::format("{}1", Draft::prefix);
  ASSERT_TRUE(files::create(left, "access token"));
  ASSERT_TRUE(Configuration::load(folder.path() / "config.json"));
  EXPECT_FALSE(fs::exists(left));
}

// One process reads the token from the file that another has written.
TEST(Configuration, ThoseWhoStartTogetherAgree) {
  // The empty content stands for no file at all. The second has a file without a token, which the
  // starting threads have to add without overwriting each other.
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
        // A failure puts its text in the set, so it shows up in the comparison as one element too
        // many or of the wrong length.
        tokens.insert(configuration ? (*configuration)->snapshot()->shutdownToken : configuration.error().text());
        installs.insert(device ? (*device)->installID() : device.error().text());
      });
    }
    for (auto& start : starts) start.join();
    // A set keeps equal texts once, so a single element means that all 16 got the same token.
    EXPECT_THAT(tokens, testing::ElementsAre(testing::SizeIs(64)));
    EXPECT_THAT(installs, testing::ElementsAre(testing::SizeIs(36)));
  }
}

TEST(DeviceState, ADamagedFileIsKeptAndAFreshOneTakesItsPlace) {
  fakes::Folder folder;
  auto file = folder.path() / "device.json", kept = folder.path() / "device.json.damaged";
  ASSERT_TRUE(files::create(file, R"({"install_id": "3e)"));
  auto device = DeviceState::load(folder.path());
  ASSERT_TRUE(device) << device.error().text();
  EXPECT_THAT((*device)->installID(), testing::SizeIs(36));
  // The second load finds the same ID, so the fresh one has been saved and not just made up in
  // memory.
  EXPECT_EQ((*DeviceState::load(folder.path()))->installID(), (*device)->installID());
  EXPECT_EQ(*files::read(kept), R"({"install_id": "3e)");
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
  // The distro is still "Debian" in this value; storing it with a target other than wsl has to
  // drop it.
  chosen.target = "Host";
  auto file = folder.path() / "device.json";
  auto text = *files::read(file);
  // Inserts a key right after the opening brace, as if somebody else had added it since the last
  // save.
  ASSERT_TRUE(files::replace(file, text.insert(1, R"("note": 1,)")));
  EXPECT_EQ((*device)->storeDevEnvironment(chosen)->distro, "");
  // Nothing of the environment remains in the file, while the ID and the foreign note do.
  EXPECT_EQ(json::Value::parse(*files::read(file)), json::Value({{"install_id", (*device)->installID()}, {"note", 1}}));
}

}  // namespace
}  // namespace pelora
