#pragma once

#include <fmt/format.h>

#include <string>
#include <string_view>
#include <tl/expected.hpp>
#include <type_traits>
#include <utility>

namespace pelora {

// What sort of failure an Error is, for callers that treat one sort differently. A kind is known by
// its address, so any room can define its own:
//   inline constexpr ErrorKind noModelInstalled{"no model installed"};
struct ErrorKind {
  const char* name;
};

namespace errors {
inline constexpr ErrorKind other{"other"};
inline constexpr ErrorKind cancelled{"cancelled"};
inline constexpr ErrorKind timedOut{"timed out"};
inline constexpr ErrorKind notFound{"not found"};
inline constexpr ErrorKind exists{"exists"};
inline constexpr ErrorKind denied{"denied"};
inline constexpr ErrorKind tooLarge{"too large"};
inline constexpr ErrorKind closed{"closed"};
}  // namespace errors

// Why something failed: a short lower-case text that grows its context on the way up
// ("open db: disk full") and a kind that survives it.
class Error {
 public:
  explicit Error(std::string text, const ErrorKind& kind = errors::other) : text_(std::move(text)), kind_(&kind) {}

  // The failure that the system reports as `errno`, with the kind that fits it.
  static Error ofSystem(int number);

  const std::string& text() const { return text_; }
  bool is(const ErrorKind& kind) const { return kind_ == &kind; }
  const ErrorKind& kind() const { return *kind_; }

  // The same failure, told from one level higher: "<context>: <text>".
  [[nodiscard]] Error in(std::string_view context) const {
    return Error(fmt::format("{}: {}", context, text_), *kind_);
  }

 private:
  std::string text_;
  const ErrorKind* kind_;
};

// The value, or why there is none. Who needs neither says so: `(void)call();  // the reason`.
template <class T = void>
class [[nodiscard]] Result : public tl::expected<T, Error> {
 public:
  using tl::expected<T, Error>::expected;
  Result() = default;
  Result(tl::expected<T, Error> result) : tl::expected<T, Error>(std::move(result)) {}
};

using Failure = tl::unexpected<Error>;

template <class... Values>
[[nodiscard]] Failure fail(fmt::format_string<Values...> text, Values&&... values) {
  return Failure(Error(fmt::format(text, std::forward<Values>(values)...)));
}

template <class... Values>
[[nodiscard]] Failure fail(const ErrorKind& kind, fmt::format_string<Values...> text, Values&&... values) {
  return Failure(Error(fmt::format(text, std::forward<Values>(values)...), kind));
}

[[nodiscard]] inline Failure fail(Error error) { return Failure(std::move(error)); }

namespace detail {

template <class T>
T takeValue(Result<T>&& result) {
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}

}  // namespace detail
}  // namespace pelora

// TRY(expression) is the value of a Result, or leaves the function with its error.
// TRY_IN("context", expression) does the same and puts the context before the error's text.
#define TRY(expression)                                               \
  __extension__({                                                     \
    auto tried_ = (expression);                                       \
    if (!tried_) return ::pelora::Failure(std::move(tried_).error()); \
    ::pelora::detail::takeValue(std::move(tried_));                   \
  })

#define TRY_IN(context, expression)                                    \
  __extension__({                                                      \
    auto tried_ = (expression);                                        \
    if (!tried_) return ::pelora::Failure(tried_.error().in(context)); \
    ::pelora::detail::takeValue(std::move(tried_));                    \
  })
