#include "agents/adapters/claude/claude_words.h"

#include "base/text.h"

namespace pelora::agents::claude {

namespace {

struct Meaning {
  std::string_view word, meaning;
};

constexpr Meaning statuses[] = {
    {"starting", "running"},      {"initialized", "running"}, {"running", "running"},     {"busy", "running"},
    {"pending", "waiting"},       {"waiting", "waiting"},     {"completed", "completed"}, {"success", "completed"},
    {"idle", "completed"},        {"failed", "failed"},       {"error", "failed"},        {"cancelled", "cancelled"},
    {"interrupted", "cancelled"},
};

constexpr std::string_view toolStatuses[] = {"pending", "running", "completed", "failed", "cancelled", "denied"};

constexpr std::string_view codes[] = {
    "max_turns",
    "max_budget",
    "overloaded",
    "rate_limit",
    "server_error",
    "billing_error",
    "invalid_request",
    "model_not_found",
    "max_output_tokens",
    "authentication_failed",
    "oauth_org_not_allowed",
};

constexpr std::string_view signInRequired = "Claude authentication is required";
constexpr std::string_view rateLimited = "Claude is temporarily rate limited";

constexpr Meaning errorTexts[] = {
    {"max_turns", "Claude reached the configured turn limit"},
    {"max_budget", "Claude reached the configured budget limit"},
    {"overloaded", "Claude is temporarily overloaded"},
    {"rate_limit", rateLimited},
    {"billing_error", "Claude billing access is unavailable"},
    {"model_not_found", "The selected Claude model is unavailable"},
    {"authentication_failed", signInRequired},
    {"oauth_org_not_allowed", signInRequired},
};

std::string normal(std::string_view word) { return text::lower(text::trim(word)); }

std::string_view look(std::string_view word, const auto& meanings, std::string_view otherwise) {
  auto wanted = normal(word);
  for (const auto& [known, meaning] : meanings) {
    if (known == wanted) return meaning;
  }
  return otherwise;
}

std::string knownOr(std::string_view word, const auto& known, std::string_view otherwise) {
  auto wanted = normal(word);
  return text::isOneOf(wanted, known) ? wanted : std::string(otherwise);
}

}  // namespace

std::string_view canonicalStatus(std::string_view status) { return look(status, statuses, ""); }

std::string safeStatus(std::string_view status) { return knownOr(status, toolStatuses, ""); }

std::string safeCode(std::string_view code) { return knownOr(code, codes, "provider"); }

std::string_view providerError(std::string_view code, std::string_view words) {
  auto known = look(code, errorTexts, "Claude execution failed");
  return words.empty() || known == signInRequired ? known : words;  // claude has people sign in by a command of its own
}

Error sanitizeError(const Error& error) {
  if (error.is(errors::cancelled) || error.is(errors::timedOut)) return error;
  auto text = text::lower(error.text());
  auto says = [&](std::string_view word) { return text.find(word) != text.npos; };
  auto shown = says("auth") ? signInRequired : says("rate limit") ? rateLimited : "Claude request failed";
  return Error(std::string(shown), error.kind());
}

}  // namespace pelora::agents::claude
