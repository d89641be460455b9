#include "platform/gtk/pages.h"

#include <algorithm>
#include <cstring>

#include "base/context.h"
#include "base/text.h"
#include "platform/gtk/downloads.h"
#include "platform/gtk/dropped_files.h"
#include "platform/gtk/objects.h"
#include "platform/gtk/screen_reader.h"

namespace pelora::platform::gtk {

namespace {

// "http://localhost:3001" of "http://localhost:3001/*".
std::string originOf(const std::string& address) {
  auto host = address.find("://");
  return host == address.npos ? address : address.substr(0, address.find('/', host + 3));
}

std::string schemeOf(const std::string& url) { return url.substr(0, url.find(':')); }

// WebKit's patterns know no ports, so a script for one port asks itself where it is.
WebKitUserScript* newStartScript(const std::string& text, const std::string& pattern) {
  auto origin = originOf(pattern), path = pattern.substr(origin.size()), script = text;
  if (auto port = origin.rfind(':'); origin.find("//") < port) {
    script = fmt::format("if (location.port === \"{}\") {{\n{}\n}}", origin.substr(port + 1), text);
    origin.resize(port);
  }
  auto portless = origin + path;
  const char* patterns[] = {portless.c_str(), nullptr};
  return ::webkit_user_script_new(script.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                                  WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, patterns, nullptr);
}

// Tells the address of the page that a view shows. The view itself tells where it is going as soon as
// a page asks for that, while the old page's scripts still run.
std::function<std::string()> shownPage(WebKitWebView* view) {
  struct Shown {
    std::string url;
    bool leaving = false;
  };
  auto shown = std::make_shared<Shown>();
  connect(view, "load-changed",
          [shown](WebKitWebView*, WebKitLoadEvent event) { shown->leaving = event < WEBKIT_LOAD_COMMITTED; });
  return [view, shown] {
    auto* url = ::webkit_web_view_get_uri(view);
    if (!shown->leaving) shown->url = url ? url : "";
    return shown->url;
  };
}

// Leaves out what only works with addresses that others know too.
void shortenContextMenu(WebKitWebView* view) {
  auto onMenu = [](WebKitWebView*, WebKitContextMenu* menu, GdkEvent*, WebKitHitTestResult* place) {
    auto* link = ::webkit_hit_test_result_get_link_uri(place);
    if (!link || ::g_str_has_prefix(link, "http")) return false;
    for (int i = int(::webkit_context_menu_get_n_items(menu)) - 1; i >= 0; --i) {
      auto* item = ::webkit_context_menu_get_item_at_position(menu, guint(i));
      auto action = ::webkit_context_menu_item_get_stock_action(item);
      bool isDead = action == WEBKIT_CONTEXT_MENU_ACTION_OPEN_LINK_IN_NEW_WINDOW ||
                    action == WEBKIT_CONTEXT_MENU_ACTION_DOWNLOAD_LINK_TO_DISK;
      if (isDead) ::webkit_context_menu_remove(menu, item);
    }
    return false;
  };
  connect(view, "context-menu", onMenu);
}

// A page whose process has died is loaded again. One that dies over and over waits, or it would keep the machine busy.
void revive(WebKitWebView* view) {
  constexpr guint pause = 10'000;  // ms
  auto onDeath = [last = Clock::time_point()](WebKitWebView* view, WebKitWebProcessTerminationReason) mutable {
    auto now = Clock::now();
    bool isFirst = now - std::exchange(last, now) > 1min;
    callLater(view, isFirst ? 0 : pause, [view] { ::webkit_web_view_reload(view); });
  };
  connect(view, "web-process-terminated", onDeath);
}

// What a view can't show is a file for the user, as in a browser. By itself the view drops it without a word.
bool keepUnshowable(WebKitResponsePolicyDecision* decision) {
  if (::webkit_response_policy_decision_is_mime_type_supported(decision)) return false;
  ::webkit_policy_decision_download(WEBKIT_POLICY_DECISION(decision));
  return true;
}

// The view alone could ask for the file before that is known, but not once the page has had an answer about it.
void saveFile(WebKitWebView* view, const std::string& url) {
  constexpr char ask[] = "await fetch(url, {method: 'HEAD'}).catch(() => {})";
  auto onAnswer = [](GObject* view, GAsyncResult*, gpointer url) {
    ::g_object_unref(::webkit_web_view_download_uri(WEBKIT_WEB_VIEW(view), static_cast<char*>(url)));
    ::g_free(url);
  };
  auto* arguments = ::g_variant_new_parsed("{'url': <%s>}", url.c_str());
  ::webkit_web_view_call_async_javascript_function(view, ask, -1, arguments, nullptr, nullptr, nullptr, onAnswer,
                                                   ::g_strdup(url.c_str()));
}

PageReply replyThrough(Loop& loop, JSCValue* message, WebKitScriptMessageReply* reply) {
  ::webkit_script_message_reply_ref(reply);
  auto* scripts = JSC_CONTEXT(g_object_ref(::jsc_value_get_context(message)));
  return [&loop, scripts, reply](Result<std::string> result) {
    auto send = [scripts, reply, result = std::move(result)] {
      if (result) {
        g_autoptr(JSCValue) text = ::jsc_value_new_string(scripts, result->c_str());
        ::webkit_script_message_reply_return_value(reply, text);
      } else {
        ::webkit_script_message_reply_return_error_message(reply, result.error().text().c_str());
      }
      ::webkit_script_message_reply_unref(reply);
      ::g_object_unref(scripts);
    };
    // Another round of the loop would make a page's quick calls four times as slow.
    if (loop.onMainThread()) return send();
    loop.post(std::move(send));
  };
}

std::string textOf(JSCValue* value) {
  g_autoptr(GBytes) bytes = ::jsc_value_to_string_as_bytes(value);
  std::size_t size = 0;
  auto* text = static_cast<const char*>(::g_bytes_get_data(bytes, &size));
  return {text, size};
}

}  // namespace

WebKitWebView* Pages::newView(const std::string& label) {
  if (!context_) context_ = newContext();
  g_autoptr(WebKitUserContentManager) manager = newContentManager();
  auto* view = WEBKIT_WEB_VIEW(
      ::g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context_, "user-content-manager", manager, nullptr));
  // Some buttons get their address first, and a click counts for a second only. See mayOpenLinks().
  ::webkit_settings_set_javascript_can_open_windows_automatically(::webkit_web_view_get_settings(view), true);
  connectCalls(view, label);
  followLinks(view);
  shortenContextMenu(view);
  revive(view);
  helpScreenReader(view);
  return view;
}

void Pages::bypassProxies(bool bypass) {
  auto* data = ::webkit_web_context_get_website_data_manager(context_);
  if (!bypass)
    return ::webkit_website_data_manager_set_network_proxy_settings(data, WEBKIT_NETWORK_PROXY_MODE_DEFAULT, nullptr);
  // WebKit's own mode for this, NO_PROXY, changes nothing after the default one.
  auto* direct = ::webkit_network_proxy_settings_new("direct://", nullptr);
  ::webkit_website_data_manager_set_network_proxy_settings(data, WEBKIT_NETWORK_PROXY_MODE_CUSTOM, direct);
  ::webkit_network_proxy_settings_free(direct);
}

WebKitWebContext* Pages::newContext() {
  auto cache = folder_ + "/cache", cookies = folder_ + "/cookies.sqlite";
  g_autoptr(WebKitWebsiteDataManager) data = ::webkit_website_data_manager_new(
      "base-data-directory", folder_.c_str(), "base-cache-directory", cache.c_str(), nullptr);
  auto* context = ::webkit_web_context_new_with_website_data_manager(data);
  ::webkit_cookie_manager_set_persistent_storage(::webkit_website_data_manager_get_cookie_manager(data),
                                                 cookies.c_str(), WEBKIT_COOKIE_PERSISTENT_STORAGE_SQLITE);
  auto* security = ::webkit_web_context_get_security_manager(context);
  auto serve = [](WebKitURISchemeRequest* request, gpointer self) { static_cast<Pages*>(self)->serve(request); };
  ::webkit_web_context_register_uri_scheme(context, scheme_.c_str(), serve, this, nullptr);
  ::webkit_security_manager_register_uri_scheme_as_secure(security, scheme_.c_str());
  ::webkit_security_manager_register_uri_scheme_as_cors_enabled(security, scheme_.c_str());
  allowNotifications(context);
  keepDownloads(context, onDownload_);
  std::vector<const char*> languages;  // without "en_US.UTF-8", which would offer all of "en_US" twice
  for (auto* name = ::g_get_language_names(); *name; ++name) {
    if (!std::strchr(*name, '.')) languages.push_back(*name);
  }
  languages.push_back(nullptr);
  ::webkit_web_context_set_spell_checking_languages(context, languages.data());
  ::webkit_web_context_set_spell_checking_enabled(context, true);
  return context;
}

void Pages::allowNotifications(WebKitWebContext* context) {
  connect(context, "initialize-notification-permissions", [this](WebKitWebContext* context) {
    GList* allowed = nullptr;
    for (const auto& pattern : ownPages_)
      allowed = ::g_list_prepend(allowed, ::webkit_security_origin_new_for_uri(originOf(pattern).c_str()));
    ::webkit_web_context_initialize_notification_permissions(context, allowed, nullptr);
    ::g_list_free_full(
        allowed, [](gpointer origin) { ::webkit_security_origin_unref(static_cast<WebKitSecurityOrigin*>(origin)); });
  });
}

WebKitUserContentManager* Pages::newContentManager() {
  auto* manager = ::webkit_user_content_manager_new();
  auto add = [&](const std::string& text, const std::string& pattern) {
    auto* script = newStartScript(text, pattern);
    ::webkit_user_content_manager_add_script(manager, script);
    ::webkit_user_script_unref(script);
  };
  for (const auto& pattern : ownPages_) {
    add(startScript_, pattern);
    // To ask for what they may do already would take it from them.
    add("Notification.requestPermission = async tell => (tell?.(Notification.permission), Notification.permission);",
        pattern);
    add(droppedFilesScript, pattern);
    add(screenReaderScript, pattern);
  }
  return manager;
}

void Pages::connectCalls(WebKitWebView* view, const std::string& label) {
  auto* manager = ::webkit_web_view_get_user_content_manager(view);
  auto onMessage = [this, label, pageURL = shownPage(view)](WebKitUserContentManager*, JSCValue* message,
                                                            WebKitScriptMessageReply* reply) {
    if (!onCall_) return false;
    onCall_({label, pageURL(), textOf(message)}, replyThrough(loop_, message, reply));
    return true;
  };
  connect(manager, "script-message-with-reply-received::pelora", onMessage);
  ::webkit_user_content_manager_register_script_message_handler_with_reply(manager, "pelora", nullptr);
}

void Pages::followLinks(WebKitWebView* view) {
  connect(view, "create", [this](WebKitWebView* view, WebKitNavigationAction* action) -> GtkWidget* {
    std::string url = ::webkit_uri_request_get_uri(::webkit_navigation_action_get_request(action));
    if (!mayOpenLinks(view, action)) return nullptr;
    // A file that the page has made or fetched itself, which no other program can reach.
    schemeOf(url) == "blob" ? saveFile(view, url) : onLink_(url);
    return nullptr;
  });

  connect(view, "decide-policy",
          [this](WebKitWebView* view, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type) {
            if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE)
              return keepUnshowable(WEBKIT_RESPONSE_POLICY_DECISION(decision));
            if (type != WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION) return false;
            auto* action =
                ::webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
            std::string url = ::webkit_uri_request_get_uri(::webkit_navigation_action_get_request(action));
            if (canShow(schemeOf(url))) return false;
            ::webkit_policy_decision_ignore(decision);
            if (mayOpenLinks(view, action)) onLink_(url);
            return true;
          });
}

// Strangers' pages may only when somebody has clicked there, as in a browser. A frame counts as the page around it.
bool Pages::mayOpenLinks(WebKitWebView* view, WebKitNavigationAction* action) const {
  auto* page = ::webkit_web_view_get_uri(view);
  auto isOwn = [&](const auto& pattern) { return ::g_str_has_prefix(page, (originOf(pattern) + "/").c_str()); };
  return onLink_ && (::webkit_navigation_action_is_user_gesture(action) || std::ranges::any_of(ownPages_, isOwn));
}

// Not "file": a file dropped beside what a page takes would take the page's place.
bool Pages::canShow(const std::string& scheme) const {
  return scheme == scheme_ || text::isOneOf(scheme, {"http", "https", "about", "data", "blob"});
}

}  // namespace pelora::platform::gtk
