#include "base/stray_processes.h"

#include <signal.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <functional>

#include "base/files.h"
#include "base/text.h"

namespace pelora {

namespace {

constexpr const char* markName = "PELORA_AGENT_PROCESS";

// Goes before the number of a process: in a container on this machine, another one may have the same.
std::string numberSpace() {
  struct stat space {};
  (void)::stat("/proc/self/ns/pid", &space);
  return fmt::format("{}:", space.st_ino);
}

std::string newMark() {
  static std::atomic<int> last = 0;
  return fmt::format("{}{}-{}", numberSpace(), ::getpid(), ++last);
}

using Check = std::function<bool(std::string_view variable)>;

struct ProcessState {
  char letter = '?';
  pid_t parent = 0;
};

ProcessState stateOf(pid_t pid) {
  auto status = files::read(fmt::format("/proc/{}/stat", pid)).value_or("");  // "17 (its name) S 4 …"
  auto fields = text::split(std::string_view(status).substr(status.rfind(')') + 1), " ");
  if (fields.size() < 3 || fields[1].empty()) return {};
  return {fields[1].front(), text::toNumber<pid_t>(fields[2]).value_or(0)};
}

bool belongsTo(pid_t program, pid_t pid) {
  while (pid > 1 && pid != program) pid = stateOf(pid).parent;
  return program > 0 && pid == program;
}

bool startedWith(const Check& isMeant, pid_t pid) {
  auto read = [&](auto name) { return files::read(fmt::format("/proc/{}/{}", pid, name)).value_or(""); };
  auto environment = read("environ");
  std::error_code none;
  // Nothing is there yet while the process becomes another program.
  for (int left = 1000; environment.empty() && read("cmdline").empty() && left > 0; --left) {
    if (!fs::exists(fmt::format("/proc/{}/exe", pid), none) || !Context().sleep(1ms)) break;
    environment = read("environ");
  }
  auto variables = text::split(environment, std::string_view("\0", 1));
  return std::any_of(variables.begin(), variables.end(), isMeant);
}

// Whether the process belongs to a container engine without root rights: only there, a process knows several ranges of
// users, which aren't this one's. All containers of the user share the engine's network, whoever has started it. The
// engine's commands are nobody else's.
bool isOfContainers(pid_t pid) {
  if (files::read(fmt::format("/proc/{}/comm", pid)).value_or("") == "podman\n") return false;
  auto rangesOf = [](auto process) { return files::read(fmt::format("/proc/{}/uid_map", process)).value_or(""); };
  auto ranges = rangesOf(pid);
  return std::count(ranges.begin(), ranges.end(), '\n') > 1 && ranges != rangesOf("self");
}

// Sends it to all but those that belong to `spared`, if that isn't 0. Each that got it is handed to `sent`.
void signalAllStartedWith(const Check& isMeant, pid_t spared, int signal, const std::function<void(Descriptor)>& sent) {
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator("/proc", unreadable)) {
    auto pid = text::toNumber<pid_t>(entry.path().filename().native());
    if (!pid || *pid == ::getpid()) continue;
    // Held while its environment is read, so that nobody else can have got its number.
    Descriptor process(int(::syscall(SYS_pidfd_open, *pid, 0)));
    if (!process || !startedWith(isMeant, *pid) || belongsTo(spared, *pid) || isOfContainers(*pid)) continue;
    if (::syscall(SYS_pidfd_send_signal, process.number(), signal, nullptr, 0) == 0) sent(std::move(process));
  }
}

void endProcessesWith(const Check& isMeant, pid_t spared = 0, Duration patience = 1s) {
  std::vector<Descriptor> asked;  // first: git would leave its locks behind
  signalAllStartedWith(isMeant, spared, SIGTERM, [&](Descriptor process) { asked.push_back(std::move(process)); });
  auto limit = Context().within(patience);
  for (const auto& process : asked) (void)limit.waitReadable(process.number());
  asked.clear();

  bool found = true;  // those that are found may just have started others
  for (int round = 0; round < 10 && found; ++round) {
    found = false;
    signalAllStartedWith(isMeant, spared, SIGKILL, [&](const Descriptor&) { found = true; });
  }
}

// "PELORA_AGENT_PROCESS=4026531836:4711-2", when there is no process 4711 any more. A killed one keeps its number until
// its parent looks after it.
bool isOfKilledProcess(std::string_view variable) {
  static const auto prefix = fmt::format("{}={}", markName, numberSpace());
  if (!variable.starts_with(prefix)) return false;
  variable.remove_prefix(prefix.size());
  auto owner = text::toNumber<pid_t>(variable.substr(0, variable.find('-')));
  if (!owner) return false;
  return (::kill(*owner, 0) != 0 && errno == ESRCH) || stateOf(*owner).letter == 'Z';
}

}  // namespace

void endProcessesWith(std::string_view variable, Duration patience) {
  endProcessesWith([&](std::string_view other) { return other == variable; }, 0, patience);
}

void endLeftProcesses() { endProcessesWith(isOfKilledProcess); }

Result<std::unique_ptr<Child>> guardAgainstKill(const fs::path& note) {
  // Its input ends with this process. What is found may just have started others.
  constexpr auto script = R"(read -r end
    [ -e "$1" ] || : > "$1"
    for signal in TERM KILL KILL KILL KILL KILL KILL KILL KILL KILL KILL; do
      found=$(grep -lsz "^$0-" /proc/[0-9]*/environ)
      [ "$found" ] || exit
      for file in $found; do
        process=${file%/environ}
        [ $(grep -cvxFf /proc/self/uid_map "$process/uid_map") -gt 1 ] && ! grep -qx podman "$process/comm" ||
          kill -$signal "${process#/proc/}"
      done
      [ $signal = KILL ] || sleep 1
    done)";
  auto mark = fmt::format("{}={}{}", markName, numberSpace(), ::getpid());
  // The variables for other programs take a while to be found, and a daemon begins with this.
  return Child::start({.program = "sh",
                       .arguments = {"-c", script, std::move(mark), note},
                       .environment = Environment::inherited()},
                      {});
}

ProcessMark::ProcessMark() : value_(newMark()) {}

void ProcessMark::putOn(Command& command) const {
  if (!command.environment) command.environment = Environment::ofThisProcess();
  command.environment->set(markName, value_);
}

std::pair<std::string, std::string> ProcessMark::variable() const { return {markName, value_}; }

void ProcessMark::endAll() const { endLeftBy(0); }

void ProcessMark::endLeftBy(pid_t program) const {
  auto mark = fmt::format("{}={}", markName, value_);
  endProcessesWith([&](std::string_view variable) { return variable == mark; }, program);
}

}  // namespace pelora
