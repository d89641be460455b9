#pragma once

#include <functional>

namespace pelora::platform {

enum class ExitStage { requested, exiting };

// The program's main loop. What isn't marked [any] is called on the main thread, here and in the
// other headers of this folder, and handlers run there unless said otherwise.
class Loop {
 public:
  virtual ~Loop() = default;

  // Runs `ready`, then the loop, until the last window has closed or somebody asked for the end.
  virtual int run(std::function<void()> ready, std::function<void(ExitStage)> onExit) = 0;
  virtual void post(std::function<void()> work) = 0;  // [any] runs it on the main thread later, in order
  virtual bool onMainThread() const = 0;              // [any]
  virtual void requestExit(int status) = 0;           // [any]
  virtual void restart() = 0;                         // [any] the same stages, then the program starts anew
};

}  // namespace pelora::platform
