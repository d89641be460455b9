#include "platform/gtk/loop.h"

#include <glib-unix.h>
#include <gtk/gtk.h>
#include <signal.h>

#include "platform/gtk/appearance.h"
#include "platform/posix/start.h"

namespace pelora::platform::gtk {

namespace {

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

void closeAllWindows() {
  auto* windows = ::gtk_window_list_toplevels();
  ::g_list_foreach(
      windows, [](gpointer window, gpointer) { g_object_ref(window); }, nullptr);
  ::g_list_foreach(
      windows,
      [](gpointer window, gpointer) {
        ::gtk_widget_destroy(GTK_WIDGET(window));
        ::g_object_unref(window);
      },
      nullptr);
  ::g_list_free(windows);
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
    if (!ending_) work();
  });
}

void Loop::requestExit(int status) {
  post([this, status] {
    status_ = status;
    end();
  });
}

void Loop::restart() {
  post([this] {
    restarting_ = true;
    end();
  });
}

void Loop::end() {
  ending_ = true;
  closeAllWindows();
  onExit_(ExitStage::requested);
  ::g_main_loop_quit(loop_);
}

}  // namespace pelora::platform::gtk
