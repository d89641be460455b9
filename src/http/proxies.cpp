#include "http/proxies.h"

#include <gio/gio.h>

#include <atomic>

#include "base/kept_answer.h"
#include "base/product_settings.h"
#include "base/tasks.h"
#include "base/text.h"

#ifdef __SANITIZE_THREAD__
// It doesn't see how GLib's own threads wait for each other. Whoever asks for proxyVariables() is never destroyed.
extern "C" const char* __tsan_default_suppressions() {
  return "race:askDesktop\nrace:libglib-2.0.so\nrace:libgio-2.0.so\nrace:libproxy.so\nthread:proxyVariables\n";
}
#endif

namespace pelora::http {

namespace {

struct Release {
  void operator()(void* object) const { ::g_object_unref(object); }
  void operator()(char** texts) const { ::g_strfreev(texts); }
};
template <class T>
using Held = std::unique_ptr<T, Release>;
using Texts = std::unique_ptr<char*, Release>;

std::string firstOf(std::initializer_list<const char*> variables) {
  for (const auto* name : variables) {
    if (auto value = text::trimmed(environmentVariable(name)); !value.empty()) return value;
  }
  return {};
}

// With this machine, also as containers call it: agents reach their models there, and the window its bridge.
std::string directHosts() {
  auto direct = firstOf({"no_proxy", "NO_PROXY"});
  for (const auto* host : {"localhost", "127.0.0.1", "host.containers.internal", "host.docker.internal"}) {
    bool isKnown = direct == "*" || text::isOneOf(host, text::split(direct, ","));
    if (!isKnown) direct.append(direct.empty() ? "" : ",").append(host);
  }
  return direct;
}

// Null when no variable names a proxy.
Held<GProxyResolver> proxiesOfVariables() {
  auto forAll = firstOf({"all_proxy", "ALL_PROXY"}), plain = firstOf({"http_proxy"});
  auto secure = firstOf({"https_proxy", "HTTPS_PROXY"});
  if ((forAll + plain + secure).empty()) return {};
  auto direct = directHosts();
  if (direct == "*") return Held<GProxyResolver>(::g_simple_proxy_resolver_new("direct://", nullptr));
  Texts hosts(::g_strsplit_set(direct.c_str(), ", ", -1));
  Held<GProxyResolver> proxies(::g_simple_proxy_resolver_new("direct://", hosts.get()));
  auto set = [&](const char* scheme, const std::string& proxy) {
    if (!proxy.empty())
      ::g_simple_proxy_resolver_set_uri_proxy(G_SIMPLE_PROXY_RESOLVER(proxies.get()), scheme, proxy.c_str());
  };
  set("http", plain.empty() ? forAll : plain);
  set("https", secure.empty() ? forAll : secure);
  return proxies;
}

// Until then a company's script, which may lie on a server that says nothing outside of its network, isn't asked again.
std::atomic<Clock::time_point> silentUntil;

// They hear of a change of the settings only here, as nobody else runs their events in a program without windows. Other
// settings may name a script that answers.
GProxyResolver* proxiesOfDesktop() {
  static auto* const events = [] {
    // By this connection GLib hears of them, and would end the program as soon as the desktop's session ends.
    auto* bus = ::g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    if (bus) ::g_dbus_connection_set_exit_on_close(bus, false);
    auto* own = ::g_main_context_new();
    ::g_main_context_push_thread_default(own);
    ::g_proxy_resolver_get_default();
    ::g_main_context_pop_thread_default(own);
    return own;
  }();
  while (::g_main_context_iteration(events, false)) silentUntil = Clock::time_point();
  return ::g_proxy_resolver_get_default();
}

// The first choice; empty for none.
std::string ask(const Context& context, GProxyResolver* proxies, const std::string& url) {
  Held<GCancellable> end(::g_cancellable_new());
  const Event answered;
  Tasks watch;
  (void)watch.start("proxy", [&](const Context&) {
    if (!answered.await(context)) ::g_cancellable_cancel(end.get());
  });
  Texts found(::g_proxy_resolver_lookup(proxies, url.c_str(), end.get(), nullptr));
  answered.set();
  std::string first = found && *found ? *found : "";
  if (first.starts_with("direct:")) return {};
  return first.starts_with("socks:") ? "socks5h:" + first.substr(6) : first;
}

// GLib waits 25 s for a silent script. There is no proxy then either.
std::string askDesktop(const Context& caller, const std::string& url) {
  auto* proxies = proxiesOfDesktop();
  if (Clock::now() < silentUntil.load()) return {};
  const auto context = caller.within(5s);
  auto proxy = ask(context, proxies, url);
  if (context.ended() && !caller.ended()) silentUntil = Clock::now() + 1min;
  if (proxy.empty() || !url.starts_with("https:")) return proxy;
  // The settings have one login for all proxies, which is told for "http" only.
  auto withLogin = ask(context, proxies, "http" + url.substr(5));
  auto host = withLogin.find('@');
  return host != withLogin.npos && "http://" + withLogin.substr(host + 1) == proxy ? withLogin : proxy;
}

// What the settings except from their proxies: ",.corp,10.0.0.0/8".
std::string exceptionsOfDesktop() {
  auto* schema =
      ::g_settings_schema_source_lookup(::g_settings_schema_source_get_default(), "org.gnome.system.proxy", true);
  if (!schema) return {};
  Held<GSettings> settings(::g_settings_new_full(schema, nullptr, nullptr));
  ::g_settings_schema_unref(schema);
  Texts hosts(::g_settings_get_strv(settings.get(), "ignore-hosts"));
  std::string list;
  for (char** host = hosts.get(); *host; ++host) {
    std::string_view name(*host);
    list.append(",").append(name.starts_with("*.") ? name.substr(1) : name);
  }
  return list;
}

Result<Variables> variablesOfDesktop(const Context& context) {
  auto host = std::string(product::serviceHost);  // what the settings say for the outside
  auto plain = askDesktop(context, "http://" + host), secure = askDesktop(context, "https://" + host);
  if ((plain + secure).empty()) return Variables();
  auto direct = directHosts() + exceptionsOfDesktop();
  return Variables{{"http_proxy", plain},   {"HTTP_PROXY", plain}, {"https_proxy", secure},
                   {"HTTPS_PROXY", secure}, {"no_proxy", direct},  {"NO_PROXY", direct}};
}

AskForProxy& askedFirst() {
  static auto& asked = *new AskForProxy;  // never destroyed: threads may still call while the program ends
  return asked;
}

}  // namespace

void askForProxies(AskForProxy ask) { askedFirst() = std::move(ask); }

std::string proxyFor(const Context& context, const std::string& url) {
  if (askedFirst()) {
    if (auto proxy = askedFirst()(context, url)) return *proxy;
  }
  auto named = proxiesOfVariables();
  return named ? ask(context, named.get(), url) : askDesktop(context, url);
}

Variables proxyVariables() {
  if (proxiesOfVariables()) return {{"no_proxy", directHosts()}, {"NO_PROXY", directHosts()}};
  // A company's script may take its time, and programs are started one after the other.
  static auto& kept = *new KeptAnswer<Variables>(Context(), "proxies", variablesOfDesktop);
  return kept.get(Context().within(kept.last() ? 200ms : 5s), 3s).value_or(Variables());
}

bool areProxiesSilent(const Context& context) {
  if (proxiesOfVariables()) return false;
  (void)askDesktop(context, "http://" + std::string(product::serviceHost));
  return Clock::now() < silentUntil.load();
}

void settleProxies() {
  if (!proxiesOfVariables()) return;
  for (const auto& [name, value] : proxyVariables()) ::setenv(name.c_str(), value.c_str(), 1);
  // GNOME's looks at its settings alone, and so do libproxy's modules where the desktop has installed some.
  ::setenv("GIO_USE_PROXY_RESOLVER", "libproxy", 1);
  ::setenv("PX_MODULE_PATH", "", 1);
}

}  // namespace pelora::http
