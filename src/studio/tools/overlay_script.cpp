#include "studio/tools/overlay_script.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"

namespace pelora::studio {

namespace {

constexpr std::size_t mostOverlays = 2000;  // the subtitles of a long film
constexpr int smallest = 8, largest = 400;  // of text
constexpr double margin = 0.04;             // of the video's width and height

// A place on the screen as the keys of a number pad lie: 7 is at the top left.
struct Place {
  int key = 0;

  bool isLeft() const { return key % 3 == 1; }
  bool isRight() const { return key % 3 == 0; }
  bool isTop() const { return key >= 7; }
  bool isBottom() const { return key <= 3; }
};

std::optional<Place> placeOf(std::string_view position) {
  constexpr std::string_view videoOverlayPositions[] = {"bottom-left", "bottom-center", "bottom-right",
                                                        "middle-left", "center",        "middle-right",
                                                        "top-left",    "top-center",    "top-right"};
  auto found = std::find(std::begin(videoOverlayPositions), std::end(videoOverlayPositions), position);
  if (found == std::end(videoOverlayPositions)) return {};
  return Place{int(found - std::begin(videoOverlayPositions)) + 1};
}

Failure noPreset(std::string_view position) {
  return fail("position {} is not a preset (top-left ... bottom-right)", text::quote(position));
}

void trimOr(std::string& text, std::string_view usual) {
  text = text::trimmed(text);
  if (text.empty()) text = usual;
}

Result<> complete(VideoTextOverlay& overlay) {
  overlay.text = text::trimmed(overlay.text);
  trimOr(overlay.position, "bottom-center");
  trimOr(overlay.color, "#FFFFFF");
  trimOr(overlay.boxColor, "#000000");
  overlay.font.resize(std::min(overlay.font.find_first_of(",\r\n"), overlay.font.size()));
  trimOr(overlay.font, "Arial");
  trimOr(overlay.animate, "fade");

  if (overlay.text.empty()) return fail("has no text");
  if (overlay.start < 0 || overlay.end < 0) return fail("needs start and end times in seconds");
  if (overlay.start >= overlay.end) {
    return fail("ends at {:.2f}s, before it starts at {:.2f}s", overlay.end.value, overlay.start.value);
  }
  if (!placeOf(overlay.position)) return noPreset(overlay.position);
  if (overlay.size < smallest || overlay.size > largest) {
    return fail("size {} is out of range ({}-{} px)", overlay.size.value, smallest, largest);
  }
  if (overlay.boxAlpha < 0 || overlay.boxAlpha > 1) {
    return fail("boxOpacity {} is out of range (0-1)", overlay.boxAlpha.value);
  }
  if (!text::isOneOf(overlay.animate, {"fade", "slide", "none"})) {
    return fail("animate {} is not fade, slide or none", text::quote(overlay.animate));
  }
  return {};
}

// The colour that has the wanted number in that plane. Both are green, blue and red, from 0 to 255.
std::array<double, 3> drawnFor(const Plane& plane, std::array<double, 3> color) {
  const auto& light = plane.light;
  const double grey = light[0] * color[0] + light[1] * color[1] + light[2] * color[2];
  if (plane.number == 0) return {grey, grey, grey};
  const double more = std::lround((color[plane.number] - grey) / (1 - light[plane.number])) / 2.0;  // none for greys
  color.fill(127.5 - more);
  color[plane.number] = 127.5 + more;
  return color;
}

// "&H663C2B1A" for #1a2b3c that shows through a little: transparency, blue, green, red.
Result<std::string> assColor(std::string_view color, double opacity, const Plane* plane) {
  const auto pixel = TRY(pixelOf(color));
  auto transparency = int((1 - opacity) * 255 + 1e-6);
  std::array<double, 3> drawn{double(std::uint8_t(pixel[1])), double(std::uint8_t(pixel[2])),
                              double(std::uint8_t(pixel[0]))};
  if (plane) drawn = drawnFor(*plane, drawn);
  return fmt::format("&H{:02X}{:02X}{:02X}{:02X}", transparency, std::lround(drawn[1]), std::lround(drawn[0]),
                     std::lround(drawn[2]));
}

// Braces and backslashes would be commands.
std::string assEscapeText(std::string text) {
  for (auto [from, to] :
       {std::pair{"\\", "∖"}, {"{", "｛"}, {"}", "｝"}, {"\r\n", "\\N"}, {"\n", "\\N"}, {"\r", "\\N"}}) {
    text = text::replaceAll(std::move(text), from, to);
  }
  return text;
}

std::string assTimestamp(double seconds) {
  auto hundredths = std::int64_t(seconds * 100 + 1e-6);
  auto whole = hundredths / 100;
  return fmt::format("{}:{:02}:{:02}.{:02}", whole / 3600, whole / 60 % 60, whole % 60, hundredths % 100);
}

struct Screen {
  int width, height;
  int marginX = int(width * margin), marginY = int(height * margin);
};

std::string animationTags(const Screen& screen, const VideoTextOverlay& overlay, Place place) {
  if (overlay.animate == "none") return "";
  if (overlay.animate == "fade") return "{\\fad(300,300)}";
  int x = place.isLeft() ? screen.marginX : place.isRight() ? screen.width - screen.marginX : screen.width / 2;
  int y = place.isTop() ? screen.marginY : place.isBottom() ? screen.height - screen.marginY : screen.height / 2;
  return fmt::format("{{\\fad(200,200)\\move({},{},{},{},0,400)}}", x, y + overlay.size, x, y);
}

Result<std::string> styleLine(const Screen& screen, const VideoTextOverlay& overlay, std::size_t number,
                              const Plane* plane) {
  auto color = TRY_IN(fmt::format("overlay {}", number), assColor(overlay.color, 1, plane));
  auto boxColor = TRY_IN(fmt::format("overlay {} box", number), assColor(overlay.boxColor, overlay.boxAlpha, plane));
  auto black = TRY(assColor("000000", 1, plane));
  // A box has the colour of the outline, and is as much larger than the text as that is wide. A shadow would be a
  // second box below it. The last number lets each line run as its own script does: else the full stops of Arabic ones
  // stand before them.
  return fmt::format("Style: O{},{},{},{},{},{},-1,{},{},{},{},{},{},{},-1\n", number, overlay.font, overlay.size.value,
                     color, overlay.box ? boxColor : black, boxColor, overlay.box ? 3 : 1,
                     overlay.box ? overlay.size / 6 : 2, overlay.box ? 0 : 1, placeOf(overlay.position)->key,
                     screen.marginX, screen.marginX, screen.marginY);
}

}  // namespace

void DecimalNumber::readJSON(json::Reader& reader) {
  if (reader.takeNull()) return;
  auto digits = numberText(reader);
  double number = 0;
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  bool isNumber = !digits.empty() && error == std::errc{} && end == digits.data() + digits.size();
  if (!isNumber || !std::isfinite(number)) return reader.fail("a number expected");
  value = number;
}

Result<std::vector<VideoTextOverlay>> parseVideoTextOverlays(const std::vector<json::Raw>& given) {
  if (given.empty()) return fail("overlays is required: pass at least one {{text, start, end}} entry");
  if (given.size() > mostOverlays) {
    return fail("too many overlays in one call: {}, the limit is {}", given.size(), mostOverlays);
  }
  std::vector<VideoTextOverlay> overlays;
  for (const auto& one : given) {
    auto number = overlays.size() + 1;
    if (!one.text.starts_with('{')) return fail("overlay {} is not an object", number);
    auto overlay = readArguments<VideoTextOverlay>(one);
    if (!overlay) return fail(overlay.error().in(fmt::format("overlay {}", number)));
    if (auto wrong = complete(*overlay); !wrong) return fail("overlay {} {}", number, wrong.error().text());
    overlays.push_back(std::move(*overlay));
  }
  return overlays;
}

Result<std::string> pixelOf(std::string_view color) {
  auto digits = color.substr(color.starts_with('#') ? 1 : 0);
  unsigned value = 0;
  auto end = std::from_chars(digits.data(), digits.data() + digits.size(), value, 16).ptr;
  if (digits.size() != 6 || end != digits.data() + 6)
    return fail("color {} is not a #RRGGBB hex value", text::quote(color));
  return std::string{char(value >> 16), char(value >> 8), char(value)};
}

Result<std::string> buildOverlayASS(int width, int height, const std::vector<VideoTextOverlay>& overlays,
                                    const Plane* plane) {
  const Screen screen{width, height};
  auto script = fmt::format(
      "[Script Info]\nScriptType: v4.00+\nPlayResX: {}\nPlayResY: {}\nWrapStyle: 0\nScaledBorderAndShadow: yes\n\n"
      "[V4+ Styles]\nFormat: Name, Fontname, Fontsize, PrimaryColour, OutlineColour, BackColour, Bold, BorderStyle, "
      "Outline, Shadow, Alignment, MarginL, MarginR, MarginV, Encoding\n",
      width, height);
  for (std::size_t i = 0; i < overlays.size(); ++i) script += TRY(styleLine(screen, overlays[i], i + 1, plane));
  script += "\n[Events]\nFormat: Layer, Start, End, Style, Text\n";
  for (std::size_t i = 0; i < overlays.size(); ++i) {
    const auto& overlay = overlays[i];
    // Each line has a box of its own. They shall meet, since they show through where one lies over the other.
    auto tags = (overlay.box ? "{\\ybord0}" : "") + animationTags(screen, overlay, *placeOf(overlay.position));
    script += fmt::format("Dialogue: {},{},{},O{},{}{}\n", i, assTimestamp(overlay.start), assTimestamp(overlay.end),
                          i + 1, tags, assEscapeText(overlay.text));
  }
  return script;
}

Result<std::string> buildImageOverlayFilter(const VideoImageOverlay& overlay) {
  auto place = placeOf(overlay.position);
  if (!place) return noPreset(overlay.position);
  auto [start, end, fade] = std::tuple(overlay.start, overlay.end, overlay.fade);

  auto graph = fmt::format("[2]format=rgba,scale={}:-1", overlay.width);
  if (overlay.opacity < 1) graph += fmt::format(",colorchannelmixer=aa={}", overlay.opacity);
  if (fade > 0) graph += fmt::format(",fade=t=in:st={}:d={}:alpha=1", start, fade);
  if (fade > 0 && end > start + fade) graph += fmt::format(",fade=t=out:st={}:d={}:alpha=1", end - fade, fade);

  auto along = [](std::string_view side, bool isFirst, bool isLast) {
    auto gap = fmt::format("main_{}*{}", side, margin);
    if (isFirst) return gap;
    if (isLast) return fmt::format("main_{0}-overlay_{0}-{1}", side, gap);
    return fmt::format("(main_{0}-overlay_{0})/2", side);
  };
  // Nothing comes after the video's last picture: else that would stay until the image leaves.
  return fmt::format(
      "{},{},format=yuva420p[logo];[0:V]{}[film];"
      "[film][logo]overlay=x={}:y={}:enable='between(t,{},{})':eof_action=pass",
      graph, overlay.colors, overlay.film, along("w", place->isLeft(), place->isRight()),
      along("h", place->isTop(), place->isBottom()), start, end);
}

}  // namespace pelora::studio
