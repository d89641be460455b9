#include "platform/gtk/early_keys.h"

#include <memory>
#include <vector>

#include "platform/gtk/objects.h"

namespace pelora::platform::gtk {

namespace {

struct EarlyKeys {
  std::vector<std::unique_ptr<GdkEvent, decltype(&::gdk_event_free)>> events;
  bool hasLoaded = false, isOver = false;

  gboolean hold(GdkEvent* event) {
    if (!isOver) events.emplace_back(::gdk_event_copy(event), &::gdk_event_free);
    return !isOver;
  }
};
using Held = std::shared_ptr<EarlyKeys>;

void replay(GObject*, GAsyncResult*, gpointer held) {
  std::unique_ptr<Held> keys(static_cast<Held*>(held));
  (*keys)->isOver = true;
  for (const auto& event : (*keys)->events) ::gtk_main_do_event(event.get());
}

// Where a page has loaded its own scripts may still be to come, and so may the focus of its field.
constexpr char becomeReady[] = R"(
  if (document.readyState !== 'complete') await new Promise((done) => addEventListener('load', done));
  if (document.activeElement === document.body) document.querySelector('[autofocus]')?.focus();
)";

}  // namespace

void keepEarlyKeys(GtkWindow* frame, WebKitWebView* page) {
  auto keys = std::make_shared<EarlyKeys>();
  for (const auto* signal : {"key-press-event", "key-release-event"})
    connect(frame, signal, [keys](GtkWidget*, GdkEvent* event) { return keys->hold(event); });
  connect(page, "load-changed", [keys](WebKitWebView* page, WebKitLoadEvent event) {
    if (event != WEBKIT_LOAD_FINISHED || std::exchange(keys->hasLoaded, true)) return;
    ::webkit_web_view_call_async_javascript_function(page, becomeReady, -1, nullptr, nullptr, nullptr, nullptr, &replay,
                                                     new Held(keys));
  });
}

}  // namespace pelora::platform::gtk
