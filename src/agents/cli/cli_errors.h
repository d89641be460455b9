#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace pelora::agents {

// Why an agent's program failed, as far as its words tell, and what the user can do about it.
struct CLIError {
  std::string_view code;  // "cli_missing", "cli_auth", "cli_usage", "cli_error"
  std::string_view hint;
};
CLIError classifyCLIError(std::string_view output, const std::optional<Error>& error);

// Numbers count only as a whole: a commit's name or the time of day may have the same digits in it.
bool saysOneOf(std::string_view text, const std::vector<std::string_view>& signs);

}  // namespace pelora::agents
