#pragma once

#include <glib-object.h>

#include <functional>
#include <string>
#include <utility>

#include "base/result.h"

namespace pelora::platform::gtk {

namespace detail {

template <class Signature>
struct Handler;

template <class Answer, class... Arguments>
struct Handler<Answer(Arguments...)> {
  using Function = std::function<Answer(Arguments...)>;
  static Answer call(Arguments... arguments, gpointer function) {
    return (*static_cast<Function*>(function))(arguments...);
  }
  static void drop(gpointer function, GClosure*) { delete static_cast<Function*>(function); }
};

}  // namespace detail

// The function as GLib calls one. Whoever takes it owns it.
template <class Signature>
GClosure* newClosure(std::function<Signature> function) {
  using Handler = detail::Handler<Signature>;
  return ::g_cclosure_new(G_CALLBACK(&Handler::call), new typename Handler::Function(std::move(function)),
                          &Handler::drop);
}

// Calls `handler` for a signal, as long as the object lives. The signature is that of the signal:
//   connect<void(GtkWidget*)>(window, "destroy", [this](GtkWidget*) { ... });
template <class Signature>
void connect(gpointer object, const char* signal, std::function<Signature> handler) {
  ::g_signal_connect_closure(object, signal, newClosure(std::move(handler)), false);
}

// Calls `handler` once, after so many milliseconds, if the object still lives then.
inline void callLater(gpointer object, guint time, std::function<void()> handler) {
  auto* closure = newClosure<gboolean()>([handler = std::move(handler)]() -> gboolean {
    handler();
    return G_SOURCE_REMOVE;
  });
  ::g_object_watch_closure(G_OBJECT(object), closure);
  auto* source = ::g_timeout_source_new(time);
  ::g_source_set_closure(source, closure);
  ::g_source_attach(source, nullptr);
  ::g_source_unref(source);
}

// A text that GLib has allocated; null gives an empty one.
inline std::string taken(char* text) {
  std::string copy = text ? text : "";
  ::g_free(text);
  return copy;
}

inline Error taken(GError* error) {
  Error copy(error->message);
  ::g_error_free(error);
  return copy;
}

}  // namespace pelora::platform::gtk
