#pragma once

#include "base/json.h"

namespace pelora::json {

// The text of a member; empty when there is none, or null.
inline std::string_view memberOf(std::string_view object, std::string_view name) {
  Reader reader(object);
  std::string_view found;
  if (reader.peek() != '{') return {};
  reader.readObject([&](std::string_view member) {
    auto value = reader.skip();
    if (member == name && value != "null") found = value;
  });
  return reader.ok() ? found : std::string_view();
}

// What another program says in one place. For all that it says, or what is needed in several places, make a record.
//   auto id = json::at(reply, "turn", "id");
//   auto steps = json::at<std::vector<Step>>(update, "plan");
// Empty when nothing stands there, or something of another kind.
template <class T = std::string>
T at(std::string_view text, std::convertible_to<std::string_view> auto... path) {
  ((text = memberOf(text, path)), ...);
  return text.empty() ? T() : decode<T>(text).value_or(T());
}

}  // namespace pelora::json
