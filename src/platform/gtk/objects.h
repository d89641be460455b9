#pragma once

#include <glib-object.h>

#include <functional>
#include <string>
#include <utility>

#include "base/result.h"

namespace pelora::platform::gtk {

// The function as GLib calls one. Whoever takes it owns it.
template <class Answer, class... Arguments>
GClosure* newClosure(std::function<Answer(Arguments...)> function) {
  using Function = decltype(function);
  using Returned = std::conditional_t<std::is_same_v<Answer, bool>, gboolean, Answer>;
  auto call = +[](Arguments... arguments, gpointer function) -> Returned {
    return (*static_cast<Function*>(function))(arguments...);
  };
  auto drop = +[](gpointer function, GClosure*) { delete static_cast<Function*>(function); };
  return ::g_cclosure_new(G_CALLBACK(call), new Function(std::move(function)), drop);
}

// Calls `handler` for a signal, as long as the object lives. It takes and gives what the signal does:
//   connect(window, "destroy", [this](GtkWidget*) { ... });
void connect(gpointer object, const char* signal, auto handler) {
  ::g_signal_connect_closure(object, signal, newClosure(std::function(std::move(handler))), false);
}

// Calls `handler` once, after so many milliseconds, if the object still lives then.
inline void callLater(gpointer object, guint time, std::function<void()> handler) {
  auto* closure = newClosure(std::function([handler = std::move(handler)] {
    handler();
    return G_SOURCE_REMOVE;
  }));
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
