#include "agents/roles/output_schema.h"

#include <algorithm>

#include "base/json_value.h"

namespace pelora::agents {

namespace {

using json::Value;

Result<> walkLifecycleSchemaDefinition(const Value& node) {
  if (!node.is_object()) return fail("schema node is not an object");
  for (const auto& [keyword, value] : node.items()) {
    if (keyword == "type") {
      if (!value.is_string()) return fail("schema type is not a string");
    } else if (keyword == "required") {
      if (!value.is_array()) return fail("schema required is not an array");
      bool areNames = std::all_of(value.begin(), value.end(), [](const auto& name) { return name.is_string(); });
      if (!areNames) return fail("schema required entry is not a string");
    } else if (keyword == "additionalProperties") {
      if (!value.is_boolean()) return fail("schema additionalProperties is not a boolean");
    } else if (keyword == "enum") {
      if (!value.is_array()) return fail("schema enum is not an array");
    } else if (keyword == "properties") {
      if (!value.is_object()) return fail("schema properties is not an object");
      for (const auto& property : value) TRY(walkLifecycleSchemaDefinition(property));
    } else if (keyword == "items") {
      TRY(walkLifecycleSchemaDefinition(value));
    } else {
      return fail("schema keyword {} is unsupported", text::quote(keyword));
    }
  }
  return {};
}

Result<Value> schemaOf(std::string_view text) {
  auto schema = Value::parse(text, nullptr, false);
  if (schema.is_discarded()) return fail("it is no JSON");
  TRY(walkLifecycleSchemaDefinition(schema));
  return schema;
}

struct Type {
  std::string_view name, article;
  bool (Value::*fits)() const noexcept;
};
constexpr Type types[] = {
    {"object", "an", &Value::is_object},  {"array", "an", &Value::is_array},
    {"string", "a", &Value::is_string},   {"number", "a", &Value::is_number},
    {"boolean", "a", &Value::is_boolean}, {"integer", "an", &Value::is_number_integer},
};

// "1" and 1 are the same, as models don't always keep them apart.
bool isSame(const Value& value, const Value& allowed) {
  auto plain = [](const Value& one) { return one.is_string() ? one.get<std::string>() : one.dump(); };
  return !value.is_structured() && plain(value) == plain(allowed);
}

Result<> validateLifecycleSchemaValue(const Value& node, const Value& value, const std::string& path);

Result<> validateMembers(const Value& node, const Value& object, const std::string& path) {
  for (const auto& name : node.value("required", std::vector<std::string>())) {
    if (!object.contains(name)) return fail("{}.{} is required", path, name);
  }
  const auto properties = node.value("properties", Value::object());
  bool allowsOthers = node.value("additionalProperties", true);
  for (const auto& [name, member] : object.items()) {
    auto place = fmt::format("{}.{}", path, name);
    if (auto property = properties.find(name); property != properties.end()) {
      TRY(validateLifecycleSchemaValue(*property, member, place));
    } else if (!allowsOthers) {
      return fail("{} is not allowed", place);
    }
  }
  return {};
}

Result<> validateLifecycleSchemaValue(const Value& node, const Value& value, const std::string& path) {
  if (auto allowed = node.find("enum"); allowed != node.end()) {
    auto isValue = [&](const Value& one) { return isSame(value, one); };
    if (std::none_of(allowed->begin(), allowed->end(), isValue)) return fail("{} is not an allowed enum value", path);
  }
  auto name = node.value("type", std::string());
  if (name.empty()) return {};
  auto type = std::find_if(std::begin(types), std::end(types), [&](const auto& each) { return each.name == name; });
  if (type == std::end(types)) return fail("schema type {} is unsupported", text::quote(name));
  if (!(value.*type->fits)()) return fail("{} must be {} {}", path, type->article, name);
  if (value.is_object()) return validateMembers(node, value, path);
  if (!value.is_array()) return {};
  if (!node.contains("items")) return fail("array schema requires items");
  for (std::size_t index = 0; index < value.size(); ++index) {
    TRY(validateLifecycleSchemaValue(node["items"], value[index], fmt::format("{}[{}]", path, index)));
  }
  return {};
}

}  // namespace

Result<> validateLifecycleSchemaDefinition(std::string_view schema) {
  TRY(schemaOf(schema));
  return {};
}

Result<> validateLifecycleStructuredOutput(std::string_view schema, std::string_view output) {
  auto value = Value::parse(output, nullptr, false);
  if (value.is_discarded()) return fail("lifecycle runtime returned invalid JSON");
  auto node = TRY_IN("decode lifecycle response schema", schemaOf(schema));
  TRY_IN("lifecycle runtime output does not match its JSON Schema", validateLifecycleSchemaValue(node, value, "$"));
  return {};
}

}  // namespace pelora::agents
