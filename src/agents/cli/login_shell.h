#pragma once

#include <mutex>
#include <optional>
#include <string>

#include "base/tasks.h"

namespace pelora::agents {

// The search path of the user's login shell, which a program that was started from the desktop lacks. The shell
// runs the user's start-up files, and those may hang, print or ask: so it runs in the background, and callers wait
// for it a moment at most, and not at all once it has hung. Any thread may call.
class LoginShell {
 public:
  struct Times {
    Duration limit = 10s;    // for one run of the shell
    Duration patience = 2s;  // of callers
    Duration holds = 60s;    // how long an answer, or none, is good enough for ask()
  };
  LoginShell(const Context& life, Times times) : times_(times), tasks_(life) {}

  // As the shell last told it; empty before the first answer.
  std::string searchPath() const;

  // Has the shell asked again, unless its answer is still new.
  void ask(const Context& context);

  // Waits for the first answer, however slow the shell is. For work in the background that keeps what it finds.
  void awaitFirst(const Context& context);

  // The next ask() asks in any case.
  void expire();

 private:
  std::optional<Context> nextAnswer();
  bool hangs() const;
  void keep(const std::string& searchPath);

  const Times times_;
  mutable std::mutex mutex_;
  std::string searchPath_;
  bool hangs_ = false;  // or fails: nobody waits for it
  std::optional<Clock::time_point> asked_;
  std::optional<Context> answer_;  // while the shell runs; ends with its answer
  Tasks tasks_;                    // last: it works on the others
};

}  // namespace pelora::agents
