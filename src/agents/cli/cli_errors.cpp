#include "agents/cli/cli_errors.h"

#include <re2/re2.h>

#include <algorithm>
#include <cctype>
#include <map>

#include "base/text.h"
#include "bridge/cloud.h"

namespace pelora::agents {

namespace {

// Whether an error is about a network or a service that is away for a while: in words of http::fetch(), curl, git, the
// service, a container engine or an agent.
bool speaksOfTrouble(std::string_view error) {
  static const RE2 words(
      "(?i)timed out|timeout|took too long|fell silent|no answer in time|hasn't answered|deadline exceeded|"
      "(?:can't|cannot|couldn't|unable to|failed to) connect|can't be reached|host not found|no such host|"
      "could not resolve|no route to host|network is unreachable|"
      "connection (?:refused|reset|failed|lost|broke|closed (?:by|in|without))|"
      "broken pipe|stream disconnected|hung up unexpectedly|empty reply from server|(?:unexpected|early) eof|"
      "malformed response|tls handshake|non-properly terminated|error in the pull function|ssl_error_syscall|"
      "temporar(?:y error|ily unavailable)|service unavailable|bad gateway|"
      "(?:http|api error:|returned error:) 5\\d\\d");
  return RE2::PartialMatch(error, words);
}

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
       {"rate limit", "usage limit", "hit your", "quota", "insufficient credit", "credit balance", "subscription",
        "upgrade your plan", "429"}},
  };
  auto said = text::lower(output);
  if (error) said += " " + text::lower(error->text());
  for (const auto& each : classes) {
    if (saysOneOf(said, each.signs)) return each.error;
  }
  return {"cli_error", "The assistant could not complete. Open the terminal to see what the CLI reported."};
}

std::string_view rateLimitSignal(std::string_view error) {
  auto text = text::lower(error);
  if (saysOneOf(text, {"rate limit", "rate_limit", "rate-limit", "429", "too many requests"})) return "rate limit";
  if (saysOneOf(text, {"quota", "usage limit", "hit your", "insufficient_quota", "out of credit", "billing"})) {
    return "quota";
  }
  return saysOneOf(text, {"overloaded", "529", "503", "capacity"}) ? "overloaded" : "";
}

Error withKindOfWords(Error error) {
  bool passes = speaksOfTrouble(error.text()) || !rateLimitSignal(error.text()).empty();
  return passes && !mayPass(error) ? Error(error.text(), errors::unavailable) : error;
}

Duration pauseIn(std::string_view error, Time now) {
  static const RE2 pause("(?i)(?:again|retry) (?:in|after) (\\d{1,6})(?:\\.\\d+)? ?(ms|s|m|h|d)");
  static const std::map<std::string, Duration, std::less<>> units = {
      {"ms", 1ms}, {"s", 1s}, {"m", 1min}, {"h", 1h}, {"d", 24h}};
  std::int64_t count = 0;
  std::string unit;
  if (RE2::PartialMatch(error, pause, &count, &unit)) return count * units.at(text::lower(unit));

  static const RE2 timeOfDay("(?i)(?:again at|resets) (\\d{1,2}(?::\\d\\d)? ?[ap]m)");
  std::string named;
  std::tm wanted{}, local{};
  bool isNamed = RE2::PartialMatch(error, timeOfDay, &named) &&
                 (::strptime(named.c_str(), "%I:%M %p", &wanted) || ::strptime(named.c_str(), "%I %p", &wanted));
  if (!isNamed) return 0s;
  auto seconds = now.seconds();
  ::tzset();  // the zone may be another one by now
  ::localtime_r(&seconds, &local);
  constexpr int day = 24 * 60;
  auto minutes = (60 * (wanted.tm_hour - local.tm_hour) + wanted.tm_min - local.tm_min + day) % day;
  return (minutes + 1) * 1min - local.tm_sec * 1s;  // in that minute the limit may still hold
}

}  // namespace pelora::agents
