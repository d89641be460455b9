#include "base/json_texts.h"

#include "base/json_value.h"

namespace pelora::json {

namespace {

Value changed(const Value& value, const std::string& member, const ChangeText& change) {
  if (value.is_string()) return change(member, value.get<std::string>());
  if (!value.is_structured()) return value;
  Value result(value.type());
  if (value.is_array()) {
    for (const auto& part : value) result.push_back(changed(part, member, change));
    return result;
  }
  for (const auto& [name, part] : value.items()) {
    auto shown = change({}, name);
    while (result.contains(shown)) shown += '_';  // two paths may look alike now
    result[shown] = changed(part, name, change);
  }
  return result;
}

}  // namespace

std::optional<std::string> changeTexts(std::string_view text, const ChangeText& change) {
  Reader reader(text);
  if (auto first = reader.peek(); first != '{' && first != '[') return {};
  reader.skip();
  if (!reader.finish() || reader.peek() != 0) return {};
  auto value = decode<Value>(text);
  if (!value) return {};
  auto result = changed(*value, {}, change);
  return result == *value ? std::string(text) : encode(result);
}

}  // namespace pelora::json
