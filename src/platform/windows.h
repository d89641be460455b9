#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace pelora::platform {

// Places and sizes are in logical pixels; a monitor or window shows `scale` real ones for each.
struct Point {
  double x = 0, y = 0;
};

struct Rect {
  double x = 0, y = 0, width = 0, height = 0;
};

struct Monitor {
  std::string name;
  Rect area;
  double scale = 1;
  bool primary = false;
};

// What a window shows until its page paints, on a light and on a dark desktop: 0xRRGGBB.
struct Background {
  std::uint32_t light = 0xFFFFFF, dark = 0xFFFFFF;
};

// Always centred, resizable and focused. Files dropped on it go to its page.
struct WindowSpec {
  std::string label, title, url;
  int width = 0, height = 0, minWidth = 0, minHeight = 0;
  bool alwaysOnTop = false, menuBar = false;
  Background background{};
};

struct WindowState {
  std::string title, theme;  // theme: "light" or "dark"
  Rect inner, outer;
  double scale = 1;
  bool focused = false, visible = false, minimized = false, maximized = false, fullscreen = false;
  bool alwaysOnTop = false;
};

// Windows with a web view in each, known by their labels.
class Windows {
 public:
  virtual ~Windows() = default;

  virtual Result<> create(const WindowSpec& spec) = 0;
  virtual std::vector<std::string> labels() const = 0;
  virtual bool exists(std::string_view label) const = 0;
  virtual Result<> show(std::string_view label) = 0;  // in front of all others, wherever it was
  virtual Result<> toggleMaximize(std::string_view label) = 0;
  virtual Result<> toggleInspector(std::string_view label) = 0;
  virtual Result<WindowState> state(std::string_view label) const = 0;
  virtual std::vector<Monitor> monitors() const = 0;
  virtual Result<Point> pointer() const = 0;
  virtual Result<std::string> pageURL(std::string_view label) const = 0;
  virtual Result<> runScript(std::string_view label, const std::string& script) = 0;  // without an answer
  virtual Result<> reload(std::string_view label) = 0;
};

}  // namespace pelora::platform
