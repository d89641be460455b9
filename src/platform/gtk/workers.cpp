/*
 * Hands each piece of work, as a heap copy that the thread deletes after running it, to one shared
 * GLib pool of up to 32 threads, made on the first call.
 */
#include "platform/gtk/workers.h"

#include <glib.h>

#include <memory>

namespace pelora::platform::gtk {

namespace {
constexpr int most = 32;
}

void runOnWorker(std::function<void()> work) {
  using Work = std::function<void()>;
  auto run = [](gpointer given, gpointer) {
    std::unique_ptr<Work> work(static_cast<Work*>(given));
    (*work)();
  };
  static auto* workers = ::g_thread_pool_new(run, nullptr, most, false, nullptr);
  ::g_thread_pool_push(workers, new Work(std::move(work)), nullptr);
}

}  // namespace pelora::platform::gtk
