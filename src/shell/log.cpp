#include "shell/log.h"

#include "base/standard_error.h"

namespace pelora::shell {

void log(std::string_view line) { writeToStandardError(line); }

void orLog(std::string_view what, const Result<>& step) {
  if (!step) logf("{}: {}", what, step.error().text());
}

}  // namespace pelora::shell
