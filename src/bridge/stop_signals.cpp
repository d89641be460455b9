#include "bridge/stop_signals.h"

#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "base/process.h"
#include "bridge/logs.h"

namespace pelora {

namespace {

const int signalled = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);

std::atomic<bool> finished = false;  // leaveAfter() has nothing to do any more

void onSignal(int) {
  auto error = errno;
  ::eventfd_write(signalled, 1);
  errno = error;
}

}  // namespace

bool takeEndsWithInput() {
  constexpr auto variable = "PELORA_BRIDGE_ENDS_WITH_INPUT";
  bool set = !environmentVariable(variable).empty();
  ::unsetenv(variable);
  return set;
}

StopSignals::StopSignals(const Context& context, bool endsWithInput) {
  auto watch = [=](const Context& own) {
    pollfd ends[] = {{signalled, POLLIN, 0}, {endsWithInput ? STDIN_FILENO : -1, POLLIN, 0}};
    if (own.waitFor(ends)) context.cancel();
  };
  if (!watcher_.start("signals", watch)) return;  // the signals end the process in the system's way
  struct sigaction action {};
  action.sa_handler = onSignal;
  action.sa_flags = int(SA_RESTART | SA_RESETHAND);
  ::sigaction(SIGINT, &action, nullptr);
  ::sigaction(SIGTERM, &action, nullptr);
}

StopSignals::~StopSignals() { finished = true; }

void leaveAfter(Duration time) {
  auto leave = [time] {
    std::this_thread::sleep_for(time);
    if (finished) return;
    logLine("ended in the middle of something that took too long");
    endAllChildren();
    ::_exit(0);
  };
  try {
    std::thread(leave).detach();
  } catch (const std::system_error&) {  // no thread left: the process ends when its work has
  }
}

}  // namespace pelora
