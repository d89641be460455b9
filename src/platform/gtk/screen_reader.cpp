#include "platform/gtk/screen_reader.h"

#include "platform/gtk/objects.h"

namespace pelora::platform::gtk {

// Orca reads the live regions of browsers, but not those of a web view. What is new in them is sent to the program
// once it stands still for a moment, and the window has the focus.
const char screenReaderScript[] = R"js((() => {
  const live = '[aria-live], [role=status], [role=alert], [role=log]';
  const known = new WeakMap();  // region -> its lines
  const changed = new Set();
  let waiting;
  const newsOf = region => {
    const lines = (region.checkVisibility() ? region.innerText : '').split('\n').filter(Boolean);
    const before = known.get(region);
    known.set(region, new Set(lines));
    return region.ariaLive === 'off' ? [] : lines.filter(line => !before?.has(line));
  };
  const tell = () => {
    if (!document.hasFocus()) return;
    const news = [...changed].flatMap(newsOf).join('\n');
    changed.clear();
    if (news) webkit.messageHandlers.news.postMessage(news);
  };
  addEventListener('focus', tell);
  const partsOf = ({type, target, addedNodes}) => {
    const fresh = type === 'attributes' ? [target] : [...addedNodes];
    return [target, ...fresh, ...fresh.flatMap(node => [...(node.querySelectorAll?.('[role=alert]') ?? [])])];
  };
  new MutationObserver(changes => {
    for (const node of changes.flatMap(partsOf)) {
      const region = (node.closest ? node : node.parentElement)?.closest(live);
      if (!region) continue;
      changed.add(region);
      clearTimeout(waiting);
      waiting = setTimeout(tell, 150);
    }
  }).observe(document, {subtree: true, childList: true, characterData: true, attributeFilter: ['hidden']});

  // "Next link" leads the caret right before one, where Enter would do nothing.
  addEventListener('keydown', ({key}) => {
    const {anchorNode: text, anchorOffset: place} = getSelection();
    if (key !== 'Enter' || document.activeElement !== document.body || place !== text?.length) return;
    text.nextSibling?.closest?.('a')?.click();
  });
})();)js";

namespace {

// As a notification, which every reader speaks. It belongs to a label that no window shows.
void tell(GtkWidget* view, const std::string& news) {
  auto* label = GTK_WIDGET(g_object_ref_sink(::gtk_label_new(news.c_str())));
  auto* notification = ::gtk_widget_get_accessible(label);
  ::atk_object_set_role(notification, ATK_ROLE_NOTIFICATION);
  ::atk_object_set_parent(notification, ::gtk_widget_get_accessible(view));
  ::atk_object_notify_state_change(notification, ATK_STATE_SHOWING, true);
  auto drop = [](gpointer label) -> gboolean { return ::g_object_unref(label), G_SOURCE_REMOVE; };
  ::g_timeout_add_seconds(60, drop, label);  // a reader may be busy before it asks for the text
}

// Lines, words and letters are read where the caret goes, so there is one in all pages while a reader is on.
void showCaret(WebKitSettings* settings) {
  auto* schema = ::g_settings_schema_source_lookup(::g_settings_schema_source_get_default(),
                                                   "org.gnome.desktop.a11y.applications", true);
  if (!schema) return;  // nor is there a reader
  g_autoptr(GSettings) desktop = ::g_settings_new_full(schema, nullptr, nullptr);
  ::g_settings_schema_unref(schema);
  ::g_settings_bind(desktop, "screen-reader-enabled", settings, "enable-caret-browsing", G_SETTINGS_BIND_GET);
}

// A reader that comes back to a window hears only of the web view. After that, the page tells again where one was.
constexpr char returnScript[] = R"js(setTimeout(() => {
  const {activeElement, body} = document;
  const around = getSelection().anchorNode?.parentElement?.closest('[tabindex]');  // the caret takes no focus
  const place = activeElement === body ? around : activeElement;
  place?.blur();
  place?.focus({preventScroll: true});
}, 300);)js";

gboolean onReturn(GtkWidget* view, GdkEvent*) {
  auto* settings = ::webkit_web_view_get_settings(WEBKIT_WEB_VIEW(view));
  if (::webkit_settings_get_enable_caret_browsing(settings))
    ::webkit_web_view_evaluate_javascript(WEBKIT_WEB_VIEW(view), returnScript, -1, nullptr, nullptr, nullptr, nullptr,
                                          nullptr);
  return false;
}

}  // namespace

void helpScreenReader(WebKitWebView* view) {
  auto* manager = ::webkit_web_view_get_user_content_manager(view);
  connect(manager, "script-message-received::news", [view](WebKitUserContentManager*, WebKitJavascriptResult* news) {
    tell(GTK_WIDGET(view), taken(::jsc_value_to_string(::webkit_javascript_result_get_js_value(news))));
  });
  ::webkit_user_content_manager_register_script_message_handler(manager, "news");
  showCaret(::webkit_web_view_get_settings(view));
  connect(view, "focus-in-event", &onReturn);
}

}  // namespace pelora::platform::gtk
