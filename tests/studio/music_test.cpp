#include "http/server.h"
#include "studio/video_tools_test.h"

namespace pelora::studio {
namespace {

using fakes::need;
using testing::HasSubstr;
using testing::Not;

class MusicTest : public VideoToolsTest {
 protected:
  MusicTest() {
    auto play = [](std::string type, std::string sound) {
      return [=](http::Request&, http::ResponseWriter& reply) {
        reply.headers().set("Content-Type", type);
        (void)reply.write(sound);
      };
    };
    auto hum = [](std::size_t size) {
      return [=](http::Request&, http::ResponseWriter& reply) { (void)reply.write(std::string(size, 'm')); };
    };
    auto lead = [](http::Request& request, http::ResponseWriter& reply) {
      auto left = request.path.back() - '0';
      reply.headers().set("Location", left == 0 ? "/a.OGG" : fmt::format("/hops/{}", left - 1));
      reply.start(302);
    };
    need(library.add({"GET", "/a.OGG", play("audio/mpeg", "one")}));
    need(library.add({"GET", "/b", play("audio/x-wav", "two")}));
    need(library.add({"GET", "/page", play("text/html; charset=utf-8", "<html>gone</html>")}));
    need(library.add({"GET", "/full", hum(24 << 20)}));
    need(library.add({"GET", "/longer", hum((24 << 20) + 1)}));
    need(library.add({"GET", "/hops/", lead}));
    need(server.listen());
  }

  // What the service finds: titles and addresses.
  void find(const std::vector<std::pair<std::string, std::string>>& tracks) {
    std::vector<std::string> found;
    for (const auto& [title, path] : tracks) {
      auto url = path.starts_with('/') ? fmt::format("http://127.0.0.1:{}{}", server.port(), path) : path;
      found.push_back(fmt::format(R"({{"Title":"{}","AudioURL":" {} ","DurationSeconds":9}})", title, url));
    }
    answer("/video-music/search", fmt::format(R"({{"Results":[{}],"Source":"openverse"}})", text::join(found, ",")));
  }
  std::string search(const std::string& more = "") {
    return call(findMusicTool(session), R"({"query":" calm & slow ")" + more + "}");
  }
  std::string cached(const std::string& name) { return read("intermediates/music-cache/" + name); }

  http::RouteTable library;
  http::Server server{[this](auto& request, auto& reply) {
    if (auto found = library.find(request.method, request.path).route) return found->handler(request, reply);
    reply.start(404);
  }};
};

TEST_F(MusicTest, IsThereToBePlayed) {
  put("media/own.MP3", "mine");
  put("media/clip.mp4", "film");
  find({{"Summer  Walk (Remix)!", "/a.OGG?x=1.wav"},
        {"Summer-Walk remix", "/b"},
        {"Summer Walk Remix", "/b"},
        {"Ü", "/hops/3"}});
  auto told = search();
  EXPECT_EQ(cached("summer-walk-remix.ogg"), "one");
  EXPECT_EQ(cached("summer-walk-remix.wav"), "two");
  EXPECT_EQ(cached("summer-walk-remix (2).wav"), "two");
  EXPECT_EQ(cached("track.mp3"), "one");
  EXPECT_THAT(told, HasSubstr("\"count\": 5"));
  EXPECT_THAT(told, HasSubstr("\"previewPath\": \"intermediates/music-cache/summer-walk-remix (2).wav\""));
  EXPECT_THAT(told, HasSubstr("\"previewPath\": \"media/own.MP3\""));
  EXPECT_THAT(told, Not(HasSubstr("note")));
  EXPECT_THAT(cached("latest.json"), HasSubstr("\"source\": \"openverse\",\n  \"tracks\": [\n    {\n      \"title\": "
                                               "\"Summer  Walk (Remix)!\",\n      \"durationSeconds\": 9,"));
}

TEST_F(MusicTest, AsksForAsMuchAsItMay) {
  find({});
  const std::pair<std::string, std::string> cases[] = {
      {"", "&limit=6"},
      {R"(,"limit":-3,"maxDurationSeconds":-10)", "&limit=6"},
      {R"(,"limit":20)", "&limit=8"},
      {R"(,"limit":"4","maxDurationSeconds":90)", "&limit=4&maxDurationSeconds=90"},
  };
  for (const auto& [arguments, expected] : cases) {
    search(arguments);
    EXPECT_EQ(cloud.calls("/video-music/search").back().query, "q=calm%20%26%20slow" + expected);
  }
}

TEST_F(MusicTest, LeavesOutWhatIsNoTrack) {
  find({{"Full", "/full"},
        {"Longer", "/longer"},
        {"Page", "/page"},
        {"Gone", "/gone"},
        {"Far", "/hops/4"},
        {"File", "file:///etc/passwd"}});
  testing::internal::CaptureStderr();
  EXPECT_THAT(search(), HasSubstr("\"count\": 1"));
  auto log = testing::internal::GetCapturedStderr();
  for (auto reason : {"track exceeds the 24 MiB cache limit", "source returned no audio", "source returned status 404",
                      "too many redirects (5)", "unsupported URL scheme \"file\""}) {
    EXPECT_THAT(log, HasSubstr(reason));
  }
  EXPECT_EQ(cached("full.mp3").size(), 24u << 20);
}

TEST_F(MusicTest, ComesFromNoAddressWithinTheUsersNetwork) {
  find({{"Near", "/b"}, {"Nearer", "http://localhost/b"}});
  VideoSession usual{*machine.bridge, models, skills, wiki, 42};
  testing::internal::CaptureStderr();
  EXPECT_THAT(call(findMusicTool(usual), R"({"query":"a"})"), HasSubstr("couldn't download any"));
  auto log = testing::internal::GetCapturedStderr();
  EXPECT_THAT(log, HasSubstr("refusing to download from a private address"));
  EXPECT_THAT(log, HasSubstr("refusing to download from localhost"));
}

TEST_F(MusicTest, TellsWhyThereIsLittle) {
  const std::string none = R"(,"includeProjectAudio":false)";
  find({});
  EXPECT_THAT(search(), HasSubstr("No royalty-free matches and no project audio. Try a different description."));
  find({{"Gone", "/gone"}});
  EXPECT_THAT(search(), HasSubstr("couldn't download any just now. Try again in a moment."));
  put("media/own.mp3", "mine");
  EXPECT_THAT(search(), HasSubstr("couldn't download them just now, so these tracks are from your project."));
  answer("/video-music/search", "", 503);
  EXPECT_THAT(search(), HasSubstr("Couldn't reach the royalty-free library just now"));
  EXPECT_EQ(search(none), "music search failed and no project audio was found: music search failed (HTTP 503)");
}

}  // namespace
}  // namespace pelora::studio
