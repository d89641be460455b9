#pragma once

#include <tuple>

#include "base/json.h"

namespace pelora::json {

// What object() gives.
template <class... Parts>
struct Object {
  std::tuple<const Parts&...> parts;

  void members(auto&& json) {
    std::apply([&](const auto&... parts) { list(json, parts...); }, parts);
  }

 private:
  static const auto& plain(const auto& value) { return value; }
  static std::string_view plain(const char* text) { return text; }

  static void list(auto&) {}
  static void list(auto& json, std::string_view name, const auto& value, const auto&... rest) {
    json(name, plain(value));
    list(json, rest...);
  }
  static void list(auto& json, std::string_view name, const auto& value, Presence presence, const auto&... rest) {
    json(name, plain(value), presence);
    list(json, rest...);
  }
};

// A record that is only written, and in one place: json::object("stopped", true, "why", why, json::OmitEmpty). It has
// no values of its own, so it is for the statement at hand.
template <class... Parts>
Object<Parts...> object(const Parts&... parts) {
  return {{parts...}};
}

}  // namespace pelora::json
