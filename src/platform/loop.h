#pragma once

#include <functional>

namespace pelora::platform {

// The program's main loop. What isn't marked [any] is called on the main thread, here and in the
// other headers of this folder, and handlers run there unless said otherwise.
class Loop {
 public:
  virtual ~Loop() = default;

  // Runs `ready`, then the loop until somebody asks for its end or the last window has closed, and
  // gives the exit status. Windows, menus, dialogs and shortcuts are there from `ready` on; the rest of
  // the platform works before it too. Once this returns no window is left, and no handler of the
  // program runs any more, on no thread.
  virtual int run(std::function<void()> ready) = 0;

  // [any] Runs `work` on the main thread later, in order. What the loop's end leaves over is dropped.
  virtual void post(std::function<void()> work) = 0;

  // Only the first of these counts.
  virtual void requestExit(int status) = 0;  // [any]
  virtual void restart() = 0;                // [any] the program's end then begins a new run of it
};

}  // namespace pelora::platform
