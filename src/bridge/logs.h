#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/files.h"

namespace pelora {

// One line on standard error: "[pelora-bridge] 2026/03/04 05:06:07.000008 text". The shell shows
// these lines to pages, so no secret may stand in them.
void logLine(std::string_view text);

// For work whose caller has gone on: logs a failure, as "<what>: <error>". That the sign-in has expired is logged once
// an hour, however much fails by it.
void orLog(std::string_view what, const Result<>& done);

// The same, but not for what has failed because its context has ended.
template <class T>
void orLog(const Context& context, std::string_view what, const Result<T>& result) {
  if (!result && !context.ended()) orLog(what, fail(result.error()));
}

// For what is tried again and again: logs a failure when it isn't the one of the last time. Any thread may call.
class FailureLog {
 public:
  explicit FailureLog(std::string what) : what_(std::move(what)) {}

  void note(const Result<>& done);

 private:
  const std::string what_;
  std::mutex mutex_;
  std::string last_;  // empty: the last time went well
};

// For a part that the process can do without.
template <class T>
std::optional<T> orWarn(std::string_view missing, Result<T> part) {
  if (part) return std::move(*part);
  logLine(fmt::format("warning: {}: {}", missing, part.error().text()));
  return {};
}

// The durable diagnostic log, shared with other processes: an event name, then key=value pairs. At
// 5 MiB it moves to its name with ".1".
class DiagnosticLog {
 public:
  static Result<std::unique_ptr<DiagnosticLog>> open(const fs::path& file);
  void write(std::string_view line);  // a failure is nobody's concern

 private:
  explicit DiagnosticLog(fs::path file) : file_(std::move(file)) {}
  Result<> append(std::string_view line);

  const fs::path file_;
};

}  // namespace pelora
