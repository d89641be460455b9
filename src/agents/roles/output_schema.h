#pragma once

#include <string_view>

#include "base/result.h"

// The part of JSON Schema that answers of models are checked with: "type" (but for "null"), "required", "properties",
// "additionalProperties" (true or false), "items" and "enum". Nothing is checked in a value without a "type" but
// "enum".
namespace pelora::agents {

// Fails for a schema that uses anything else.
Result<> validateLifecycleSchemaDefinition(std::string_view schema);

// `output` must be JSON and nothing else.
Result<> validateLifecycleStructuredOutput(std::string_view schema, std::string_view output);

}  // namespace pelora::agents
