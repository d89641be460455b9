#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "bridge/runtime_profile.h"

namespace pelora {

struct CommandLine {
  std::string mode = "stdio";  // or "daemon"
  RuntimeProfile runtime = RuntimeProfile::desktop;
  std::string config;      // empty: the user's own
  std::string mcpContext;  // empty: none
  std::uint16_t port = 0;  // 0: a free one
  bool version = false, help = false;
};

// Options take one dash or two, and their value behind "=" or as the next argument. Fails for whatever can't
// be meant, before anything is read or made.
Result<CommandLine> parseCommandLine(const std::vector<std::string_view>& arguments);

extern const char usage[];

}  // namespace pelora
