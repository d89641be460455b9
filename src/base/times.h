#pragma once

#include <chrono>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace pelora {

namespace json {
class Reader;
class Writer;
}  // namespace json

// A moment in the years 1 to 9999, to the nanosecond. A new one is unset: false, earlier than any
// other, and "0001-01-01T00:00:00Z" when written. Records take it as a member, statements as a value.
class Time {
 public:
  constexpr Time() = default;
  static Time now();

  // Counted from the start of 1970.
  static Time at(std::int64_t seconds, std::int64_t nanoseconds = 0);
  std::int64_t seconds() const;
  std::int64_t nanoseconds() const;  // wraps around outside the years 1678 to 2262

  // Any RFC 3339 time, with a fraction and an offset.
  static std::optional<Time> parse(std::string_view text);

  // "2026-03-04T05:06:07.5Z". The fraction is left out when it is 0. Such texts sort as the times do,
  // but for those within the same second.
  std::string text() const;

  Time wholeSecond() const;

  explicit operator bool() const { return since_ != 0; }
  auto operator<=>(const Time&) const = default;

  // Stop at the ends of the calendar, and the last one at the 292 years that a duration can hold.
  Time operator+(std::chrono::nanoseconds duration) const { return Time(since_ + duration.count()); }
  Time operator-(std::chrono::nanoseconds duration) const { return Time(since_ - duration.count()); }
  std::chrono::nanoseconds operator-(Time other) const;

  void readJSON(json::Reader& json);
  void writeJSON(json::Writer& json) const;

 private:
  __extension__ using Count = __int128;
  explicit Time(Count since);

  Count since_ = 0;  // nanoseconds from the start of the year 1
};

// "2h0m0s", "1m0s", "1.5s"
std::string durationText(std::chrono::nanoseconds duration);

}  // namespace pelora
