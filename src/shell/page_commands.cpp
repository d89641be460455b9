#include "shell/page_commands.h"

#include "base/files.h"
#include "base/text.h"
#include "shell/page_events.h"
#include "shell/shell.h"

namespace pelora::shell {

namespace {

using platform::Monitor;
using platform::WindowState;

using Body = std::function<Result<std::string>(Shell& shell, const Arguments& arguments)>;

struct Row {
  std::string_view name;
  Body body;
  Runs runs = Runs::inlined;
};
using Rows = std::vector<Row>;

// Places and sizes are in logical pixels, as in the pages themselves.
struct Place {
  double x = 0, y = 0;

  void members(auto&& json) {
    json("x", x);
    json("y", y);
  }
};

struct Size {
  double width = 0, height = 0;

  void members(auto&& json) {
    json("width", width);
    json("height", height);
  }
};

struct MonitorInfo {
  std::string name;
  Place position;
  Size size;
  double scaleFactor = 1;

  void members(auto&& json) {
    json("name", name);
    json("position", position);
    json("size", size);
    json("scaleFactor", scaleFactor);
  }
};

Place placeOf(const platform::Rect& area) { return {area.x, area.y}; }
Size sizeOf(const platform::Rect& area) { return {area.width, area.height}; }
MonitorInfo infoOf(const Monitor& monitor) {
  return {monitor.name, placeOf(monitor.area), sizeOf(monitor.area), monitor.scale};
}

// The window that `label` names, else the one whose page asks.
Result<std::string> windowOf(const Arguments& arguments) {
  return TRY(arguments.maybeText("label")).value_or(arguments.window());
}

// The kinds of bodies. `value` gives what is answered.

Body answer(auto value) {
  return [value](Shell& shell, const Arguments&) { return json::encode(value(shell)); };
}

Body ofWindow(auto value) {
  return [value](Shell& shell, const Arguments& arguments) -> Result<std::string> {
    return json::encode(value(TRY(shell.platform().windows.state(TRY(windowOf(arguments))))));
  };
}

Body ofPath(auto value) {
  return [value](Shell&, const Arguments& arguments) -> Result<std::string> {
    return json::encode(value(fs::path(TRY(arguments.text("path")))));
  };
}

Body toWindow(Result<> (platform::Windows::*act)(std::string_view label)) {
  return [act](Shell& shell, const Arguments& arguments) -> Result<std::string> {
    TRY((shell.platform().windows.*act)(TRY(windowOf(arguments))));
    return nothing();
  };
}

bool yes(const Shell&) { return true; }

std::vector<std::string> noList(const Shell&) { return {}; }

std::vector<std::string> windowLabels(Shell& shell) { return shell.platform().windows.labels(); }

Rows appRows() {
  return {
      {"bundle_type", answer([](Shell&) { return json::Raw{}; })},
      {"framework_version", answer([](Shell& shell) { return shell.settings().version; })},
      {"identifier", answer([](Shell& shell) { return shell.settings().identifier; })},
      {"name", answer([](Shell& shell) { return shell.settings().productName; })},
      {"version", answer([](Shell& shell) { return shell.settings().version; })},
  };
}

Result<std::string> emitEvent(Shell& shell, const Arguments& arguments, std::string_view window) {
  auto event = TRY(arguments.text("event"));
  auto payload = TRY(arguments.maybe<json::Raw>("payload")).value_or(json::Raw{nothing()});
  pageEvents(shell).send(event, std::move(payload.text), window);
  return nothing();
}

Rows eventRows() {
  return {
      {"emit", [](Shell& shell, const Arguments& arguments) { return emitEvent(shell, arguments, {}); }},
      {"emit_to",
       [](Shell& shell, const Arguments& arguments) -> Result<std::string> {
         return emitEvent(shell, arguments, TRY(arguments.text("target")));
       }},
      {"listen",
       [](Shell& shell, const Arguments& arguments) -> Result<std::string> {
         pageEvents(shell).listen(arguments.window(), TRY(arguments.text("event")));
         return nothing();
       }},
      {"unlisten", answer([](Shell&) { return json::Raw{}; })},  // the page client no longer hands it on
  };
}

std::string permission(Shell& shell) { return shell.platform().desktop.notificationsAllowed() ? "granted" : "denied"; }

Result<std::string> notify(Shell& shell, const Arguments& arguments) {
  auto title = TRY(arguments.text("title"));
  TRY(shell.platform().desktop.notify(title, TRY(arguments.maybeText("body")).value_or("")));
  return nothing();
}

Rows notificationRows() {
  return {
      {"check_permissions", answer(permission)},
      {"get_active", answer(noList)},
      {"get_pending", answer(noList)},
      {"is_permission_granted", answer([](Shell& shell) { return permission(shell) == "granted"; })},
      {"list_channels", answer(noList)},
      {"notify", notify, Runs::asTask},  // the desktop may take its time
      {"permission_state", answer(permission)},
      {"request_permission", answer(permission)},
      {"show", notify, Runs::asTask},
  };
}

Result<std::string> joinPaths(Shell&, const Arguments& arguments) {
  auto parts = TRY(arguments.value<std::vector<std::string>>("paths"));
  std::erase(parts, "");
  return json::encode(fs::path(text::join(parts, "/")).lexically_normal().string());
}

// As a shell goes from folder to folder: an absolute part starts anew.
Result<std::string> resolvePaths(Shell&, const Arguments& arguments) {
  std::error_code unknown;
  auto path = fs::current_path(unknown);
  for (const auto& part : TRY(arguments.value<std::vector<std::string>>("paths"))) path /= part;
  return json::encode(path.lexically_normal().string());
}

Result<std::string> resolveDirectory(Shell& shell, const Arguments& arguments) {
  auto folders = shell.platform().desktop.folders();
  const std::map<std::string, std::string> known = {
      {"home", folders.home}, {"appData", folders.appData}, {"resources", folders.resources}};
  auto name = TRY(arguments.text("directory"));
  auto found = known.find(name);
  if (found == known.end() || found->second.empty()) return fail("unknown directory \"{}\"", name);
  return json::encode((fs::path(found->second) / TRY(arguments.maybeText("path")).value_or("")).string());
}

Rows pathRows() {
  return {
      {"basename", ofPath([](const fs::path& path) { return path.filename().string(); })},
      {"dirname", ofPath([](const fs::path& path) { return path.parent_path().string(); })},
      {"extname", ofPath([](const fs::path& path) { return path.extension().string(); })},
      {"is_absolute", ofPath([](const fs::path& path) { return path.is_absolute(); })},
      {"join", joinPaths},
      {"normalize", ofPath([](const fs::path& path) { return path.lexically_normal().string(); })},
      {"resolve", resolvePaths},
      {"resolve_directory", resolveDirectory},
  };
}

Rows processRows() {
  return {
      {"exit",
       [](Shell& shell, const Arguments& arguments) -> Result<std::string> {
         shell.platform().loop.requestExit(TRY(arguments.maybe<int>("code")).value_or(0));
         return nothing();
       }},
      {"restart",
       [](Shell& shell, const Arguments&) {
         shell.platform().loop.restart();
         return nothing();
       }},
  };
}

Result<std::string> openLink(Shell& shell, const Arguments& arguments) {
  auto address = TRY(arguments.text("path"));
  if (!isOutsideLink(address)) return fail("only web, mail and telephone links can be opened");
  TRY(shell.platform().desktop.openLink(address));
  return nothing();
}

Rows webviewRows() {
  return {
      {"get_all_webviews", answer(windowLabels)},
      {"internal_toggle_devtools", toWindow(&platform::Windows::toggleInspector)},
      {"webview_position", ofWindow([](const WindowState& window) { return placeOf(window.inner); })},
      {"webview_size", ofWindow([](const WindowState& window) { return sizeOf(window.inner); })},
  };
}

Result<std::string> findMonitor(Shell& shell, const std::function<bool(const Monitor& monitor)>& wanted) {
  for (const auto& monitor : shell.platform().windows.monitors()) {
    if (wanted(monitor)) return json::encode(infoOf(monitor));
  }
  return nothing();
}

Result<std::string> monitorAt(Shell& shell, Place place) {
  return findMonitor(shell, [&](const Monitor& monitor) {
    const auto& area = monitor.area;
    return place.x >= area.x && place.x < area.x + area.width && place.y >= area.y && place.y < area.y + area.height;
  });
}

Result<std::string> monitorOfWindow(Shell& shell, const Arguments& arguments) {
  auto area = TRY(shell.platform().windows.state(TRY(windowOf(arguments)))).outer;
  return monitorAt(shell, {area.x + area.width / 2, area.y + area.height / 2});
}

std::vector<MonitorInfo> allMonitors(Shell& shell) {
  std::vector<MonitorInfo> all;
  for (const auto& monitor : shell.platform().windows.monitors()) all.push_back(infoOf(monitor));
  return all;
}

Rows windowRows() {
  return {
      {"available_monitors", answer(allMonitors)},
      {"current_monitor", monitorOfWindow},
      {"cursor_position",
       [](Shell& shell, const Arguments&) -> Result<std::string> {
         auto pointer = TRY(shell.platform().windows.pointer());
         return json::encode(Place{pointer.x, pointer.y});
       }},
      {"get_all_windows", answer(windowLabels)},
      {"inner_position", ofWindow([](const WindowState& window) { return placeOf(window.inner); })},
      {"inner_size", ofWindow([](const WindowState& window) { return sizeOf(window.inner); })},
      {"internal_toggle_maximize", toWindow(&platform::Windows::toggleMaximize)},
      {"is_always_on_top", ofWindow([](const WindowState& window) { return window.alwaysOnTop; })},
      {"is_closable", answer(yes)},
      {"is_decorated", ofWindow([](const WindowState& window) { return window.decorated; })},
      {"is_enabled", answer(yes)},
      {"is_focused", ofWindow([](const WindowState& window) { return window.focused; })},
      {"is_fullscreen", ofWindow([](const WindowState& window) { return window.fullscreen; })},
      {"is_maximizable", answer(yes)},
      {"is_maximized", ofWindow([](const WindowState& window) { return window.maximized; })},
      {"is_minimizable", answer(yes)},
      {"is_minimized", ofWindow([](const WindowState& window) { return window.minimized; })},
      {"is_resizable", ofWindow([](const WindowState& window) { return window.resizable; })},
      {"is_visible", ofWindow([](const WindowState& window) { return window.visible; })},
      {"monitor_from_point",
       [](Shell& shell, const Arguments& arguments) -> Result<std::string> {
         auto x = TRY(arguments.value<double>("x"));
         auto y = TRY(arguments.value<double>("y"));
         return monitorAt(shell, {x, y});
       }},
      {"outer_position", ofWindow([](const WindowState& window) { return placeOf(window.outer); })},
      {"outer_size", ofWindow([](const WindowState& window) { return sizeOf(window.outer); })},
      {"primary_monitor",
       [](Shell& shell, const Arguments&) {
         return findMonitor(shell, [](const Monitor& monitor) { return monitor.primary; });
       }},
      {"scale_factor", ofWindow([](const WindowState& window) { return window.scale; })},
      {"theme", ofWindow([](const WindowState& window) { return window.theme; })},
      {"title", ofWindow([](const WindowState& window) { return window.title; })},
  };
}

// Pages may ask for these and are told that there is no such thing: the program's menus, tray icon
// and images are its own, and it starts no program for a page.
constexpr std::pair<std::string_view, std::string_view> notOffered[] = {
    {"app", "register_listener remove_listener"},
    {"image", "from_bytes from_path new rgba size"},
    {"menu",
     "append create_default get insert is_checked is_enabled items new popup prepend remove remove_at set_accelerator "
     "set_as_app_menu set_as_help_menu_for_nsapp set_as_window_menu set_as_windows_menu_for_nsapp set_checked "
     "set_enabled set_icon set_text text"},
    {"notification",
     "batch cancel create_channel delete_channel register_action_types register_listener remove_active"},
    {"resources", "close"},
    {"shell", "execute kill spawn stdin_write"},
    {"tray",
     "get_by_id new remove_by_id set_icon set_icon_as_template set_menu set_show_menu_on_left_click set_temp_dir_path "
     "set_title set_tooltip set_visible"},
};

Result<std::string> refuse(Shell&, const Arguments& arguments) {
  return fail("Command {} is not offered by this program", arguments.command());
}

}  // namespace

Commands pageCommands() {
  Commands all;
  auto add = [&](std::string_view group, const Row& row) {
    all.push_back({fmt::format("plugin:{}|{}", group, row.name), row.runs, row.body});
  };
  const std::pair<std::string_view, Rows> groups[] = {
      {"app", appRows()},         {"event", eventRows()},     {"notification", notificationRows()},
      {"path", pathRows()},       {"process", processRows()}, {"shell", {{"open", openLink}}},
      {"webview", webviewRows()}, {"window", windowRows()},
  };
  for (const auto& [group, rows] : groups) {
    for (const auto& row : rows) add(group, row);
  }
  for (auto [group, names] : notOffered) {
    for (auto name : text::split(names, " ")) add(group, {name, refuse});
  }
  return all;
}

}  // namespace pelora::shell
