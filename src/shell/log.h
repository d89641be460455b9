#pragma once

#include <fmt/format.h>

#include <string_view>

namespace pelora::shell {

// One line on standard error, as every log line of the shell.
void log(std::string_view line);

template <class... Values>
void logf(fmt::format_string<Values...> text, Values&&... values) {
  log(fmt::format(text, std::forward<Values>(values)...));
}

}  // namespace pelora::shell
