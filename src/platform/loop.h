#pragma once

#include <functional>

namespace pelora::platform {

// The end comes in two steps: `requested` when somebody has asked for it or the last window has
// closed, `exiting` when the loop has ended. No window is left at either, and nothing that was
// posted runs any more, so whoever waits for the main thread then waits for ever.
enum class ExitStage { requested, exiting };

// The program's main loop. What isn't marked [any] is called on the main thread, here and in the
// other headers of this folder, and handlers run there unless said otherwise.
class Loop {
 public:
  virtual ~Loop() = default;

  // Runs `ready`, then the loop, and gives the exit status. Windows, menus, dialogs and shortcuts
  // are there from `ready` on; the rest of the platform works before it too.
  virtual int run(std::function<void()> ready, std::function<void(ExitStage)> onExit) = 0;
  virtual void post(std::function<void()> work) = 0;  // [any] runs it on the main thread later, in order
  virtual bool onMainThread() const = 0;              // [any]

  // Only the first of these counts.
  virtual void requestExit(int status) = 0;  // [any]
  virtual void restart() = 0;                // [any] after both steps the program starts anew; run() doesn't return
};

}  // namespace pelora::platform
