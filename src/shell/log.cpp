#include "shell/log.h"

#include <cstdio>

namespace pelora::shell {

void log(std::string_view line) {
  auto ended = fmt::format("{}\n", line);
  std::fwrite(ended.data(), 1, ended.size(), stderr);  // in one piece, as other threads write too
}

}  // namespace pelora::shell
