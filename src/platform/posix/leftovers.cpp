/*
 * Finds running processes through /proc and ends them with signals. endLeftovers() resolves the
 * wanted paths, and find() compares them with each process's executable and arguments, then its
 * user and home folder. What passes is held as a pidfd, which serves both to send the signals and
 * to wait for the end.
 */
#include "platform/leftovers.h"

#include <signal.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>

#include "base/files.h"
#include "base/process.h"
#include "base/text.h"

namespace pelora::platform {

namespace {

std::vector<std::string> zeroEnded(const fs::path& file) {
  std::vector<std::string> texts;
  auto content = files::read(file).value_or("");
  for (auto text : text::split(content, std::string_view("\0", 1))) texts.emplace_back(text);
  return texts;
}

// The texts of `some` must follow each other without a gap: {"a", "b", "c"} contains {"b", "c"}
// but not {"a", "c"}. An empty `some` is found in any list that isn't empty.
bool contains(const std::vector<std::string>& all, const std::vector<std::string>& some) {
  return std::search(all.begin(), all.end(), some.begin(), some.end()) != all.end();
}

// The file that a process runs, also when it has been replaced since.
fs::path executableOf(const fs::path& process) {
  // A process that has ended, or whose link can't be read, gives an empty path instead of an
  // exception, and matches() turns that down.
  std::error_code gone;
  std::string file = fs::read_symlink(process / "exe", gone);
  constexpr std::string_view replaced = " (deleted)";
  if (file.ends_with(replaced)) file.resize(file.size() - replaced.size());
  return file;
}

// Compares whole path components, so "/opt/app" holds "/opt/app/bin/tool" but not
// "/opt/application/tool".
bool liesAt(const fs::path& file, const fs::path& place) {
  auto end = std::mismatch(place.begin(), place.end(), file.begin(), file.end()).first;
  return end == place.end();
}

bool matches(const fs::path& process, const Leftover& leftover) {
  auto file = executableOf(process);
  return !file.empty() && !leftover.path.empty() && liesAt(file, leftover.path) &&
         (leftover.name.empty() || file.filename() == leftover.name) &&
         contains(zeroEnded(process / "cmdline"), leftover.arguments);
}

bool isOfThisUser(const fs::path& process) {
  struct stat status {};
  return ::stat(process.c_str(), &status) == 0 && status.st_uid == ::geteuid() &&
         contains(zeroEnded(process / "environ"), {"HOME=" + environmentVariable("HOME")});
}

// Opened before it is looked at, so that the signal can't reach a later process of the same number.
std::vector<Descriptor> find(const std::vector<Leftover>& leftovers) {
  std::vector<Descriptor> found;
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator("/proc", unreadable)) {
    auto number = text::toNumber<pid_t>(entry.path().filename().string());
    if (!number || *number == ::getpid()) continue;
    Descriptor process(int(::syscall(SYS_pidfd_open, *number, 0)));
    auto matchesProcess = [&](const Leftover& leftover) { return matches(entry.path(), leftover); };
    if (process && std::any_of(leftovers.begin(), leftovers.end(), matchesProcess) && isOfThisUser(entry.path()))
      found.push_back(std::move(process));
  }
  return found;
}

void signal(const Descriptor& process, int number) {
  ::syscall(SYS_pidfd_send_signal, process.number(), number, nullptr, 0);
}

}  // namespace

void endLeftovers(const Context& context, const std::vector<Leftover>& leftovers, Duration grace) {
  auto wanted = leftovers;
  std::error_code unknown;
  // A path that can't be resolved becomes empty, which matches() never accepts.
  for (auto& leftover : wanted) leftover.path = fs::weakly_canonical(leftover.path, unknown);  // as /proc names it
  auto processes = find(wanted);
  for (const auto& process : processes) signal(process, SIGTERM);
  // One limit for all of them, which were asked together above: three that don't react cost one
  // `grace`, not three.
  auto limit = context.within(grace);
  for (const auto& process : processes) {
    bool gone = limit.waitReadable(process.number()).has_value();
    // The wait also fails when the caller's context ends, and then nothing may be killed.
    if (!gone && !context.ended()) signal(process, SIGKILL);
  }
}

}  // namespace pelora::platform
