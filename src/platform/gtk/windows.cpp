#include "platform/gtk/windows.h"

#include <gdk/gdkx.h>

#include "platform/gtk/appearance.h"
#include "platform/gtk/dialogs.h"
#include "platform/gtk/downloads.h"
#include "platform/gtk/early_keys.h"
#include "platform/gtk/notifications.h"
#include "platform/gtk/objects.h"

namespace pelora::platform::gtk {

namespace {

constexpr guint longestAnswer = 10'000;  // ms; a page may hang, or take every key

// What one sees until the first page has loaded: the box below the view, then the view's own colour,
// which would otherwise be white. Pages without a background count on white, so they get it back.
void paintBackground(GtkWidget* box, WebKitWebView* page, Background background) {
  auto* style = ::gtk_css_provider_new();
  ::gtk_style_context_add_provider(::gtk_widget_get_style_context(box), GTK_STYLE_PROVIDER(style),
                                   GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
  ::g_object_unref(style);  // the box keeps it
  auto paint = [style, page, background] {
    auto colour = fmt::format("#{:06X}", isDark() ? background.dark : background.light);
    ::gtk_css_provider_load_from_data(style, fmt::format("box {{ background: {}; }}", colour).c_str(), -1, nullptr);
    GdkRGBA parts{};
    ::gdk_rgba_parse(&parts, colour.c_str());
    ::webkit_web_view_set_background_color(page, &parts);
  };
  paint();

  // The desktop may say only now that it is a dark one.
  auto* onChange = newClosure(std::function([paint](GObject*, GParamSpec*) { paint(); }));
  ::g_object_watch_closure(G_OBJECT(page), onChange);
  ::g_signal_connect_closure(::gtk_settings_get_default(), "notify::gtk-application-prefer-dark-theme", onChange,
                             false);
  std::shared_ptr<GClosure> painting(::g_closure_ref(onChange), &::g_closure_unref);
  connect(page, "load-changed", [painting](WebKitWebView* page, WebKitLoadEvent event) {
    if (event != WEBKIT_LOAD_FINISHED) return;
    constexpr GdkRGBA white{1, 1, 1, 1};
    ::g_closure_invalidate(painting.get());
    ::webkit_web_view_set_background_color(page, &white);
  });
}

// Keys go to the page first, and to the menus when it has no use for them: the view hands such a key
// back to the window and says then that it isn't handled. By Alt and an arrow it would scroll instead of
// going back, so it gets an empty key; the menus know the arrow by its place on the keyboard. Gives whether
// anybody had a use for the key.
bool handleKey(GtkWindow* frame, GdkEventKey* event) {
  bool isArrow = event->keyval == GDK_KEY_Left || event->keyval == GDK_KEY_Right;
  if (isArrow && (event->state & GDK_MOD1_MASK)) event->keyval = GDK_KEY_VoidSymbol;
  return ::gtk_window_propagate_key_event(frame, event) || ::gtk_window_activate_key(frame, event) ||
         ::gtk_bindings_activate_event(G_OBJECT(frame), event);
}

// Presses a key that no page and no menu uses.
void sendEmptyKey(GtkWidget* frame) {
  auto* event = ::gdk_event_new(GDK_KEY_PRESS);
  event->key.window = GDK_WINDOW(g_object_ref(::gtk_widget_get_window(frame)));
  event->key.keyval = GDK_KEY_VoidSymbol;
  ::gdk_event_set_device(event,
                         ::gdk_seat_get_keyboard(::gdk_display_get_default_seat(::gtk_widget_get_display(frame))));
  ::gtk_widget_event(frame, event);
  ::gdk_event_free(event);
}

// Calls `next` once the page has come to all that it was told before.
void afterPage(WebKitWebView* page, std::function<void()> next) {
  auto onDone = [](GObject*, GAsyncResult*, gpointer given) {
    std::unique_ptr<std::function<void()>> next(static_cast<std::function<void()>*>(given));
    (*next)();
  };
  ::webkit_web_view_evaluate_javascript(page, "", -1, nullptr, nullptr, nullptr, onDone,
                                        new std::function(std::move(next)));
}

// The view would show what a page asks within itself, where no screen reader finds it. The window closes only when the
// user wants to leave the page.
void ask(GtkWindow* frame, WebKitScriptDialog* question, const std::function<void(bool)>& leave) {
  auto type = ::webkit_script_dialog_get_dialog_type(question);
  bool leaves = type == WEBKIT_SCRIPT_DIALOG_BEFORE_UNLOAD_CONFIRM, tells = type == WEBKIT_SCRIPT_DIALOG_ALERT;
  Message message{.title = ::webkit_script_dialog_get_message(question), .text = "", .buttons = {"OK"}};
  if (leaves) message = {.title = "Leave this page?", .text = message.title, .buttons = {"Stay", "Leave"}};
  if (!leaves && !tells) message.buttons.push_back("Cancel");
  if (leaves) leave(false);
  auto* dialog = newMessage(message, frame);
  ::webkit_script_dialog_ref(question);
  connect(dialog, "response", [=](GtkDialog* dialog, int response) {
    if (leaves) leave(response == 1);
    if (!tells) ::webkit_script_dialog_confirm_set_confirmed(question, response == (leaves ? 1 : 0));
    ::gtk_widget_destroy(GTK_WIDGET(dialog));
  });
  connect(dialog, "destroy", [question](GtkWidget*) {
    ::webkit_script_dialog_close(question);
    ::webkit_script_dialog_unref(question);
  });
  ::gtk_widget_show(GTK_WIDGET(dialog));
}

void askToLoseDownload(GtkWindow* frame) {
  auto* dialog = newMessage({.title = "A download isn't finished.",
                             .text = "If you close Pelora now, you won't have the file.",
                             .buttons = {"Stay", "Close"}},
                            frame);
  connect(dialog, "response", [frame](GtkDialog* dialog, int response) {
    ::gtk_widget_destroy(response == 1 ? GTK_WIDGET(frame) : GTK_WIDGET(dialog));  // which takes the dialog along
  });
  ::gtk_widget_show(GTK_WIDGET(dialog));
}

void setIcon(const std::string& png) {
  g_autoptr(GdkPixbufLoader) loader = ::gdk_pixbuf_loader_new();
  bool read = ::gdk_pixbuf_loader_write(loader, reinterpret_cast<const guchar*>(png.data()), png.size(), nullptr);
  if (::gdk_pixbuf_loader_close(loader, nullptr) && read)
    ::gtk_window_set_default_icon(::gdk_pixbuf_loader_get_pixbuf(loader));
}

Rect toRect(const GdkRectangle& area) {
  return {double(area.x), double(area.y), double(area.width), double(area.height)};
}

}  // namespace

// A page takes one key after the other. So one more goes to it, which comes back unused once all before it have been
// taken. Whoever closes the window has written all of it.
void Windows::Window::enter(Stage next) const {
  if (std::exchange(*stage, next) == next) return;
  callLater(page, longestAnswer, [*this] { afterKeys(); });
  // One whose process has died takes no keys. It has lost its address, too.
  ::g_strcmp0(::webkit_web_view_get_uri(page), "") == 0 ? afterKeys() : sendEmptyKey(GTK_WIDGET(frame));
}

void Windows::Window::afterKeys() const {
  if (*stage == Stage::closedByPage) return;
  if (std::exchange(*stage, Stage::open) == Stage::closedByUser) ::webkit_web_view_try_close(page);  // it may save
}

Result<> Windows::create(const WindowSpec& spec) {
  if (exists(spec.label)) return fail(errors::exists, "window {} exists already", spec.label);
  if (windows_.empty()) setIcon(iconPNG_);
  auto* frame = GTK_WINDOW(::gtk_window_new(GTK_WINDOW_TOPLEVEL));
  auto* page = pages_.newView(spec.label);
  ::gtk_window_set_title(frame, spec.title.c_str());
  ::gtk_window_set_default_size(frame, spec.width, spec.height);
  ::gtk_widget_set_size_request(GTK_WIDGET(frame), spec.minWidth, spec.minHeight);
  ::gtk_window_set_position(frame, GTK_WIN_POS_CENTER);
  ::gtk_window_set_keep_above(frame, spec.alwaysOnTop);

  auto* content = ::gtk_box_new(GTK_ORIENTATION_VERTICAL, 0);
  auto* paper = ::gtk_box_new(GTK_ORIENTATION_VERTICAL, 0);
  paintBackground(paper, page, spec.background);
  if (auto* bar = menus_.attach(frame, page, spec.menuBar))
    ::gtk_box_pack_start(GTK_BOX(content), bar, false, false, 0);
  ::gtk_box_pack_start(GTK_BOX(content), paper, true, true, 0);
  ::gtk_box_pack_start(GTK_BOX(paper), GTK_WIDGET(page), true, true, 0);
  ::gtk_container_add(GTK_CONTAINER(frame), content);

  if (spec.menuBar) main_ = frame;
  watch(spec.label, windows_.emplace(spec.label, Window{frame, page}).first->second);
  ::webkit_web_view_load_uri(page, spec.url.c_str());
  ::gtk_widget_show_all(content);
  bringForward(frame);
  ::gtk_widget_grab_focus(GTK_WIDGET(page));
  return {};
}

// Desktops keep programs from taking the focus unasked. Here it is always the user who has asked, but
// through the tray, a shortcut or a second start, which no window's event tells of. So the window itself says
// when that was; some window managers give a new one the focus only when it asks for that, too.
void Windows::bringForward(GtkWindow* frame) {
  if (!activation_.empty()) ::gtk_window_set_startup_id(frame, std::exchange(activation_, {}).c_str());
  ::gtk_widget_realize(GTK_WIDGET(frame));
  auto* surface = ::gtk_widget_get_window(GTK_WIDGET(frame));
  if (!GDK_IS_X11_WINDOW(surface)) return ::gtk_window_present(frame);
  auto now = ::gdk_x11_get_server_time(surface);
  ::gdk_x11_window_set_user_time(surface, now);
  ::gtk_window_present_with_time(frame, now);
  ::gdk_window_focus(surface, now);
}

void Windows::watch(const std::string& label, Window window) {
  keepEarlyKeys(window.frame, window.page);
  connect(window.frame, "delete-event", [window](GtkWidget*, GdkEvent*) {
    if (*window.stage != Stage::closedByPage) window.enter(Stage::closedByUser);  // many click again
    return true;
  });
  connect(window.frame, "key-press-event", [window](GtkWidget* frame, GdkEventKey* event) {
    if (!handleKey(GTK_WINDOW(frame), event) && event->keyval == GDK_KEY_VoidSymbol) window.afterKeys();
    return true;  // or GTK would go through all of this again
  });
  auto close = [this, window] {
    if (*window.stage != Stage::closedByPage) return;
    *window.stage = Stage::open;
    bool endsDownload = windows_.size() == 1 && isDownloading() && !loop_.leaving();
    endsDownload ? askToLoseDownload(window.frame) : ::gtk_widget_destroy(GTK_WIDGET(window.frame));
  };
  // The view waits only 50 ms for the page. One that is busier asks later whether to lose what is written.
  connect(window.page, "close", [window, close](WebKitWebView* page) {
    if (*window.stage == Stage::wanted) return;
    *window.stage = Stage::closedByPage;
    callLater(page, longestAnswer, [window, close] {
      // One that has hung would go on without its window, and be told of as a crash.
      if (*window.stage == Stage::closedByPage) ::webkit_web_view_terminate_web_process(window.page);
      close();
    });
    afterPage(page, close);
  });

  auto onQuestion = [this, window](WebKitWebView*, WebKitScriptDialog* question) {
    auto type = ::webkit_script_dialog_get_dialog_type(question);
    if (type == WEBKIT_SCRIPT_DIALOG_PROMPT) return false;
    // A slow page asks only once the view has closed it; others may also be left for the next page.
    const auto next = *window.stage == Stage::closedByPage ? Stage::closedByPage : Stage::open;
    // When the user stays, the view closes the page all the same, unless that goes on within 50 ms.
    auto leave = [window, next](bool leaves) { leaves ? void(*window.stage = next) : window.enter(Stage::wanted); };
    if (loop_.leaving() && type == WEBKIT_SCRIPT_DIALOG_BEFORE_UNLOAD_CONFIRM)
      ::webkit_script_dialog_confirm_set_confirmed(question, true);  // nobody can be asked any more
    else
      ask(window.frame, question, leave);
    return true;
  };
  connect(window.page, "script-dialog", onQuestion);

  // Who clicks a page's notification wants to see the page.
  connect(window.page, "show-notification", [this, label](WebKitWebView*, WebKitNotification* notification) {
    connect(notification, "clicked", [this, label](WebKitNotification*) { (void)show(label); });
    showForPage(loop_, notification);
    return true;
  });

  connect(window.frame, "destroy", [this, label](GtkWidget* frame) {
    if (GTK_WIDGET(main_) == frame) main_ = nullptr;
    windows_.erase(label);
    if (windows_.empty()) loop_.requestExit(0);
  });
}

bool Windows::closeAll() {
  // GTK keeps from a window that it should close while a dialog or a menu waits for an answer.
  while (auto* widget = ::gtk_grab_get_current()) {
    ::gtk_grab_remove(widget);
    if (GTK_IS_MESSAGE_DIALOG(widget)) ::gtk_dialog_response(GTK_DIALOG(widget), 1);  // "Leave", "Close" or "Cancel"
  }
  for (const auto& [label, window] : windows_) ::gtk_window_close(window.frame);
  return !windows_.empty();
}

GtkWindow* Windows::front() const {
  for (const auto& [label, window] : windows_) {
    if (::gtk_window_is_active(window.frame)) return window.frame;
  }
  return windows_.empty() ? nullptr : windows_.begin()->second.frame;
}

Result<Windows::Window> Windows::find(std::string_view label) const {
  auto found = windows_.find(label);
  if (found == windows_.end()) return fail(errors::notFound, "no window {}", label);
  return found->second;
}

std::vector<std::string> Windows::labels() const {
  std::vector<std::string> labels;
  for (const auto& [label, window] : windows_) labels.push_back(label);
  return labels;
}

Result<> Windows::show(std::string_view label) {
  auto window = TRY(find(label));
  ::gtk_window_deiconify(window.frame);
  bringForward(window.frame);
  window.enter(Stage::wanted);
  return {};
}

Result<> Windows::toggleMaximize(std::string_view label) {
  auto* frame = TRY(find(label)).frame;
  ::gtk_window_is_maximized(frame) ? ::gtk_window_unmaximize(frame) : ::gtk_window_maximize(frame);
  return {};
}

Result<> Windows::toggleInspector(std::string_view label) {
  auto* page = TRY(find(label)).page;
  auto* inspector = ::webkit_web_view_get_inspector(page);
  if (::webkit_web_inspector_get_web_view(inspector)) {
    ::webkit_web_inspector_close(inspector);
  } else {
    ::webkit_settings_set_enable_developer_extras(::webkit_web_view_get_settings(page), true);
    ::webkit_web_inspector_show(inspector);
  }
  return {};
}

Result<WindowState> Windows::state(std::string_view label) const {
  auto* frame = TRY(find(label)).frame;
  WindowState state;
  state.title = ::gtk_window_get_title(frame);
  state.theme = isDark() ? "dark" : "light";
  state.scale = ::gtk_widget_get_scale_factor(GTK_WIDGET(frame));
  state.focused = ::gtk_window_is_active(frame);
  state.visible = ::gtk_widget_get_visible(GTK_WIDGET(frame));

  auto* surface = ::gtk_widget_get_window(GTK_WIDGET(frame));
  auto flags = ::gdk_window_get_state(surface);
  state.minimized = flags & GDK_WINDOW_STATE_ICONIFIED;
  state.maximized = flags & GDK_WINDOW_STATE_MAXIMIZED;
  state.fullscreen = flags & GDK_WINDOW_STATE_FULLSCREEN;
  state.alwaysOnTop = flags & GDK_WINDOW_STATE_ABOVE;

  GdkRectangle inner{}, outer{};
  ::gdk_window_get_origin(surface, &inner.x, &inner.y);
  inner.width = ::gdk_window_get_width(surface);
  inner.height = ::gdk_window_get_height(surface);
  ::gdk_window_get_frame_extents(surface, &outer);
  state.inner = toRect(inner);
  state.outer = toRect(outer);
  return state;
}

std::vector<Monitor> Windows::monitors() const {
  std::vector<Monitor> monitors;
  auto* display = ::gdk_display_get_default();
  for (int i = 0; i < ::gdk_display_get_n_monitors(display); ++i) {
    auto* monitor = ::gdk_display_get_monitor(display, i);
    auto* model = ::gdk_monitor_get_model(monitor);
    GdkRectangle area{};
    ::gdk_monitor_get_geometry(monitor, &area);
    monitors.push_back({model ? model : "", toRect(area), double(::gdk_monitor_get_scale_factor(monitor)),
                        bool(::gdk_monitor_is_primary(monitor))});
  }
  return monitors;
}

Result<Point> Windows::pointer() const {
  auto* seat = ::gdk_display_get_default_seat(::gdk_display_get_default());
  if (!seat) return fail("no pointer");
  Point point;
  ::gdk_device_get_position_double(::gdk_seat_get_pointer(seat), nullptr, &point.x, &point.y);
  return point;
}

Result<std::string> Windows::pageURL(std::string_view label) const {
  auto* url = ::webkit_web_view_get_uri(TRY(find(label)).page);
  return url ? url : "";
}

Result<> Windows::runScript(std::string_view label, const std::string& script) {
  ::webkit_web_view_evaluate_javascript(TRY(find(label)).page, script.data(), gssize(script.size()), nullptr, nullptr,
                                        nullptr, nullptr, nullptr);
  return {};
}

Result<> Windows::reload(std::string_view label) {
  ::webkit_web_view_reload(TRY(find(label)).page);
  return {};
}

}  // namespace pelora::platform::gtk
