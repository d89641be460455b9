#pragma once

#include <fmt/format.h>

#include <string_view>

#include "base/result.h"
#include "base/standard_error.h"

namespace pelora::shell {

// One line on standard error, as every log line of the shell.
inline void log(std::string_view line) { writeToStandardError(line); }

template <class... Values>
void logf(fmt::format_string<Values...> text, Values&&... values) {
  log(fmt::format(text, std::forward<Values>(values)...));
}

// For a step without which the program is still of use: "<what>: <why it failed>".
inline void orLog(std::string_view what, const Result<>& step) {
  if (!step) logf("{}: {}", what, step.error().text());
}

}  // namespace pelora::shell
