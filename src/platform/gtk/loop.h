#pragma once

#include <glib.h>

#include <string>
#include <thread>
#include <vector>

#include "platform/loop.h"

namespace pelora::platform::gtk {

class Loop final : public platform::Loop {
 public:
  // `executable` is what restart() starts, with this process's arguments.
  explicit Loop(std::string executable);

  int run(std::function<void()> ready, std::function<void(ExitStage)> onExit) override;
  void post(std::function<void()> work) override;
  bool onMainThread() const override { return std::this_thread::get_id() == main_; }
  void requestExit(int status) override;
  void restart() override;

  // Runs when the end has been asked for, while pages can still act.
  void onLeaving(std::function<void()> handler) { onLeaving_ = std::move(handler); }
  bool leaving() const { return leaving_; }

 private:
  void leave();
  void end();

  const std::string executable_;
  const std::thread::id main_ = std::this_thread::get_id();
  GMainLoop* const loop_ = ::g_main_loop_new(nullptr, false);
  std::function<void()> onLeaving_;
  std::function<void(ExitStage)> onExit_;
  bool leaving_ = false, restarting_ = false, ended_ = false;
  int status_ = 0;
};

}  // namespace pelora::platform::gtk
