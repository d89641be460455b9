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

// Calls `handler` for a signal, as long as the object lives. The signature is that of the signal:
//   connect<void(GtkWidget*)>(window, "destroy", [this](GtkWidget*) { ... });
template <class Signature>
void connect(gpointer object, const char* signal, std::function<Signature> handler) {
  using Handler = detail::Handler<Signature>;
  ::g_signal_connect_data(object, signal, G_CALLBACK(&Handler::call),
                          new typename Handler::Function(std::move(handler)), &Handler::drop, GConnectFlags(0));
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
