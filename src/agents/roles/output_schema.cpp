#include "agents/roles/output_schema.h"

#include <algorithm>

#include "base/json_value.h"

namespace pelora::agents {

namespace {

using json::Value;

Result<> check(const Value& schema, const Value& value, const std::string& path) {
  auto allowed = schema.find("enum");
  if (allowed != schema.end() && std::find(allowed->begin(), allowed->end(), value) == allowed->end()) {
    return fail("{} is not an allowed enum value", path);
  }
  const std::string type = schema.at("type");
  if (type != value.type_name()) {
    return fail("{} must be {} {}", path, type == "object" || type == "array" ? "an" : "a", type);
  }
  if (type == "object") {
    for (const std::string name : schema.at("required")) {
      if (!value.contains(name)) return fail("{}.{} is required", path, name);
    }
    const auto& properties = schema.at("properties");
    for (const auto& [name, member] : value.items()) {
      auto place = fmt::format("{}.{}", path, name);
      auto property = properties.find(name);
      if (property == properties.end()) return fail("{} is not allowed", place);
      TRY(check(*property, member, place));
    }
  }
  if (type == "array") {
    for (std::size_t i = 0; i < value.size(); ++i) {
      TRY(check(schema.at("items"), value[i], fmt::format("{}[{}]", path, i)));
    }
  }
  return {};
}

}  // namespace

Result<> validateLifecycleStructuredOutput(std::string_view schema, std::string_view output) {
  auto value = Value::parse(output, nullptr, false);
  if (value.is_discarded()) return fail("lifecycle runtime returned invalid JSON");
  TRY_IN("lifecycle runtime output does not match its JSON Schema", check(Value::parse(schema), value, "$"));
  return {};
}

}  // namespace pelora::agents
