#include "bridge/logs.h"

#include <fcntl.h>
#include <fmt/chrono.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/standard_error.h"
#include "bridge/cloud.h"

namespace pelora {

namespace {

constexpr off_t fullSize = 5 << 20;

// Lines are written without a lock; only those who move a full log aside take turns. Nobody waits: whoever
// holds the lock is doing it, or will never let go.
void moveAsideWhenFull(const fs::path& file) {
  struct stat status {};
  auto isFull = [&] { return ::stat(file.c_str(), &status) == 0 && status.st_size >= fullSize; };
  if (!isFull()) return;
  auto lock = files::lock(Context().within(0ns), file.string() + ".lock");
  if (lock && isFull()) ::rename(file.c_str(), (file.string() + ".1").c_str());
}

// "<prefix> 2026/03/04 05:06:07.000008 text", as one line that no terminal obeys.
std::string stamped(std::string_view prefix, std::string_view text) {
  using namespace std::chrono;
  auto now = time_point_cast<microseconds>(system_clock::now());
  auto local = fmt::localtime(system_clock::to_time_t(now));
  auto micros = now.time_since_epoch().count() % 1'000'000;
  auto line = fmt::format("{} {:%Y/%m/%d %H:%M:%S}.{:06} {}", prefix, local, micros, text);
  std::replace_if(
      line.begin(), line.end(), [](unsigned char c) { return c < ' ' || c == 0x7F; }, ' ');
  return line;
}

// With an expired sign-in everything fails that calls the service, every minute again.
bool isLoggedAlready(const Error& error) {
  static std::mutex mutex;
  static std::optional<Clock::time_point> loggedAt;
  if (!error.is(errors::signInExpired)) return false;
  std::lock_guard lock(mutex);
  auto now = Clock::now();
  if (loggedAt && now - *loggedAt < 1h) return true;
  loggedAt = now;
  return false;
}

}  // namespace

void logLine(std::string_view text) { writeToStandardError(stamped("[pelora-bridge]", text)); }

void orLog(std::string_view what, const Result<>& done) {
  if (!done && !isLoggedAlready(done.error())) logLine(fmt::format("{}: {}", what, done.error().text()));
}

void FailureLog::note(const Result<>& done) {
  auto text = done ? std::string() : done.error().text();
  {
    std::lock_guard lock(mutex_);
    if (text == last_) return;
    last_ = std::move(text);
  }
  orLog(what_, done);
}

Result<std::unique_ptr<DiagnosticLog>> DiagnosticLog::open(const fs::path& file) {
  TRY(files::makeFolders(file.parent_path()));
  std::unique_ptr<DiagnosticLog> log(new DiagnosticLog(file));
  TRY(log->append(""));
  return log;
}

void DiagnosticLog::write(std::string_view line) { (void)append(stamped("[pelora-diagnostic]", line) + '\n'); }

Result<> DiagnosticLog::append(std::string_view line) {
  moveAsideWhenFull(file_);
  Descriptor log(::open(file_.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
  if (!log) return fail(Error::ofSystem(errno).in(file_.string()));
  return files::writeAll(log.number(), line);
}

}  // namespace pelora
