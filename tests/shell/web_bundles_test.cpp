/*
 * Takes web bundles from a test HTTPS site into a cache folder and checks which release the
 * application then shows. An update fetches the manifest, then the archive, checks and unpacks it,
 * and marks the release active; the page being served changes when the update is applied or at the
 * next start. Bundles drives WebBundles directly, BundleChecks a running shell, and the last tests
 * the cache and the unpacking alone. Releases are folders beside the marker files active and
 * previous.
 */
#include <gmock/gmock.h>

#include <set>

#include "fakes/https_site.h"
#include "home.h"
#include "release.h"
#include "shell/running_shell.h"
#include "shell/web/app_scheme.h"
#include "shell/web/built_in_content.h"
#include "shell/web/bundles.h"
#include "shell/web/cache.h"
#include "shell/web/download.h"

using testing::ElementsAre;
using testing::StartsWith;

namespace pelora::shell {
namespace {

constexpr char manifestPath[] = "/desktop-bundle/v2/manifest.json", archivePath[] = "/desktop-bundle/v2/web.zip";

// A service that publishes releases, and a folder for the program's data.
class Published : public testing::Test {
 protected:
  // Writes the URL into its own copy, since the site's address is known only here. The manifest
  // goes up last, so it doesn't announce an archive that isn't there yet.
  void publish(Release release) {
    release.manifest.url = site.url(archivePath);
    site.answer(archivePath, release.archive);
    site.answer(manifestPath, json::encode(release.manifest));
  }

  ShellSettings newSettings() {
    auto settings = offlineSettings();
    settings.bundleManifestURL = site.url(manifestPath);
    settings.authorities = site.authorities();
    return settings;
  }

  // Markers are plain files in the same folder and are left out, while a staging folder that was
  // left behind would show.
  std::set<std::string> releases() const {
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(cache)) {
      if (entry.is_directory()) names.insert(entry.path().filename());
    }
    return names;
  }

  fakes::HTTPSSite site;
  fakes::Folder folder;
  fs::path cache = folder.path() / "web-cache";
};

class Bundles : public Published {
 protected:
  Bundles() { desktop.desktop.place.appData = folder.path(); }

  std::string page() { return pageOf(bundles); }
  std::string pageOf(WebBundles& shown) { return serveAppScheme(shown, drafts, "/").body; }

  std::string update() {
    auto updated = bundles.updateWebBundle(Context());
    return updated ? "" : updated.error().text();
  }

  std::string apply() {
    auto applied = bundles.applyWebBundleUpdate();
    return applied ? "" : applied.error().text();
  }

  // Lists files with their content and folders by name, so two equal sets mean that nothing in the
  // cache was added, removed or altered.
  std::set<std::string> cacheContent() const {
    std::set<std::string> names;
    for (const auto& entry : fs::recursive_directory_iterator(cache)) {
      names.insert(entry.path().lexically_relative(cache).string() +
                   (entry.is_regular_file() ? " " + files::read(entry.path()).value() : ""));
    }
    return names;
  }

  platform::ScriptedPlatform desktop;
  PageEvents events{desktop.loop, desktop.windows};
  Tasks tasks;
  const ShellSettings settings = newSettings();
  Drafts drafts{{.appData = folder.path()}};
  WebBundles bundles{desktop.platform, settings, drafts, events, tasks};
};

TEST_F(Bundles, AreShownOnceApplied) {
  publish(Release("1.0"));
  EXPECT_EQ(update(), "");
  EXPECT_EQ(page(), builtInContent().lookup("/index.html"));
  EXPECT_EQ(apply(), "");
  EXPECT_THAT(page(), testing::EndsWith("1.0"));
  EXPECT_EQ(apply(), "no pending update");

  publish(Release("1.1"));
  EXPECT_EQ(update(), "");
  publish(Release("1.2"));
  EXPECT_EQ(update(), "");
  EXPECT_THAT(page(), testing::EndsWith("1.0"));
  EXPECT_THAT(releases(), ElementsAre("1.0", "1.1", "1.2"));  // served, previous, active
  EXPECT_EQ(apply(), "");
  // 1.1 was replaced before any page used it, and so it may go. 1.2 is served now, 1.3 is the
  // newest, and 1.0 stays.
  publish(Release("1.3"));
  EXPECT_EQ(update(), "");
  EXPECT_THAT(releases(), ElementsAre("1.0", "1.2", "1.3"));  // a page of the first may still be open
}

// The user may keep a page open when a newer one is there. It loads some of its parts only when it needs them.
TEST_F(Bundles, GoOnServingPagesThatStay) {
  for (const std::string version : {"1", "2", "3"}) {
    publish(Release(version, {{"index.html", "<script src='/_nuxt/" + version + ".js'></script>"},
                              {"_nuxt/" + version + ".js", "part of " + version}}));
    EXPECT_EQ(update(), "");
    EXPECT_EQ(apply(), "");
  }
  // Release 3 is served now, yet the parts of 1 and 2 must still be found. Each name occurs in one
  // release, so the body shows which folder it came from.
  for (const std::string version : {"1", "2", "3"}) {
    EXPECT_EQ(serveAppScheme(bundles, drafts, "/_nuxt/" + version + ".js").body, "part of " + version);
  }
}

TEST_F(Bundles, AreFoundWhereTheyHaveMoved) {
  Release release("1.0");
  publish(release);
  // publish() set the URL in its own copy, so it is set here again. It names the old address,
  // which makes the request for the archive take the redirect too.
  release.manifest.url = site.url(archivePath);
  for (auto [path, content] :
       {std::pair(manifestPath, json::encode(release.manifest)), {archivePath, release.archive}}) {
    site.answer(path + std::string(".new"), content);
    // The Location header travels inside the status text, after its line break.
    site.answer(path, "", fmt::format("302 Found\r\nLocation: {}.new", path));
  }
  EXPECT_EQ(update(), "");
}

TEST_F(Bundles, WaitForDraftsInTheBuiltInPage) {
  Home home;
  home.configure(R"({"tenant_id":1,"user_id":7})");
  publish(Release("1.0"));
  ASSERT_EQ(update(), "");
  // Plays a new start on the same cache: takes the page before the check runs, then lets the check
  // end and looks at its state. commands() must have web_bundle_status in front, as the first
  // command is called without a look at its name.
  auto pageOfNextStart = [&](std::string_view state) {
    Tasks own;
    WebBundles next{desktop.platform, settings, drafts, events, own};
    auto page = pageOf(next);
    next.checkInBackground();
    own.finish(Context());
    auto commands = next.commands();
    auto status = commands.front().body(Call(Context(), "web_bundle_status", "{}", "main"));
    EXPECT_THAT(status.value(), testing::HasSubstr(state));
    return page;
  };
  // This entry names the account, tenant 1 and user 7, and is no draft, so it doesn't hold the
  // release back.
  drafts.keep("account", "\"https://api.example.com/1/7\"");
  ASSERT_TRUE(drafts.store());
  EXPECT_THAT(pageOfNextStart("up_to_date"), testing::EndsWith("1.0"));

  // The key holds the account's address, which ties the draft to tenant 1 and user 7. As long as
  // it is kept, a start under that account shows the built-in page and reports the release as
  // updated, not as up to date.
  const std::string draft = "draft/https://api.example.com/1/7/5";
  drafts.keep(draft, "{}");
  EXPECT_EQ(pageOfNextStart("updated"), builtInContent().lookup("/index.html"));
  site.answer(manifestPath, "", "503 Service Unavailable");
  EXPECT_EQ(pageOfNextStart("updated"), builtInContent().lookup("/index.html")) << "it is there without a network, too";
  Release newer("2.0");
  newer.manifest.requirements.minimumShellVersion = "9.0.0";
  publish(newer);
  EXPECT_EQ(pageOfNextStart("updated"), builtInContent().lookup("/index.html")) << "and beside one that doesn't fit";
  publish(Release("1.0"));
  EXPECT_EQ(apply(), "");  // for who wants it nevertheless
  EXPECT_EQ(pageOfNextStart("updated"), builtInContent().lookup("/index.html"));
  home.configure(R"({"tenant_id":2,"user_id":7})");
  EXPECT_THAT(pageOfNextStart("up_to_date"), testing::EndsWith("1.0")) << "they are another account's";
  home.configure(R"({"tenant_id":1,"user_id":7})");
  EXPECT_EQ(pageOfNextStart("updated"), builtInContent().lookup("/index.html"));
  // Keeping null takes the draft away, and nothing holds 1.0 back any longer.
  drafts.keep(draft, "null");
  EXPECT_THAT(pageOfNextStart("up_to_date"), testing::EndsWith("1.0"));
}

TEST_F(Bundles, ThatAreDamagedChangeNothing) {
  publish(Release("1.0"));
  ASSERT_EQ(update(), "");
  auto before = cacheContent();
  // In a directory record, which begins with PK 1 2, the compression method is at offset 10, the
  // CRC-32 at 16 and the unpacked size at 24. describe() then brings the manifest's size and hash
  // in line, or the update would stop at those checks before the archive is opened.
  auto changed = [](std::size_t offset, std::string_view bytes) {  // in the directory's record of the first file
    Release release("2.0");
    release.archive.replace(release.archive.find("PK\x01\x02") + offset, bytes.size(), bytes);
    release.describe();
    return release;
  };
  Release cutOff("2.0"), otherBytes("2.0"), noArchive("2.0");
  // These two go without describe(): one byte less fails the size check, while a flipped bit keeps
  // the size and fails the hash.
  cutOff.archive.pop_back();
  otherBytes.archive.back() ^= 1;
  noArchive.archive = "<html>";
  noArchive.describe();
  // Zip numbers are read lowest byte first, so 01 01 01 7F is a size of 2130772225, over the limit
  // of 1073741824. The fragment #x isn't part of the asset's name, so _nuxt/b.css is what is
  // reported missing.
  const std::pair<std::string, Release> cases[] = {
      {fmt::format("bundle size mismatch: expected {}, received {}", cutOff.manifest.sizeBytes, cutOff.archive.size()),
       cutOff},
      {"bundle SHA-256 mismatch", otherBytes},
      {"extract: open zip: ", noArchive},
      {"extract: read entry: ", changed(16, "\x01\x02\x03\x04")},
      {"extract: open zip: more than 1073741824 bytes", changed(24, "\x01\x01\x01\x7F")},
      {"extract: zip entry 0: ", changed(10, "\x0C")},
      {"extracted bundle is invalid: read ", Release("2.0", {{"page.html", ""}})},
      {"extracted bundle is invalid: root index.html has no _nuxt asset references",
       Release("2.0", {{"index.html", R"(<script src="/assets/x.js"></script>)"}})},
      {"extracted bundle is invalid: missing asset referenced by root index.html: _nuxt/b.css",
       Release("2.0", {{"index.html", "<a href='_nuxt/b.css#x'>"}, {"_nuxt/a.css", ""}})},
      {"extracted bundle is invalid: invalid asset path in root index.html: _nuxt/../index.html",
       Release("2.0", {{"index.html", R"(<script src="/_nuxt/../index.html">)"}, {"_nuxt/a.js", ""}})},
  };
  for (const auto& [reason, release] : cases) {
    publish(release);
    EXPECT_THAT(update(), StartsWith(reason));
    EXPECT_EQ(cacheContent(), before) << reason;
  }
  // The manifest of the last case still stands, so the update gets as far as the archive. Failures
  // of the manifest come after this one, as they end an update earlier.
  site.answer(archivePath, "gone", "404 Not Found");
  EXPECT_EQ(update(), "bundle status: 404");
  site.answer(manifestPath, "[]");
  EXPECT_THAT(update(), StartsWith("parse manifest: "));
  site.answer(manifestPath, "busy", "503 Service Unavailable");
  EXPECT_EQ(update(), "manifest status: 503");
  EXPECT_EQ(cacheContent(), before);
}

TEST_F(Bundles, SurviveAnUpdateThatWasCutShort) {
  publish(Release("1.0"));
  ASSERT_EQ(update(), "");
  auto copy = [&](const char* name) { fs::copy(cache / "1.0", cache / name, fs::copy_options::recursive); };
  // Each step adds the traces of an update that stopped a little later: half a staging folder, a
  // whole release folder, then the previous marker. None of them touches the active marker, so 1.0
  // stays in use.
  const std::function<void()> steps[] = {
      [&] { copy(".staging-2.0"), fs::remove(cache / ".staging-2.0/_nuxt/app.js"); },
      [&] { fs::remove_all(cache / "2.0"), copy("2.0"); },
      [&] { EXPECT_TRUE(writeBundleMarker(cache, "previous", "1.0")); },
  };
  for (const auto& step : steps) {
    step();
    EXPECT_EQ(resolveActiveBundle(cache, settings), "1.0");
  }
  publish(Release("2.0"));
  EXPECT_EQ(update(), "");
  EXPECT_EQ(resolveActiveBundle(cache, settings), "2.0");
  // The staging folder would be listed here, so it must be gone as well.
  EXPECT_THAT(releases(), ElementsAre("1.0", "2.0"));
}

// The whole program, whose first check has found nothing.
class BundleChecks : public Published {
 protected:
  // The site has no manifest yet, so the check at start ends as unavailable. Waiting for that
  // keeps it from meeting a release that a test publishes.
  void SetUp() override {
    while (status().find("unavailable") == std::string::npos) std::this_thread::yield();
  }
  std::string status() { return running.invoke("web_bundle_status"); }

  RunningShell running{[this](auto& desktop) { desktop.desktop.place.appData = folder.path(); }, newSettings()};
};

TEST_F(BundleChecks, ApplyWhatTheUserAskedFor) {
  publish(Release("1.0"));
  EXPECT_EQ(running.invoke("web_bundle_check_now"), "null");
  EXPECT_EQ(running.desktop.record.await("reload main"), "reload main");
  EXPECT_EQ(status(), R"({"state":"up_to_date","version":"1.0","reason":null,"minimumShellVersion":null})");
  EXPECT_EQ(running.invoke("web_bundle_apply_update"), "error: no pending update");
}

TEST_F(BundleChecks, AskWhoMayBeWritingInTheApplication) {
  auto& record = running.desktop.record;
  auto check = [&](const std::string& version) {
    publish(Release(version));
    EXPECT_EQ(running.invoke("web_bundle_check_now", R"({"asked":false})"), "null");
  };
  check("1.0");
  EXPECT_NE(record.await("reload main"), "") << "the built-in page loses nothing";
  for (auto [version, button] : {std::pair("1.1", 0), {"1.2", 1}}) {
    check(version);
    EXPECT_NE(record.await("ask New pages are ready"), "");
    // The record is read before the button is pressed. For 1.2 it therefore also shows that button
    // 0 left the page as it was for 1.1.
    EXPECT_THAT(record.take(), testing::Not(testing::Contains("reload main")));
    running.desktop.dialogs.press(button);
  }
  EXPECT_NE(record.await("reload main"), "");
}

TEST_F(BundleChecks, TellWhyThereIsNothingNew) {
  Release release("2.0");
  release.manifest.requirements.minimumShellVersion = "9.0.0";
  publish(release);
  running.listen("web-bundle://incompatible");
  running.invoke("web_bundle_check_now");
  EXPECT_EQ(running.awaitEvent("web-bundle://incompatible"),
            R"({"minimumShellVersion":"9.0.0","reason":"desktop 9.0.0 or newer is required","version":"2.0"})");
  EXPECT_EQ(status(), R"({"state":"incompatible","version":"2.0","reason":"desktop 9.0.0 or newer is required",)"
                      R"("minimumShellVersion":"9.0.0"})");
  // The manifest alone rules the release out, and no folder is made for it.
  EXPECT_TRUE(releases().empty());

  running.listen("web-bundle://unavailable");
  site.answer(manifestPath, "busy", "503 Service Unavailable");
  running.invoke("web_bundle_check_now");
  EXPECT_EQ(running.awaitEvent("web-bundle://unavailable"), R"({"reason":"manifest status: 503"})");
  EXPECT_EQ(status(), R"({"state":"unavailable","version":null,"reason":null,"minimumShellVersion":null})");
}

TEST(BundleCache, FallsBackToThePreviousRelease) {
  fakes::Folder folder;
  const auto& cache = folder.path();
  auto settings = offlineSettings();
  settings.bundleManifestURL = "https://pelora.example/desktop-bundle/v2/manifest.json";
  auto install = [&](const char* version, std::uint32_t protocol) {
    Release release(version);
    release.manifest.requirements.maximumShellProtocol = protocol;
    release.manifest.url = "https://pelora.example/desktop-bundle/v2/web.zip";
    ASSERT_TRUE(extractBundleZip(release.archive, cache / version));
    ASSERT_TRUE(files::replace(cache / version / bundleMetadataFile, json::encode(release.manifest)));
  };
  install("a", 2);
  install("b", 1);  // for an older shell
  ASSERT_TRUE(writeBundleMarker(cache, "active", "b"));
  // b is refused for its protocol, and without a previous release there is nothing to fall back
  // to, so the marker is cleared as well.
  EXPECT_EQ(resolveActiveBundle(cache, settings), std::nullopt);
  EXPECT_FALSE(fs::exists(cache / "active"));

  ASSERT_TRUE(writeBundleMarker(cache, "active", "b"));
  ASSERT_TRUE(writeBundleMarker(cache, "previous", "a"));
  EXPECT_EQ(resolveActiveBundle(cache, settings), "a");
  EXPECT_EQ(readBundleMarker(cache, "active"), "a");

  fs::remove(cache / "a/_nuxt/app.js");
  EXPECT_EQ(resolveActiveBundle(cache, settings), std::nullopt);
  EXPECT_FALSE(fs::exists(cache / "previous"));
}

TEST(BundleArchive, CannotWriteOutsideItsFolder) {
  fakes::Folder folder;
  // Two levels deep, so that entries climbing by one or two levels would still land in the folder
  // listed below. Entries that lead outside are left out without failing the rest; a/b/../good
  // stays inside and becomes a/good.
  auto into = folder.path() / "in/side";
  auto archive = fakes::zipOf({{"../evil", "x"},
                               {"/tmp/pelora-evil", "x"},
                               {"a/../../evil", "x"},
                               {"../../evil/", ""},
                               {"a/b/../good", "1"},
                               {"./c/", ""},
                               {"good", "2"}});
  ASSERT_TRUE(extractBundleZip(archive, into));
  std::set<std::string> names;
  for (const auto& entry : fs::recursive_directory_iterator(folder.path())) {
    names.insert(entry.path().lexically_relative(folder.path()));
  }
  EXPECT_THAT(names, ElementsAre("in", "in/side", "in/side/a", "in/side/a/good", "in/side/c", "in/side/good"));
  EXPECT_FALSE(fs::exists("/tmp/pelora-evil"));
}

}  // namespace
}  // namespace pelora::shell
