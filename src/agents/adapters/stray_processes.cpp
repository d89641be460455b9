#include "agents/adapters/stray_processes.h"

#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>

#include "base/files.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr const char* markName = "PELORA_AGENT_PROCESS";

std::string newMark() {
  static std::atomic<int> last = 0;
  return fmt::format("{}-{}", ::getpid(), ++last);
}

bool endIfStartedWith(std::string_view variable, pid_t pid) {
  // Held while its environment is read, so that nobody else can have got its number.
  Descriptor process(int(::syscall(SYS_pidfd_open, pid, 0)));
  if (!process) return false;
  auto environment = files::read(fmt::format("/proc/{}/environ", pid)).value_or("");
  if (!text::isOneOf(variable, text::split(environment, std::string_view("\0", 1)))) return false;
  return ::syscall(SYS_pidfd_send_signal, process.number(), SIGKILL, nullptr, 0) == 0;
}

bool endAllStartedWith(std::string_view variable) {
  bool found = false;
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator("/proc", unreadable)) {
    auto pid = text::toNumber<pid_t>(entry.path().filename().native());
    if (pid && *pid != ::getpid() && endIfStartedWith(variable, *pid)) found = true;
  }
  return found;
}

}  // namespace

void endProcessesWith(std::string_view variable) {
  // Those that are found may just have started others.
  for (int round = 0; round < 10 && endAllStartedWith(variable); ++round) {
  }
}

ProcessMark::ProcessMark() : value_(newMark()) {}

void ProcessMark::putOn(Command& command) const {
  if (!command.environment) command.environment = Environment::ofThisProcess();
  command.environment->set(markName, value_);
}

void ProcessMark::endAll() const { endProcessesWith(fmt::format("{}={}", markName, value_)); }

}  // namespace pelora::agents
