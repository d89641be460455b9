#include "platform/gtk/loop.h"

#include <glib-unix.h>
#include <gtk/gtk.h>
#include <signal.h>

#include "platform/gtk/appearance.h"
#include "platform/posix/start.h"

namespace pelora::platform::gtk {

namespace {

// Pages save and send things as they leave. Nobody tells when those have got out, but the user sees
// no window any more and doesn't wait.
constexpr guint farewell = 300;  // ms

void runOnMainThread(std::function<void()> work) {
  using Work = std::function<void()>;
  // A source for each piece: what is queued behind an open dialog must still run.
  ::g_idle_add_full(
      G_PRIORITY_DEFAULT,
      [](gpointer work) -> gboolean {
        (*static_cast<Work*>(work))();
        return G_SOURCE_REMOVE;
      },
      new Work(std::move(work)), [](gpointer work) { delete static_cast<Work*>(work); });
}

// Dialogs too: that ends the loops in which somebody waits for an answer.
void destroyAllWindows() {
  auto* windows = ::gtk_window_list_toplevels();
  for (auto* item = windows; item; item = item->next) g_object_ref(item->data);
  for (auto* item = windows; item; item = item->next) ::gtk_widget_destroy(GTK_WIDGET(item->data));
  ::g_list_free_full(windows, &::g_object_unref);
  ::gdk_display_flush(::gdk_display_get_default());  // they vanish now, however long the rest takes
}

}  // namespace

Loop::Loop(std::string executable) : executable_(std::move(executable)) {}

int Loop::run(std::function<void()> ready, std::function<void(ExitStage)> onExit) {
  if (!::gtk_init_check(nullptr, nullptr)) {
    fmt::print(stderr, "There is no display to open a window on.\n");
    return 1;
  }
  onExit_ = std::move(onExit);
  for (int number : {SIGINT, SIGTERM, SIGHUP}) {
    ::g_unix_signal_add(
        number,
        [](gpointer loop) -> gboolean {
          static_cast<Loop*>(loop)->requestExit(0);
          return G_SOURCE_CONTINUE;
        },
        this);
  }
  followAppearance();
  ready();
  ::g_main_loop_run(loop_);
  onExit_(ExitStage::exiting);
  if (restarting_) posix::startAnew(executable_);
  return status_;
}

void Loop::post(std::function<void()> work) {
  runOnMainThread([this, work = std::move(work)] {
    if (!ended_) work();
  });
}

void Loop::requestExit(int status) {
  post([this, status] {
    if (leaving_) return;
    status_ = status;
    leave();
  });
}

void Loop::restart() {
  post([this] {
    if (leaving_) return;
    restarting_ = true;
    leave();
  });
}

void Loop::leave() {
  leaving_ = true;
  if (onLeaving_) onLeaving_();
  auto onTime = [](gpointer loop) -> gboolean {
    static_cast<Loop*>(loop)->end();
    return G_SOURCE_REMOVE;
  };
  ::g_timeout_add(farewell, onTime, this);
}

void Loop::end() {
  ended_ = true;
  destroyAllWindows();
  onExit_(ExitStage::requested);
  ::g_main_loop_quit(loop_);
}

}  // namespace pelora::platform::gtk
