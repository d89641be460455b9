#include "agents/cli/cli_errors.h"

#include <algorithm>
#include <cctype>

#include "base/text.h"

namespace pelora::agents {

namespace {

bool says(std::string_view text, std::string_view sign) {
  auto isDigit = [](char c) { return std::isdigit(static_cast<unsigned char>(c)) != 0; };
  auto isJoined = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) != 0; };
  for (auto at = text.find(sign); at != text.npos; at = text.find(sign, at + 1)) {
    auto end = at + sign.size();
    bool isPart =
        (at > 0 && (isJoined(text[at - 1]) || text[at - 1] == '.')) || (end < text.size() && isJoined(text[end]));
    if (!isDigit(sign.front()) || !isPart) return true;
  }
  return false;
}

}  // namespace

bool saysOneOf(std::string_view text, const std::vector<std::string_view>& signs) {
  return std::ranges::any_of(signs, [&](auto sign) { return says(text, sign); });
}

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
    if (saysOneOf(said, each.signs)) return each.error;
  }
  return {"cli_error", "The assistant could not complete. Open the terminal to see what the CLI reported."};
}

}  // namespace pelora::agents
