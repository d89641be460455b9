/*
 * Builds the list of commands through which pages reach windows, monitors, paths, events,
 * notifications and the process. Each group has a function that gives its rows, a short name with
 * a body, and small factories such as ofWindow() and ofPath() make the bodies that differ only in
 * the value they pick. desktopCommands() binds the rows to the platform, settings and events and
 * gives them their full names. Names listed in notOffered get a body that fails with a message of
 * its own.
 */
#include "shell/pages/desktop_commands.h"

#include "base/files.h"
#include "base/json_object.h"
#include "base/text.h"

namespace pelora::shell {

namespace {

using platform::Monitor;
using platform::WindowState;

// What the bodies work on. Each command keeps a copy of this struct, but a copy holds only
// references: platform, settings and events must outlive the commands.
struct Program {
  platform::Platform& platform;
  const ShellSettings& settings;
  PageEvents& events;
};

using Body = std::function<Result<std::string>(const Program& program, const Call& call)>;

// A command before its group is known: desktopCommands() puts "plugin:<group>|" before the name.
// Rows that leave out `runs` are run at once on the main thread, so their bodies must not wait.
struct Row {
  std::string_view name;
  Body body;
  Runs runs = Runs::inlined;
};
using Rows = std::vector<Row>;

// Places and sizes are in logical pixels, as in the pages themselves.
json::Raw placeOf(const auto& at) { return {json::encode(json::object("x", at.x, "y", at.y))}; }
// Encoded already, so that infoOf() can nest it in a larger object and ofWindow() can answer with
// it directly.
json::Raw sizeOf(const platform::Rect& area) {
  return {json::encode(json::object("width", area.width, "height", area.height))};
}
// A monitor as the three monitor commands and the list of all monitors give it, with its whole
// area and its scale.
json::Raw infoOf(const Monitor& monitor) {
  return {json::encode(json::object("name", monitor.name, "position", placeOf(monitor.area), "size",
                                    sizeOf(monitor.area), "scaleFactor", monitor.scale))};
}

// The window that `label` names, else the one whose page asks.
Result<std::string> windowOf(const Call& call) { return TRY(call.maybeText("label")).value_or(call.window()); }

// The kinds of bodies. `value` gives what is answered.

Body answer(auto value) {
  // Reads no arguments, so wrong or needless ones are passed over. `value` is called anew for each
  // call and sees the present state.
  return [value](const Program& program, const Call&) { return json::encode(value(program)); };
}

// For a value read off a window's state. A bad label or a failing state() ends the call before
// `value` runs.
Body ofWindow(auto value) {
  return [value](const Program& program, const Call& call) -> Result<std::string> {
    return json::encode(value(TRY(program.platform.windows.state(TRY(windowOf(call))))));
  };
}

// For a value worked out from the required "path" argument alone; the file need not exist.
Body ofPath(auto value) {
  return [value](const Program&, const Call& call) -> Result<std::string> {
    return json::encode(value(fs::path(TRY(call.text("path")))));
  };
}

// For an action on a window that takes nothing but its label. The page gets null when it succeeds,
// else the action's error.
Body toWindow(Result<> (platform::Windows::*act)(std::string_view label)) {
  return [act](const Program& program, const Call& call) -> Result<std::string> {
    TRY((program.platform.windows.*act)(TRY(windowOf(call))));
    return nothing();
  };
}

// For questions with a fixed answer, such as is_closable. No window is looked up, so a label makes
// no difference.
bool yes(const Program&) { return true; }

// The return type is spelled out so that the answer is encoded as an empty list.
std::vector<std::string> noList(const Program&) { return {}; }

// Serves both get_all_webviews and get_all_windows, which therefore give the same labels.
std::vector<std::string> windowLabels(const Program& program) { return program.platform.windows.labels(); }

Rows appRows() {
  return {
      {"bundle_type", answer([](const Program&) { return json::Raw{}; })},
      {"framework_version", answer([](const Program& program) { return program.settings.version; })},
      {"identifier", answer([](const Program& program) { return program.settings.identifier; })},
      {"name", answer([](const Program& program) { return program.settings.productName; })},
      {"version", answer([](const Program& program) { return program.settings.version; })},
  };
}

// An empty `window` means all windows. The payload stays JSON text from the page's message to the
// receiving script, and a missing one is sent as null.
Result<std::string> emitEvent(const Program& program, const Call& call, std::string_view window) {
  auto event = TRY(call.text("event"));
  auto payload = TRY(call.maybe<json::Raw>("payload")).value_or(json::Raw{nothing()});
  program.events.send(event, std::move(payload.text), window);
  return nothing();
}

Rows eventRows() {
  return {
      {"emit", [](const Program& program, const Call& call) { return emitEvent(program, call, {}); }},
      {"emit_to",
       [](const Program& program, const Call& call) -> Result<std::string> {
         // An empty target has the same effect as "emit", since PageEvents takes an empty window
         // name for all.
         return emitEvent(program, call, TRY(call.text("target")));
       }},
      {"listen",
       [](const Program& program, const Call& call) -> Result<std::string> {
         // The listener is the window that calls; unlike in windowOf(), no argument can name
         // another.
         program.events.listen(call.window(), TRY(call.text("event")));
         return nothing();
       }},
      {"unlisten", answer([](const Program&) { return json::Raw{}; })},  // the page client no longer hands it on
  };
}

std::string granted(const Program&) { return "granted"; }

// Serves "notify" and "show" alike. The title is required, while a missing body becomes an empty
// text.
Result<std::string> notify(const Program& program, const Call& call) {
  auto title = TRY(call.text("title"));
  TRY(program.platform.desktop.notify(title, TRY(call.maybeText("body")).value_or("")));
  return nothing();
}

Rows notificationRows() {
  return {
      {"check_permissions", answer(granted)}, {"get_active", answer(noList)},
      {"get_pending", answer(noList)},        {"is_permission_granted", answer(yes)},
      {"list_channels", answer(noList)},      {"notify", notify, Runs::asTask},  // the desktop may take its time
      {"permission_state", answer(granted)},  {"request_permission", answer(granted)},
      {"show", notify, Runs::asTask},
  };
}

Result<std::string> joinPaths(const Program&, const Call& call) {
  auto parts = TRY(call.value<std::vector<std::string>>("paths"));
  // An empty part would add a slash of its own: "" and "a" would join to "/a". With it gone, "a",
  // "" and "../b" become "a/../b" and then "b".
  std::erase(parts, "");
  return json::encode(fs::path(text::join(parts, "/")).lexically_normal().string());
}

// As a shell goes from folder to folder: an absolute part starts anew.
Result<std::string> resolvePaths(const Program&, const Call& call) {
  std::error_code unknown;
  // When the current folder can't be found the path starts empty, and relative parts then give a
  // relative result. From /home the parts "a", "/tmp" and "b" lead to /tmp/b.
  auto path = fs::current_path(unknown);
  for (const auto& part : TRY(call.value<std::vector<std::string>>("paths"))) path /= part;
  return json::encode(path.lexically_normal().string());
}

// Takes one of three folder names and puts the optional "path" behind it. A folder that the
// desktop doesn't know is empty and is refused like an unknown name. Without a path the answer
// ends in a slash, as appending an empty path adds one.
Result<std::string> resolveDirectory(const Program& program, const Call& call) {
  auto folders = program.platform.desktop.folders();
  const std::map<std::string, std::string> known = {
      {"home", folders.home}, {"appData", folders.appData}, {"resources", folders.resources}};
  auto name = TRY(call.text("directory"));
  auto found = known.find(name);
  if (found == known.end() || found->second.empty()) return fail("unknown directory \"{}\"", name);
  return json::encode((fs::path(found->second) / TRY(call.maybeText("path")).value_or("")).string());
}

// The ofPath() rows work on the text of the path and never look at the disk. An extension keeps
// its dot and is the last one only: "a.tar.gz" gives ".gz", and ".profile" gives an empty text.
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
       [](const Program& program, const Call& call) -> Result<std::string> {
         // A missing or null code means 0; one that can't be read as an int fails the call, and no
         // exit is requested.
         program.platform.loop.requestExit(TRY(call.maybe<int>("code")).value_or(0));
         return nothing();
       }},
      {"restart",
       [](const Program& program, const Call&) {
         program.platform.loop.restart();
         return nothing();
       }},
  };
}

Result<std::string> openLink(const Program& program, const Call& call) {
  auto address = TRY(call.text("path"));
  // Tested before the desktop sees the address, so that a refused one has no effect outside the
  // program.
  if (!isOutsideLink(address)) return fail("only web, mail and telephone links can be opened");
  TRY(program.platform.desktop.openLink(address));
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

// Gives the first monitor that fits, in the order of monitors(), or null when none does. No match
// is an answer here, not an error.
Result<std::string> findMonitor(const Program& program, const std::function<bool(const Monitor& monitor)>& wanted) {
  for (const auto& monitor : program.platform.windows.monitors()) {
    if (wanted(monitor)) return json::encode(infoOf(monitor));
  }
  return nothing();
}

Result<std::string> monitorAt(const Program& program, platform::Point place) {
  return findMonitor(program, [&](const Monitor& monitor) {
    const auto& area = monitor.area;
    // The right and lower edges don't belong to the area. With monitors from 0 to 1920 and from
    // 1920 to 3840, a point at x = 1920 is on the second alone.
    return place.x >= area.x && place.x < area.x + area.width && place.y >= area.y && place.y < area.y + area.height;
  });
}

Result<std::string> monitorOfWindow(const Program& program, const Call& call) {
  auto area = TRY(program.platform.windows.state(TRY(windowOf(call)))).outer;
  // The middle decides for a window that spans two monitors: at x = 1800 and 400 wide it counts as
  // being at 2000. When the middle lies on no monitor the answer is null.
  return monitorAt(program, {area.x + area.width / 2, area.y + area.height / 2});
}

std::vector<json::Raw> allMonitors(const Program& program) {
  std::vector<json::Raw> all;
  for (const auto& monitor : program.platform.windows.monitors()) all.push_back(infoOf(monitor));
  return all;
}

// The inner values come from the window's inner area, the outer ones from its outer area. Rows
// with ofWindow() take an optional label; the fixed answers and the monitor lookups by point
// ignore it.
Rows windowRows() {
  return {
      {"available_monitors", answer(allMonitors)},
      {"current_monitor", monitorOfWindow},
      {"cursor_position",
       [](const Program& program, const Call&) -> Result<std::string> {
         // The text is JSON already and is handed on as it is; a pointer that can't be read fails
         // the call.
         return placeOf(TRY(program.platform.windows.pointer())).text;
       }},
      {"get_all_windows", answer(windowLabels)},
      {"inner_position", ofWindow([](const WindowState& window) { return placeOf(window.inner); })},
      {"inner_size", ofWindow([](const WindowState& window) { return sizeOf(window.inner); })},
      {"internal_toggle_maximize", toWindow(&platform::Windows::toggleMaximize)},
      {"is_always_on_top", ofWindow([](const WindowState& window) { return window.alwaysOnTop; })},
      {"is_closable", answer(yes)},
      {"is_decorated", answer(yes)},
      {"is_enabled", answer(yes)},
      {"is_focused", ofWindow([](const WindowState& window) { return window.focused; })},
      {"is_fullscreen", ofWindow([](const WindowState& window) { return window.fullscreen; })},
      {"is_maximizable", answer(yes)},
      {"is_maximized", ofWindow([](const WindowState& window) { return window.maximized; })},
      {"is_minimizable", answer(yes)},
      {"is_minimized", ofWindow([](const WindowState& window) { return window.minimized; })},
      {"is_resizable", answer(yes)},
      {"is_visible", ofWindow([](const WindowState& window) { return window.visible; })},
      {"monitor_from_point",
       [](const Program& program, const Call& call) -> Result<std::string> {
         // Both are required and may have fractions.
         auto x = TRY(call.value<double>("x")), y = TRY(call.value<double>("y"));
         return monitorAt(program, {x, y});
       }},
      {"outer_position", ofWindow([](const WindowState& window) { return placeOf(window.outer); })},
      {"outer_size", ofWindow([](const WindowState& window) { return sizeOf(window.outer); })},
      {"primary_monitor",
       [](const Program& program, const Call&) {
         return findMonitor(program, [](const Monitor& monitor) { return monitor.primary; });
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

// Having a body, these names are known to CommandTable, which answers unknown "plugin:" names with
// "not allowed" instead.
Result<std::string> refuse(const Program&, const Call& call) {
  return fail("Command {} is not offered by this program", call.command());
}

}  // namespace

Commands desktopCommands(platform::Platform& platform, const ShellSettings& settings, PageEvents& events) {
  const Program program{platform, settings, events};
  Commands all;
  auto add = [&](std::string_view group, const Row& row) {
    // Body and Program are copied into the closure, because the rows and `program` are gone when
    // this function returns.
    auto run = [program, body = row.body](const Call& call) { return body(program, call); };
    all.push_back({fmt::format("plugin:{}|{}", group, row.name), row.runs, std::move(run)});
  };
  const std::pair<std::string_view, Rows> groups[] = {
      {"app", appRows()},         {"event", eventRows()},     {"notification", notificationRows()},
      {"path", pathRows()},       {"process", processRows()}, {"shell", {{"open", openLink, Runs::asTask}}},
      {"webview", webviewRows()}, {"window", windowRows()},
  };
  for (const auto& [group, rows] : groups) {
    for (const auto& row : rows) add(group, row);
  }
  // Names are split at single spaces: "tray" and "set_icon" make "plugin:tray|set_icon". A name
  // must not also stand in the rows above, or CommandTable::add() fails on the double.
  for (auto [group, names] : notOffered) {
    for (auto name : text::split(names, " ")) add(group, {name, refuse});
  }
  return all;
}

}  // namespace pelora::shell
