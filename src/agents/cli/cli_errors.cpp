#include "agents/cli/cli_errors.h"

#include <algorithm>
#include <vector>

#include "base/text.h"

namespace pelora::agents {

namespace {

// A number only as a whole: the time of day may have the same digits in it.
bool names(std::string_view said, std::string_view sign) {
  constexpr std::string_view digits = "0123456789", ofFraction = "0123456789.";
  bool isNumber = digits.find(sign.front()) != digits.npos;
  for (auto at = said.find(sign); at != said.npos; at = said.find(sign, at + 1)) {
    auto end = at + sign.size();
    bool isPart = (at > 0 && ofFraction.find(said[at - 1]) != digits.npos) ||
                  (end < said.size() && digits.find(said[end]) != digits.npos);
    if (!isNumber || !isPart) return true;
  }
  return false;
}

}  // namespace

CLIError classifyCLIError(std::string_view output, const std::optional<Error>& error) {
  struct Class {
    CLIError error;
    std::vector<std::string_view> signs;
  };
  static const std::vector<Class> classes = {
      {{"cli_missing", "The CLI could not be found. Make sure it is installed and on your PATH."},
       {"command not found", "not found on path", "no such file", "executable file not found"}},
      {{"cli_auth", "You may need to sign in to the CLI again. Open the terminal to re-authenticate."},
       {"not signed in", "unauthorized", "invalid api key", "invalid token", "authentication", "please log in", "login",
        "oauth", "401", "403"}},
      {{"cli_usage", "You may have hit a usage or rate limit. Open the terminal to check your plan."},
       {"rate limit", "usage limit", "quota", "insufficient credit", "credit balance", "subscription",
        "upgrade your plan", "429"}},
  };
  auto said = text::lower(output);
  if (error) said += " " + text::lower(error->text());
  for (const auto& each : classes) {
    if (std::any_of(each.signs.begin(), each.signs.end(), [&](auto sign) { return names(said, sign); })) {
      return each.error;
    }
  }
  return {"cli_error", "The assistant could not complete. Open the terminal to see what the CLI reported."};
}

}  // namespace pelora::agents
