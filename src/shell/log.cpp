#include "shell/log.h"

#include <cstdio>

namespace pelora::shell {

void log(std::string_view line) {
  auto ended = fmt::format("{}\n", line);
  std::fwrite(ended.data(), 1, ended.size(), stderr);  // in one piece, as other threads write too
}

void orLog(std::string_view what, const Result<>& step) {
  if (!step) logf("{}: {}", what, step.error().text());
}

}  // namespace pelora::shell
