#pragma once

#include <string_view>

#include "base/result.h"

namespace pelora::agents {

// Whether a model has answered with JSON, and nothing else, as it was asked to. `schema` is a JSON Schema as roles have
// them: each value has a "type" of "object", "array", "string" or "boolean", and may have an "enum". Objects list what
// is "required", and have no other members than their "properties".
Result<> validateLifecycleStructuredOutput(std::string_view schema, std::string_view output);

}  // namespace pelora::agents
