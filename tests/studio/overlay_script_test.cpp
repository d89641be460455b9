#include "studio/tools/overlay_script.h"

#include <gmock/gmock.h>

#include "fakes/need.h"

using testing::HasSubstr;

namespace pelora::studio {
namespace {

using fakes::need;

// The script for a video of 1000 by 500 pixels, or what is wrong.
std::string scriptOf(const std::string& overlay) {
  auto overlays = parseVideoTextOverlays({{overlay}});
  auto script = overlays ? buildOverlayASS(1000, 500, *overlays) : fail(overlays.error());
  return script ? *script : script.error().text();
}

TEST(OverlayScript, HasALineForHowATextLooksAndOneForWhatItSays) {
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {R"("font":"Inter, sans-serif")", "Style: O1,Inter,48,&H00FFFFFF,&H00000000,&H66000000,-1,1,2,1,2,40,40,20,-1",
       "Dialogue: 0,0:00:01.00,0:01:15.12,O1,{\\fad(300,300)}Hi"},
      {R"("box":true,"boxColor":"1a2b3c","size":"60","position":"top-right","animate":"none")",
       "Style: O1,Arial,60,&H00FFFFFF,&H663C2B1A,&H663C2B1A,-1,3,10,0,9,40,40,20,-1", ",O1,{\\ybord0}Hi"},
      {R"("animate":"slide","position":"middle-left","color":"#ff8000")", "Style: O1,Arial,48,&H000080FF,",
       ",O1,{\\fad(200,200)\\move(40,298,40,250,0,400)}Hi"},
      {R"("text":" a{b}\\c\r\nd\n\ne ","animate":"none")", "Style: O1", ",O1,a｛b｝∖c\\Nd\\N\\Ne\n"},
  };
  for (const auto& [overlay, style, dialogue] : cases) {
    auto script = scriptOf(R"({"text":"Hi","start":1,"end":"75.129",)" + overlay + "}");
    EXPECT_THAT(script, HasSubstr(style));
    EXPECT_THAT(script, HasSubstr(dialogue));
  }
}

TEST(OverlayScript, RefusesWhatItCantShow) {
  const std::pair<std::string, std::string> cases[] = {
      {R"("Hi")", "overlay 1 is not an object"},
      {R"({"start":1,"end":2})", "overlay 1 has no text"},
      {R"({"text":"a","end":2})", "overlay 1 needs start and end times in seconds"},
      {R"({"text":"a","start":5,"end":5})", "overlay 1 ends at 5.00s, before it starts at 5.00s"},
      {R"({"text":"a","start":"nan","end":5})", "overlay 1: start: a number expected"},
      {R"({"text":"a","start":1,"end":2,"size":401})", "overlay 1 size 401 is out of range (8-400 px)"},
      {R"({"text":"a","start":1,"end":2,"position":"Center"})",
       "overlay 1 position \"Center\" is not a preset (top-left ... bottom-right)"},
      {R"({"text":"a","start":1,"end":2,"boxOpacity":1.5})", "overlay 1 boxOpacity 1.5 is out of range (0-1)"},
      {R"({"text":"a","start":1,"end":2,"color":"red"})", "overlay 1: color \"red\" is not a #RRGGBB hex value"},
      {R"({"text":"a","start":1,"end":2,"x":7})", "overlay 1: "},
  };
  for (const auto& [overlay, error] : cases) EXPECT_THAT(scriptOf(overlay), HasSubstr(error)) << overlay;

  const json::Raw fine{R"({"text":"a","start":1,"end":2})"};
  EXPECT_EQ(need(parseVideoTextOverlays(std::vector(2000, fine))).size(), 2000u);
  EXPECT_EQ(parseVideoTextOverlays(std::vector(2001, fine)).error().text(),
            "too many overlays in one call: 2001, the limit is 2000");
}

TEST(OverlayScript, PlacesImages) {
  const std::string both = ",hue,format=yuva420p[logo];[0:V]yadif[film];[film][logo]";
  const std::pair<VideoImageOverlay, std::string> cases[] = {
      {{.width = 384, .film = "yadif", .colors = "hue", .end = 10, .fade = 0.3},
       "[2]format=rgba,scale=384:-1,fade=t=in:st=0:d=0.3:alpha=1,fade=t=out:st=9.7:d=0.3:alpha=1" + both +
           "overlay=x=main_w-overlay_w-main_w*0.04:y=main_h*0.04:enable='between(t,0,10)'"},
      {{.position = "center",
        .width = 1,
        .film = "yadif",
        .colors = "hue",
        .opacity = 0.5,
        .start = 2,
        .end = 2.5,
        .fade = 0.5},
       "[2]format=rgba,scale=1:-1,colorchannelmixer=aa=0.5,fade=t=in:st=2:d=0.5:alpha=1" + both +
           "overlay=x=(main_w-overlay_w)/2:y=(main_h-overlay_h)/2:"},
      {{.position = "bottom-left", .width = 9, .film = "yadif", .colors = "hue", .end = 1000000},
       "[2]format=rgba,scale=9:-1" + both +
           "overlay=x=main_w*0.04:y=main_h-overlay_h-main_h*0.04:"
           "enable='between(t,0,1000000)'"},
      {{.position = "middle"}, "position \"middle\" is not a preset (top-left ... bottom-right)"},
  };
  for (const auto& [overlay, expected] : cases) {
    auto graph = buildImageOverlayFilter(overlay);
    EXPECT_THAT(graph ? *graph : graph.error().text(), testing::StartsWith(expected));
  }
}

}  // namespace
}  // namespace pelora::studio
