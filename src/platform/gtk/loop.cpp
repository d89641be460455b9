#include "platform/gtk/loop.h"

#include <glib-unix.h>
#include <gtk/gtk.h>
#include <signal.h>

#include "platform/gtk/appearance.h"

namespace pelora::platform::gtk {

namespace {

// Pages save and send things as they close, perhaps over a slow network, and nothing reports when that is done. The
// user sees no window any more by then, and doesn't wait.
constexpr guint timeAfterPages = 2'000;  // ms

// For pages that take longer to close: more than a window waits for the last keys.
constexpr guint timeForPages = 12'000;

// Dialogs too: that ends the loops in which somebody waits for an answer.
void destroyAllWindows() {
  auto* windows = ::gtk_window_list_toplevels();
  for (auto* item = windows; item; item = item->next) g_object_ref(item->data);
  for (auto* item = windows; item; item = item->next) ::gtk_widget_destroy(GTK_WIDGET(item->data));
  ::g_list_free_full(windows, &::g_object_unref);
  ::gdk_display_flush(::gdk_display_get_default());  // they vanish now, however long the rest takes
}

}  // namespace

int Loop::run(std::function<void()> ready) {
  if (!::gtk_init_check(nullptr, nullptr)) {
    fmt::print(stderr, "There is no display to open a window on.\n");
    return 1;
  }
  takeSignals();
  followAppearance();
  ready();
  ::g_main_loop_run(loop_);
  workers_.stop();
  return status_;
}

// A Ctrl-C or the end of a session reaches all processes of the program. Those of the web view inherit what the main
// thread blocks, so that pages can still save what they have. A thread of its own takes the signals.
void Loop::takeSignals() {
  auto onSignal = [](gpointer loop) -> gboolean {
    static_cast<Loop*>(loop)->requestExit(0);
    return G_SOURCE_CONTINUE;
  };
  sigset_t signals;
  ::sigemptyset(&signals);
  for (int number : {SIGINT, SIGTERM, SIGHUP}) {
    ::g_unix_signal_add(number, onSignal, this);
    ::sigaddset(&signals, number);
  }
  auto take = [signals](const Context& context) {
    ::pthread_sigmask(SIG_UNBLOCK, &signals, nullptr);
    (void)context.awaitEnd(Context());
  };
  if (workers_.start("signals", take)) ::pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

void Loop::post(std::function<void()> work) {
  {
    std::lock_guard lock(mutex_);
    if (ended_) return;
    work_.push_back(std::move(work));
  }
  auto runNext = [](gpointer loop) -> gboolean {
    static_cast<Loop*>(loop)->runNext();
    return G_SOURCE_REMOVE;
  };
  // A source for each piece: what is queued behind an open dialog must still run.
  ::g_idle_add_full(G_PRIORITY_DEFAULT, runNext, this, nullptr);
}

void Loop::runNext() {
  std::function<void()> work;
  {
    std::lock_guard lock(mutex_);
    if (work_.empty()) return;
    work = std::move(work_.front());
    work_.pop_front();
  }
  work();
}

void Loop::runOnWorker(const std::function<void()>& work) {
  auto started = workers_.start("page request", [work](const Context&) { work(); });
  if (!started) work();  // the page would wait for ever
}

void Loop::requestExit(int status) {
  post([this, status] {
    if (!leaving_) status_ = status;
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

// Called again when the last window has closed, or when the user asks once more.
void Loop::leave() {
  bool waits = !std::exchange(leaving_, true) && onLeaving_ && onLeaving_();
  auto onTime = [](gpointer loop) -> gboolean {
    static_cast<Loop*>(loop)->end();
    return G_SOURCE_REMOVE;
  };
  ::g_timeout_add(waits ? timeForPages : timeAfterPages, onTime, this);
}

void Loop::end() {
  std::deque<std::function<void()>> dropped;  // which tells whoever waits for it
  {
    std::lock_guard lock(mutex_);
    ended_ = true;
    dropped.swap(work_);
  }
  destroyAllWindows();
  ::g_main_loop_quit(loop_);
}

}  // namespace pelora::platform::gtk
