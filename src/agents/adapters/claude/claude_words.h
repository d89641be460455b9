#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

// What claude's words mean to the runtime and to people.
namespace pelora::agents::claude {

// "running", "waiting", "completed", "failed", "cancelled", or empty for any other status.
std::string_view canonicalStatus(std::string_view status);

// A tool's status, or empty when it isn't a known one.
std::string safeStatus(std::string_view status);

// Why a turn failed: one of the known codes, or "provider"; and what to tell people. `words` are claude's own, which
// say more, such as how long a limit holds. They may be empty.
std::string safeCode(std::string_view code);
std::string_view providerError(std::string_view code, std::string_view words);

// An error of the helper as people may see it. The end of a context passes as it is.
Error sanitizeError(const Error& error);

template <class T>
Result<T> sanitized(Result<T> result) {
  if (!result) return fail(sanitizeError(result.error()));
  return result;
}

}  // namespace pelora::agents::claude
