/*
 * Asks a running shell for pages by path and compares status, body and headers with what a cached
 * release or the built-in content holds. The fixture's folder serves as the application data:
 * install() writes a release below it and then a marker naming that release, and get() sends the
 * request through the desktop's pages. A test that wants a release installs it before its first
 * get(), because a shell that has settled on the built-in content ignores a later release. The
 * media types are checked apart from this, by file name alone.
 */
#include "shell/web/app_scheme.h"

#include <gmock/gmock.h>

#include "fakes/folder.h"
#include "shell/running_shell.h"
#include "shell/web/built_in_content.h"
#include "shell/web/cache.h"
#include "shell/web/media_types.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

namespace pelora::shell {
namespace {

// The key has to be the exact file name, such as /capture/index.html, since lookup() finds nothing
// under a folder's name.
std::string builtIn(std::string_view key) { return builtInContent().lookup(key).value(); }

// The shell with a release in its cache, or only with what is built in.
class AppScheme : public testing::Test {
 protected:
  // An ASSERT that fails in here ends only this method, so the calling test goes on and fails at
  // its own expectations.
  void install(const std::map<std::string, std::string>& files) {
    for (const auto& [name, content] : files) {
      ASSERT_TRUE(files::makeFolders((release / name).parent_path()));
      ASSERT_TRUE(files::replace(release / name, content));
    }
    // The marker goes beside the release folder, not into it. That is where /../active in the
    // table below would lead if the dots were followed.
    ASSERT_TRUE(writeBundleMarker(release.parent_path(), "active", "1.0"));
  }

  // Drops the query: /_nuxt/a.css?v=2 is asked for as /_nuxt/a.css. Without a question mark find()
  // gives npos, and substr() keeps the whole path.
  platform::SchemeResponse get(const std::string& path) {
    return running.desktop.pages.request(path.substr(0, path.find('?')));
  }

  fakes::Folder folder;
  // The order of these members matters: the path is built from the folder, and the shell, made
  // last, is destroyed before the folder it uses.
  fs::path release = folder.path() / "web-cache/1.0";
  RunningShell running{[this](auto& desktop) { desktop.desktop.place.appData = folder.path(); }};
};

TEST_F(AppScheme, ServesTheReleaseInTheCache) {
  const std::string entry = "<link href='/_nuxt/a.css'>";
  install({{"index.html", entry},
           {"_nuxt/a.css", "css"},
           {"notes/index.html", "notes"},
           {"tasks", "plain"},
           {"splash.html", "its own"},
           {"sw.js", "its own"}});
  // A path without a file goes to the nearest page above it if its last part has no dot:
  // /notes/12/edit gives notes/index.html and /today gives the entry page. With a dot, as in
  // /notes/1.5, it counts as a missing file and gives 404. The splash page comes from the built-in
  // content even though the release has one. Percent signs aren't decoded, so /%2e%2e/active is
  // just an unknown page.
  struct {
    const char* path;
    int status;
    std::string type, body;
  } cases[] = {
      {"", 200, "text/html", entry},
      {"/", 200, "text/html", entry},
      {"//", 200, "text/html", entry},
      {"/_nuxt/a.css?v=2", 200, "text/css", "css"},
      {"/notes", 200, "text/html", "notes"},
      {"/notes/", 200, "text/html", "notes"},
      {"/notes/12/edit", 200, "text/html", "notes"},
      {"/today", 200, "text/html", entry},
      {"/tasks", 200, "application/octet-stream", "plain"},
      {"/splash.html", 200, "text/html", builtIn("/splash.html")},
      {"/missing.js", 404, "text/plain", "not found: cached asset /missing.js not found"},
      {"/notes/1.5", 404, "text/plain", "not found: cached asset /notes/1.5 not found"},
      {"/../active", 404, "text/plain", "not found: cached asset /../active not found"},
      {"/notes/../../active", 404, "text/plain", "not found: cached asset /notes/../../active not found"},
      {"/%2e%2e/active", 200, "text/html", entry},
  };
  for (const auto& [path, status, type, body] : cases) {
    auto response = get(path);
    EXPECT_EQ(response.status, status) << path;
    EXPECT_EQ(response.body, body) << path;
    if (status == 200) {
      EXPECT_THAT(response.headers, ElementsAre(Pair("content-type", type), Pair("cache-control", "no-cache"))) << path;
    } else {
      EXPECT_THAT(response.headers, ElementsAre(Pair("content-type", type))) << path;
    }
  }
}

TEST_F(AppScheme, ServesWhatIsBuiltIn) {
  EXPECT_EQ(get("/").body, builtIn("/index.html"));
  EXPECT_EQ(get("/documents/12").body, builtIn("/index.html"));
  EXPECT_EQ(get("/capture").body, builtIn("/capture/index.html"));
  // The message says "embedded" here and "cached" when a release is in use, which shows where the
  // shell looked.
  EXPECT_EQ(get("/missing.js").body, "not found: embedded asset /missing.js not found");
}

TEST_F(AppScheme, AnswersForServiceWorkersWithOneThatCleansUp) {
  auto response = get("/sw.js");
  EXPECT_THAT(response.headers, ElementsAre(Pair("content-type", "text/javascript"), Pair("cache-control", "no-cache"),
                                            Pair("service-worker-allowed", "/")));
  EXPECT_THAT(response.body, HasSubstr("registration.unregister()"));
}

TEST_F(AppScheme, LeavesAReleaseThatHasVanished) {
  install({{"index.html", "<link href='/_nuxt/a.css'>"}, {"_nuxt/a.css", "css"}});
  // This first request makes the shell take up the release, so the removal below hits one that is
  // already in use.
  EXPECT_EQ(get("/_nuxt/a.css").body, "css");
  fs::remove_all(release);
  EXPECT_EQ(get("/").body, builtIn("/index.html"));
  install({{"index.html", "<link href='/_nuxt/a.css'>"}});  // too late: the choice has been made
  EXPECT_EQ(get("/").body, builtIn("/index.html"));
}

TEST(WebMediaTypes, AreThoseOfTheWebApplication) {
  // The last dot decides, whatever the case of the letters after it: a.js.map is a map, not a
  // script. A name that starts with its only dot, has none, or ends with one has no known type.
  const std::pair<const char*, const char*> cases[] = {
      {"a.html", "text/html"},
      {"a.JS", "text/javascript"},
      {"a.mjs", "application/javascript"},
      {"a.css", "text/css"},
      {"a.json", "application/json"},
      {"a.js.map", "text/plain"},
      {"a.txt", "text/plain"},
      {"a.xml", "text/xml"},
      {"a.webmanifest", "application/manifest+json"},
      {"a.svg", "image/svg+xml"},
      {"a.ico", "image/x-icon"},
      {"a.jpg", "image/jpeg"},
      {"a.woff", "application/font-woff"},
      {"a.woff2", "font/woff2"},
      {"a.ttf", "font/ttf"},
      {"a.otf", "application/font-sfnt"},
      {"a.wasm", "application/wasm"},
      {"a.unknown", "application/octet-stream"},
      {".html", "application/octet-stream"},
      {"html", "application/octet-stream"},
      {"a.html.", "application/octet-stream"},
  };
  for (auto [name, type] : cases) EXPECT_EQ(webMediaTypeOf(name), type) << name;
}

}  // namespace
}  // namespace pelora::shell
