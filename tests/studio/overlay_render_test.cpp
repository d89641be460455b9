#include "studio/toolchain/tool_locator.h"
#include "studio/tools/media_programs.h"
#include "studio/video_tools_test.h"

using testing::AllOf;
using testing::HasSubstr;

namespace pelora::studio {
namespace {

using fakes::need;

// With the real ffmpeg.
class OverlayRenderTest : public VideoToolsTest {
 protected:
  void ffmpeg(std::vector<std::string> arguments) {
    need(runFFmpeg(config(), machine.patience, "make", arguments, workspace));
  }
  ProbedVideo probe(const std::string& name) { return need(probeVideo(config(), machine.patience, workspace / name)); }
  const Config& config() { return *machine.bridge->config(); }

  // Two seconds of blue, with sound that goes on for another one.
  void film(const std::string& name, std::vector<std::string> how) {
    std::vector<std::string> arguments = {"-f", "lavfi", "-i", "color=blue:r=10:d=2:s=160x90",
                                          "-f", "lavfi", "-i", "sine=d=3"};
    arguments.insert(arguments.end(), how.begin(), how.end());
    arguments.push_back(name);
    ffmpeg(arguments);
  }
  // A pixel one second after the start, in three bytes.
  std::string colorAt(const std::string& name, int x, int y, const std::string& seenWith = "null",
                      const std::string& second = "1") {
    ffmpeg({"-ss", second, "-i", name, "-frames:v", "1", "-vf",
            fmt::format("{},crop=1:1:{}:{}:exact=1,format=rgb24", seenWith, x, y), "-f", "rawvideo", "pixel"});
    return read("pixel");
  }
  static bool isLike(const std::string& pixel, int red, int green, int blue, int within = 30) {
    auto near = [&](std::size_t i, int wanted) { return std::abs(int(std::uint8_t(pixel[i])) - wanted) < within; };
    return pixel.size() == 3 && near(0, red) && near(1, green) && near(2, blue);
  }
};

constexpr auto title =
    R"("overlays":[{"text":"......","start":0,"end":9,"position":"center","size":30,"animate":"none",)"
    R"("color":"#ff0000","box":true,"boxColor":"#00ff00","boxOpacity":1}]})";

TEST_F(OverlayRenderTest, TakesWhateverPeopleFilmWith) {
  struct Case {
    std::string input, output;
    std::vector<std::string> how;
    int width, height;
    std::string sound;
  };
  const Case cases[] = {
      {"media/odd.mkv",
       "renders/b.mp4",
       {"-vf", "scale=161:91", "-pix_fmt", "yuv444p", "-c:a", "flac"},
       160,
       90,
       "aac"},
      {"media/camera.mov",  // with two microphones
       "renders/c.mov",
       {"-map", "0", "-map", "1", "-map", "1", "-pix_fmt", "yuv422p10le", "-c:a", "pcm_s16le"},
       160,
       90,
       "pcm_s16le pcm_s16le"},
      {"media/camera.mov", "renders/d.mp4", {"-pix_fmt", "yuv422p10le", "-c:a", "pcm_s16le"}, 160, 90, "aac"},
      {"media/00012.MTS", "renders/e.mp4", {"-c:v", "libx264", "-c:a", "ac3"}, 160, 90, "aac"},
      {"media/window.mkv", "renders/g.mp4", {"-vf", "scale=161:91", "-c:v", "mjpeg", "-c:a", "aac"}, 160, 90, "aac"},
      {"media/browser.mkv",  // claims a thousand pictures a second, and doesn't tell how long it is
       "renders/f.mp4",
       {"-vf", "settb=1/1000,setpts='PTS+mod(N*7,30)'", "-r", "1000", "-fps_mode", "passthrough", "-c:a", "aac",
        "-live", "1"},
       160,
       90,
       "aac"},
  };
  for (const auto& one : cases) {
    film(one.input, one.how);
    EXPECT_GT(probe(one.input).duration, 1.8) << one.input;
    auto result =
        call(overlayTextTool(session), fmt::format(R"({{"input":"{}","output":"{}",{})", one.input, one.output, title));
    EXPECT_THAT(result, HasSubstr(R"("videoOverlayApplied": true)")) << one.output;
    auto video = probe(one.output);
    EXPECT_EQ(fmt::format("{}x{} {}", video.width, video.height, text::join(video.sound, " ")),
              fmt::format("{}x{} {}", one.width, one.height, one.sound))
        << one.output;
    EXPECT_NEAR(video.duration, 2, 0.2) << one.output;
    ffmpeg({"-i", one.output, "-vf", "scale=1:1,format=gray", "-f", "rawvideo", "pictures"});
    EXPECT_LT(read("pictures").size(), 100u) << one.output;
    EXPECT_TRUE(isLike(colorAt(one.output, 80, 40), 0, 255, 0)) << one.output;
  }
}

TEST_F(OverlayRenderTest, KeepsSubtitlesThatViewersSwitchOn) {
  put("de.srt", "1\n00:00:00,500 --> 00:00:01,500\nGrüße\n");
  film("film.mp4", {});
  ffmpeg({"-i", "film.mp4", "-i", "de.srt", "-map", "0", "-map", "1", "-map", "1", "-c", "copy", "-metadata:s:s:0",
          "language=ger", "film.mkv"});
  auto disc = read("film.mkv");  // its second ones are pictures
  disc.replace(disc.rfind("S_TEXT/UTF8"), 11, std::string("S_HDMV/PGS\0", 11));
  put("media/a.mkv", disc);
  std::string input = "media/a.mkv";
  for (std::string output : {"renders/a.mp4", "renders/b.mkv"}) {
    call(overlayTextTool(session), fmt::format(R"({{"input":"{}","output":"{}",{})", input, output, title));
    ffmpeg({"-i", output, "-map", "0:s:m:language:ger", "subtitles.srt"});
    EXPECT_THAT(read("subtitles.srt"), AllOf(HasSubstr("00:00:00,5"), HasSubstr("Grüße"))) << output;
    input = output;
  }
}

TEST_F(OverlayRenderTest, TakesNoCoverForAFilm) {
  ffmpeg({"-f", "lavfi", "-i", "color=red:s=40x40", "-frames:v", "1", "logo.jpg"});
  film("film.mp4", {});
  for (auto [tracks, name] : {std::pair{"0", "media/film.mp4"}, {"0:a", "media/song.mp4"}}) {
    ffmpeg({"-i", "film.mp4", "-i", "logo.jpg", "-map", "1", "-map", tracks, "-c", "copy", "-disposition:v:0",
            "attached_pic", name});
  }
  auto covered = read("media/film.mp4");  // some programs write the cover before the tracks
  auto at = [&](std::size_t name) { return covered.begin() + std::ptrdiff_t(name) - 4; };
  std::rotate(at(covered.find("trak")), at(covered.rfind("udta")), covered.end());
  put("media/film.mp4", covered);
  for (const auto& [tool, what] :
       {std::pair{overlayTextTool(session), title}, {overlayImageTool(session), R"("image":"logo.jpg"})"}}) {
    call(tool, std::string(R"({"input":"media/film.mp4","output":"renders/a.mp4",)") + what);
    EXPECT_EQ(probe("renders/a.mp4").width, 160) << tool.name;
    EXPECT_NEAR(probe("renders/a.mp4").duration, 2, 0.2) << tool.name;
    fs::remove(workspace / "renders/a.mp4");
    EXPECT_THAT(call(tool, std::string(R"({"input":"media/song.mp4","output":"renders/a.mp4",)") + what),
                HasSubstr("media/song.mp4 has no pictures"));
  }
}

// With the places that camcorders name, players mix AAC sound wrongly, or play none.
TEST_F(OverlayRenderTest, GivesSurroundSoundTheUsualPlaces) {
  film("media/00012.MTS", {"-af", "aformat=channel_layouts=5.1(side)", "-c:a", "ac3"});
  call(overlayTextTool(session), fmt::format(R"({{"input":"media/00012.MTS","output":"renders/a.mp4",{})", title));
  const auto ffprobe = need(resolveVideoTool(config(), "ffprobe")).path;
  EXPECT_EQ(need(runMediaProgram(machine.patience, "probe",
                                 {ffprobe,
                                  {"-v", "error", "-select_streams", "a", "-show_entries", "stream=channel_layout",
                                   "-of", "csv=p=0", workspace / "renders/a.mp4"}})),
            "5.1\n");
}

TEST_F(OverlayRenderTest, PutsImagesOnUprightVideosOfPhones) {
  film("lying.mp4", {});
  ffmpeg({"-i", "lying.mp4", "-map", "0", "-map", "0:a", "-c", "copy", "-metadata:s:v:0", "rotate=90", "upright.mp4"});
  auto phone = read("upright.mp4");  // its second sound is of a kind that ffmpeg doesn't know
  for (auto known : {"mp4a", "esds"}) phone.replace(phone.rfind(known), 4, "spat");
  put("media/upright.mp4", phone);
  fs::remove(workspace / "upright.mp4");
  ffmpeg({"-f", "lavfi", "-i", "color=red:s=300x300", "-frames:v", "1", "assets/logo.png"});
  fs::rename(workspace / "assets/logo.png", workspace / "assets/100%fu\u0308r Mac.png");
  auto overlay = [&](const std::string& more) {
    return call(overlayImageTool(session),
                R"({"input":"upright.mp4","output":"renders/a.mp4","image":"assets/100%für Mac.png",)" + more + "}");
  };
  EXPECT_THAT(overlay(R"("position":"bottom-left","width":0.5,"end":60)"), HasSubstr(R"("sizeBytes")"));
  auto video = probe("renders/a.mp4");
  EXPECT_EQ(std::pair(video.width, video.height), std::pair(90, 160));
  EXPECT_EQ(text::join(video.sound, " "), "aac");
  EXPECT_NEAR(video.duration, 2, 0.2) << "the image stays no longer than the video";
  EXPECT_TRUE(isLike(colorAt("renders/a.mp4", 10, 145), 255, 0, 0));
  EXPECT_TRUE(isLike(colorAt("renders/a.mp4", 60, 145), 0, 0, 255));

  const std::pair<std::string, std::string> refused[] = {
      {R"("start":2)", "start 2.00s is at or past the end of the video (2.00s) - nothing would be overlaid"},
      {R"("width":0)", "width 0 is out of range"},
      {R"("opacity":"0")", "opacity 0 is out of range (0-1]"},
      {R"("fade":6)", "fade 6 is out of range (0-5 seconds)"},
      {R"("position":"Top-Right")", "position \"Top-Right\" is not a preset"},
  };
  for (const auto& [more, error] : refused) EXPECT_THAT(overlay(more), HasSubstr(error));
  EXPECT_THAT(call(overlayTextTool(session),
                   R"({"input":"upright.mp4","output":"renders/b.mp4","overlays":[{"text":"Hi","start":1,"end":9},)"
                   R"({"text":"Bye","start":5,"end":9}]})"),
              HasSubstr("overlay 2: start 5.00s is at or past the end of the video (2.00s)"));
}

// Browsers record a window in each size that it gets.
TEST_F(OverlayRenderTest, KeepsAllShapesWhenARecordingChangesItsSize) {
  ffmpeg({"-f", "lavfi", "-i", "color=red:s=40x40", "-frames:v", "1", "assets/logo.png"});
  film("wide.mkv", {"-t", "0.1", "-c:v", "mjpeg"});  // one picture
  film("high.mkv", {"-vf", "scale=90:160", "-c:v", "mjpeg"});
  put("list", "file wide.mkv\nfile high.mkv");
  ffmpeg({"-f", "concat", "-i", "list", "-c", "copy", "film.mkv"});
  call(overlayImageTool(session),
       R"({"input":"film.mkv","output":"renders/a.mp4","image":"assets/logo.png","position":"center","width":0.25})");
  call(overlayTextTool(session), std::string(R"({"input":"film.mkv","output":"renders/b.mp4",)") + title);
  for (auto made : {"renders/a.mp4", "renders/b.mp4"}) {
    EXPECT_TRUE(isLike(colorAt(made, 20, 5, "null", "0"), 0, 0, 255)) << "the wide picture of " << made;
    EXPECT_TRUE(isLike(colorAt(made, 80, 5), 0, 0, 255)) << made;
    EXPECT_TRUE(isLike(colorAt(made, 20, 5), 0, 0, 0)) << "beside the high picture of " << made;
  }
  EXPECT_TRUE(isLike(colorAt("renders/a.mp4", 80, 28), 255, 0, 0));
  EXPECT_TRUE(isLike(colorAt("renders/a.mp4", 58, 45), 0, 0, 255));
  EXPECT_TRUE(isLike(colorAt("renders/b.mp4", 80, 40), 0, 255, 0));
}

TEST_F(OverlayRenderTest, ShowsRecordedCallsAsLargeAsTheyGrow) {
  film("small.mkv", {"-t", "0.5", "-c:v", "mjpeg"});
  film("large.mkv", {"-vf", "scale=320:180", "-c:v", "mjpeg"});
  put("list", "file small.mkv\nfile large.mkv");
  ffmpeg({"-f", "concat", "-i", "list", "-c", "copy", "call.mkv"});
  call(overlayTextTool(session), std::string(R"({"input":"call.mkv","output":"renders/a.mp4",)") + title);
  EXPECT_EQ(probe("renders/a.mp4").width, 320);
  EXPECT_TRUE(isLike(colorAt("renders/a.mp4", 5, 5, "null", "0"), 0, 0, 255)) << "the small pictures fill it, too";
}

// White is 203 nits bright there, which is 75 % of HLG and 58 % of PQ; what is brighter shines.
TEST_F(OverlayRenderTest, ShowsTitlesAndLogosInHDRFilmsAsOnUsualScreens) {
  ffmpeg({"-f", "lavfi", "-i", "color=0x00a651:s=9x9,format=rgb24", "-frames:v", "1", "logo.jpg"});
  for (auto [kind, white] : {std::pair{"arib-std-b67", 191}, {"smpte2084", 148}}) {
    film("film.mp4", {"-vf", fmt::format("scale=640:360:out_color_matrix=bt2020,format=yuv420p,setparams=range=tv:"
                                         "colorspace=bt2020nc:color_primaries=bt2020:color_trc={}",
                                         kind)});
    call(overlayTextTool(session),
         R"({"input":"film.mp4","output":"renders/a.mp4","overlays":[)"
         R"({"text":"....","start":0,"end":9,"position":"center","size":60,"animate":"none","box":true,)"
         R"("boxColor":"ffffff","boxOpacity":1},)"
         R"({"text":"....","start":0,"end":9,"position":"top-left","size":60,"animate":"none","box":true,)"
         R"("boxColor":"#e2001a","boxOpacity":1}]})");
    call(overlayImageTool(session),
         R"({"input":"renders/a.mp4","output":"renders/b.mp4","image":"logo.jpg","position":"bottom-right"})");
    EXPECT_TRUE(isLike(colorAt("renders/b.mp4", 320, 170), white, white, white, 4)) << kind;
    const auto usualScreen = "zscale=npl=203:m=gbr:r=full:p=bt709:t=iec61966-2-1,format=gbrp";
    EXPECT_TRUE(isLike(colorAt("renders/b.mp4", 50, 25, usualScreen), 0xe2, 0x00, 0x1a, 12)) << kind;
    EXPECT_TRUE(isLike(colorAt("renders/b.mp4", 560, 300, usualScreen), 0x00, 0xa6, 0x51, 12)) << kind;
  }
}

// Their pixels are wider than high.
TEST_F(OverlayRenderTest, DoesntStretchWhatComesOverTheFilmsOfCamcorders) {
  ffmpeg({"-f", "lavfi", "-i", "color=red:s=40x40", "-frames:v", "1", "assets/logo.png"});
  auto sizeOver = [&](const std::string& shape, const std::string& tool) {
    film("film.mp4", {"-vf", "scale=480:360,setsar=" + shape});
    const std::string files = R"({"input":"film.mp4","output":"renders/a.mp4",)";
    if (tool == "image") call(overlayImageTool(session), files + R"("image":"assets/logo.png"})");
    if (tool == "text") {
      call(overlayTextTool(session), files + R"("overlays":[{"text":"HHHHHH","start":0,"end":9,"animate":"none",)"
                                             R"("color":"ff0000","position":"center"}]})");
    }
    ffmpeg({"-ss", "1", "-i", "renders/a.mp4", "-frames:v", "1", "-pix_fmt", "rgb24", "-f", "rawvideo", "picture"});
    const auto picture = read("picture");
    int left = 480, right = 0, top = 360, bottom = 0;
    for (int i = 0; i < 480 * 360; ++i) {
      if (!isLike(picture.substr(std::size_t(i) * 3, 3), 255, 0, 0, 60)) continue;
      left = std::min(left, i % 480), right = std::max(right, i % 480);
      top = std::min(top, i / 480), bottom = std::max(bottom, i / 480);
    }
    return double(right - left) / (bottom - top);
  };
  for (auto tool : {"image", "text"}) EXPECT_NEAR(sizeOver("1", tool) / sizeOver("4/3", tool), 1.33, 0.1) << tool;
}

// Players make colours of a film's numbers as that tells, or else by its size.
TEST_F(OverlayRenderTest, KeepsTheColorsOfFilmsTitlesAndLogos) {
  ffmpeg({"-f", "lavfi", "-i", "color=0x00a651:s=9x9,format=rgb24", "-frames:v", "1", "logo.png"});
  const std::tuple<int, int, int, std::string> films[] = {
      {1280, 96, 0x00ff00, "scale=out_color_matrix=bt709:out_range=tv,format=yuv420p"},
      {160, 90, 0x00a651, "scale=out_color_matrix=bt601:out_range=tv,format=yuv420p"},
      {96, 720, 0xff00ff, "scale=out_color_matrix=bt601:out_range=pc,format=yuvj420p,setparams=colorspace=bt470bg"},
      {1280, 96, 0xe2001a, "scale=out_color_matrix=bt2020:out_range=tv,format=yuv420p10,setparams=colorspace=bt2020nc"},
  };
  for (const auto& [width, height, color, coded] : films) {
    const auto blue = fmt::format("color=0x2060c0:r=5:d=2:s={}x{},format=gbrp", width, height);
    ffmpeg({"-f", "lavfi", "-i", blue, "-vf", coded, "film.mp4"});
    call(overlayTextTool(session),
         fmt::format(R"({{"input":"film.mp4","output":"renders/a.mp4","overlays":[{{"text":"......","start":0,"end":9,)"
                     R"("position":"center","size":40,"animate":"none","box":true,"boxColor":"{:06x}",)"
                     R"("boxOpacity":1}}]}})",
                     color));
    call(overlayImageTool(session),
         R"({"input":"renders/a.mp4","output":"renders/b.mp4","image":"logo.png","opacity":0.99})");
    ffmpeg({"-ss", "1", "-i", "renders/b.mp4", "-frames:v", "1", "-pix_fmt", "rgb24", "-f", "rawvideo", "picture"});
    const auto picture = read("picture");
    auto isAt = [&, width = width](int x, int y, int red, int green, int blue) {
      return isLike(picture.substr(std::size_t(y * width + x) * 3, 3), red, green, blue, 6);
    };
    ASSERT_EQ(picture.size(), std::size_t(width * height * 3)) << coded;
    EXPECT_TRUE(isAt(width / 2, height / 2 - 8, color >> 16, color >> 8 & 0xff, color & 0xff)) << "title: " << coded;
    EXPECT_TRUE(isAt(width * 9 / 10, height / 20 + 5, 0x00, 0xa6, 0x51)) << "logo: " << coded;
    EXPECT_TRUE(isAt(2, 2, 0x20, 0x60, 0xc0)) << "film: " << coded;
    fs::remove(workspace / "renders/b.mp4");
  }
}

TEST_F(OverlayRenderTest, KeepsTheEarlierVideoUntilTheNewOneIsWhole) {
  film("media/a.mp4", {});
  put("renders/old.mp4", "good");
  put("assets/broken.png", "\x89PNG\r\n\x1a\n broken");
  auto image = [&](const std::string& file) {
    return call(overlayImageTool(session),
                fmt::format(R"({{"input":"media/a.mp4","output":"renders/old.mp4","image":"{}"}})", file));
  };
  EXPECT_THAT(image("assets/broken.png"), HasSubstr("read image \"assets/broken.png\": exit status"));

  // Of this one all is there but the end of the pictures.
  film("whole.mp4",
       {"-movflags", "faststart", "-g", "1", "-preset", "ultrafast", "-qp", "0", "-vf", "noise=alls=90:allf=t"});
  auto whole = read("whole.mp4");
  put("media/cut.mp4", whole.substr(0, whole.size() / 2));
  auto text = [&](const std::string& input) {
    return call(overlayTextTool(session), fmt::format(R"({{"input":"{}","output":"renders/old.mp4",{})", input, title));
  };
  EXPECT_THAT(text("media/cut.mp4"), HasSubstr("partial file"));

  auto cancelled = machine.patience.within(300ms);
  film("media/long.mp4", {"-vf", "loop=-1:20,trim=end=600"});
  auto tool = overlayTextTool(session);
  EXPECT_FALSE(
      tool.run(cancelled, {fmt::format(R"({{"input":"media/long.mp4","output":"renders/old.mp4",{})", title)}));
  EXPECT_EQ(read("renders/old.mp4"), "good");
  EXPECT_FALSE(fs::exists(workspace / "renders/old.part.mp4"));
}

TEST_F(OverlayRenderTest, WritesNowhereElse) {
  film("renders/a.mp4", {});
  fs::create_hard_link(workspace / "renders/a.mp4", workspace / "renders/same.mp4");
  const std::pair<std::string, std::string> cases[] = {
      {"", "output is required, for example renders/titled.mp4"},
      {"renders/../x.mp4", "output \"x.mp4\" must live under renders/ or intermediates/"},
      {workspace / "media/a.mp4", "output \"media/a.mp4\" must live under renders/ or intermediates/"},
      {"renders/clip.gif", "output \"renders/clip.gif\" must be an mp4, mov or mkv file"},
      {"renders/./a.mp4", "output must not be the input file"},
      {"renders/same.mp4", "output must not be the input file"},
  };
  for (const auto& [output, error] : cases) {
    EXPECT_THAT(
        call(overlayTextTool(session), fmt::format(R"({{"input":"renders/a.mp4","output":"{}",{})", output, title)),
        HasSubstr(error));
  }
}

}  // namespace
}  // namespace pelora::studio
