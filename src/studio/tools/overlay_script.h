#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/toolbox.h"

// What ffmpeg is told of text and pictures that come over a video.
namespace pelora::studio {

// A number as models write it: 2, 2.5 or "2.5".
struct DecimalNumber {
  double value = 0;

  operator double() const { return value; }
  void readJSON(json::Reader& reader);
};

struct VideoTextOverlay {
  std::string text;
  DecimalNumber start{-1}, end{-1};  // in seconds
  std::string position;              // "bottom-center"
  WholeNumber size{48};              // in pixels of the video
  std::string color;                 // "#FFFFFF"
  bool box = false;
  std::string boxColor;
  DecimalNumber boxAlpha{0.6};  // 1: opaque
  std::string font;
  std::string animate;  // "fade", "slide" or "none"

  void members(auto&& json) {
    json("text", text);
    json("start", start);
    json("end", end);
    json("position", position);
    json("size", size);
    json("color", color);
    json("box", box);
    json("boxColor", boxColor);
    json("boxOpacity", boxAlpha);
    json("font", font);
    json("animate", animate);
  }
};

// What an agent has asked for, checked and with the usual values where it says nothing.
Result<std::vector<VideoTextOverlay>> parseVideoTextOverlays(const std::vector<json::Raw>& given);

// Films are coded in three: how bright a point is, how much bluer than grey, and how much redder. Older releases of
// ffmpeg draw on every film as if it were SD. What they draw for one plane alone is right there in all films.
struct Plane {
  int number = 0;
  std::array<double, 3> light{};  // that of FilmColors
};

// Three bytes for "#1A2B3C".
Result<std::string> pixelOf(std::string_view color);

// Subtitles in the form of Advanced SubStation Alpha, for a video of that size.
Result<std::string> buildOverlayASS(int width, int height, const std::vector<VideoTextOverlay>& overlays,
                                    const Plane* plane = nullptr);

struct VideoImageOverlay {
  std::string position = "top-right";
  int width = 0;             // in pixels of the video
  std::string film, colors;  // the filters for the video, and for the colours of what comes over it
  double opacity = 1;
  double start = 0, end = 0, fade = 0;  // in seconds
};

// A filter graph that puts the third input over the first one.
Result<std::string> buildImageOverlayFilter(const VideoImageOverlay& overlay);

}  // namespace pelora::studio
