#pragma once

#include <glib.h>

#include <atomic>
#include <deque>
#include <mutex>
#include <thread>

#include "base/tasks.h"
#include "platform/loop.h"

namespace pelora::platform::gtk {

class Loop final : public platform::Loop {
 public:
  int run(std::function<void()> ready) override;
  void post(std::function<void()> work) override;
  void requestExit(int status) override;
  void restart() override;

  bool onMainThread() const { return std::this_thread::get_id() == main_; }  // any thread

  // Main thread. Runs `work` on another one; the loop's end waits for it.
  void runOnWorker(const std::function<void()>& work);

  // Runs when the program is to end, while pages can still save something. True when requestExit() will come again,
  // once the last window has closed.
  void onLeaving(std::function<bool()> handler) { onLeaving_ = std::move(handler); }
  bool leaving() const { return leaving_; }
  bool restarting() const { return restarting_; }

 private:
  void takeSignals();
  void runNext();
  void leave();
  void end();

  const std::thread::id main_ = std::this_thread::get_id();
  GMainLoop* const loop_ = ::g_main_loop_new(nullptr, false);
  Tasks workers_;
  std::function<bool()> onLeaving_;
  bool leaving_ = false, restarting_ = false;
  int status_ = 0;

  std::mutex mutex_;
  std::deque<std::function<void()>> work_;
  bool ended_ = false;
};

}  // namespace pelora::platform::gtk
