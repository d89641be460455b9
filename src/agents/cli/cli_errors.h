#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/times.h"

namespace pelora::agents {

// Why an agent's program failed, going by its output, and what the user can do about it.
struct CLIError {
  std::string_view code;  // "cli_missing", "cli_auth", "cli_usage", "cli_error"
  std::string_view hint;
};
CLIError classifyCLIError(std::string_view output, const std::optional<Error>& error);

// Numbers count only as a whole: a commit's name or the time of day may have the same digits in it.
bool saysOneOf(std::string_view text, const std::vector<std::string_view>& signs);

// "rate limit", "quota" or "overloaded" when an error speaks of that, else empty.
std::string_view rateLimitSignal(std::string_view error);

// The same failure; of the kind errors::unavailable when its text is about the network or an overloaded service.
Error withKindOfWords(Error error);

// How long an error asks to wait: "try again in 20s", or "at 9:04 PM" on the user's clock. 0 when it doesn't, or names
// another day.
Duration pauseIn(std::string_view error, Time now = Time::now());

}  // namespace pelora::agents
