#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>

// The names that an enumeration has in JSON and elsewhere outside. They stand in one table beside it, in its order:
//
//   enum class RunState { running, done };
//   constexpr auto namesOf(RunState) { return names("running", "done"); }
//
namespace pelora {

constexpr auto names(auto... names) { return std::array<std::string_view, sizeof...(names)>{names...}; }

namespace detail {

// Compilers write a value without an enumerator as a cast: "(RunState)2".
template <auto value>
constexpr bool isEnumerator() {
  return std::string_view(__PRETTY_FUNCTION__).find("value = (") == std::string_view::npos;
}

}  // namespace detail

template <class Enum>
constexpr std::string_view nameOf(Enum value) {
  constexpr auto names = namesOf(Enum());
  static_assert(!detail::isEnumerator<Enum(names.size())>(), "each enumerator needs a name");
  return names[std::size_t(value)];
}

template <class Enum>
constexpr std::optional<Enum> withName(std::string_view name) {
  constexpr auto names = namesOf(Enum());
  auto found = std::find(names.begin(), names.end(), name);
  return found == names.end() ? std::nullopt : std::optional(Enum(found - names.begin()));
}

}  // namespace pelora
