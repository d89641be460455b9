#pragma once

#include <functional>

#include "base/kept_answer.h"
#include "base/process.h"

namespace pelora::agents {

// Learns the variables of the user's login shell, which a program that was started from the desktop lacks, and hands
// them on to all programs that are started here. The shell runs the user's start-up files, and those may hang, print or
// ask: so it runs in the background, and callers wait for it a moment at most, and not at all once it has hung. Any
// thread may call.
class LoginShell {
 public:
  struct Times {
    Duration limit = 60s;    // for one run of the shell, also beside work that takes all processors
    Duration patience = 2s;  // of callers
    Duration holds = 60s;    // how long an answer, or none, is good enough for ask()
  };
  LoginShell(const Context& life, Times times);

  // Has the shell asked again, unless its answer is still new.
  void ask(const Context& context);

  // Waits for the first answer, however slow the shell is, or for its failure. For whoever works with what it finds.
  void awaitFirst(const Context& context) {
    variables_.renew(variables_.last() ? Duration::max() : times_.holds);  // what has failed may work by now
    (void)first_.await(context.within(times_.limit));
  }

  // Has it asked in any case, for the next ask() to wait for.
  void renew() { variables_.renew(); }

 private:
  const Times times_;
  const Event first_;
  KeptAnswer<Variables> variables_;
};

// What that shell has in a folder and elsewhere: direnv, mise and others set variables by folder, before each prompt.
struct FolderVariables {
  static constexpr auto python = "VIRTUAL_ENV";

  Variables elsewhere, here;

  // Lines by which /bin/sh gets the difference, none without one, with `moved` of each path or other value.
  std::string script(const std::function<std::string(std::string)>& moved) const;
};
Result<FolderVariables> variablesOfShellIn(const Context& context, const fs::path& folder);

}  // namespace pelora::agents
