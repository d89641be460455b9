#include "bridge/logs.h"

#include <fcntl.h>
#include <fmt/chrono.h>
#include <sys/stat.h>
#include <unistd.h>

namespace pelora {

namespace {

constexpr off_t fullSize = 5 << 20;

// "<prefix> 2026/03/04 05:06:07.000008 text", with a line feed at its end and nowhere else.
std::string stamped(std::string_view prefix, std::string_view text) {
  using namespace std::chrono;
  auto now = system_clock::now();
  auto micros = duration_cast<microseconds>(now.time_since_epoch()).count() % 1'000'000;
  auto seconds = system_clock::to_time_t(now);
  std::tm local{};
  ::localtime_r(&seconds, &local);
  auto line = fmt::format("{} {:%Y/%m/%d %H:%M:%S}.{:06} {}", prefix, local, micros, text);
  std::replace_if(
      line.begin(), line.end(), [](char c) { return c == '\n' || c == '\r'; }, ' ');
  return line += '\n';
}

}  // namespace

void logLine(std::string_view text) { (void)files::writeAll(STDERR_FILENO, stamped("[pelora-bridge]", text)); }

Result<std::unique_ptr<DiagnosticLog>> DiagnosticLog::open(const fs::path& file) {
  TRY(files::makeFolders(file.parent_path()));
  std::unique_ptr<DiagnosticLog> log(new DiagnosticLog(file));
  TRY(log->append(""));
  return log;
}

void DiagnosticLog::write(std::string_view line) { (void)append(stamped("[pelora-diagnostic]", line)); }

Result<> DiagnosticLog::append(std::string_view line) {
  auto lock = TRY(files::lock(file_.string() + ".lock"));
  struct stat status {};
  if (::stat(file_.c_str(), &status) == 0 && status.st_size >= fullSize) {
    ::rename(file_.c_str(), (file_.string() + ".1").c_str());
  }
  Descriptor log(::open(file_.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
  if (!log) return fail(Error::ofSystem(errno).in(file_.string()));
  return files::writeAll(log.number(), line);
}

}  // namespace pelora
