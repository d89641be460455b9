#include "base/times.h"

#include <fmt/chrono.h>

#include <algorithm>
#include <limits>

#include "base/json.h"
#include "base/text.h"

namespace pelora {

namespace {

using Nanoseconds = std::chrono::nanoseconds;

constexpr std::int64_t second = 1'000'000'000;
constexpr std::int64_t firstSecond = -62'135'596'800, endSecond = 253'402'300'800;  // of the calendar, from 1970 on

// Takes `digits` digits and the character after them, unless that is 0.
std::optional<int> takeField(std::string_view& text, std::size_t digits, char after) {
  auto number = text.size() < digits ? std::nullopt : text::toNumber<int>(text.substr(0, digits));
  if (!number || *number < 0) return {};
  text.remove_prefix(digits);
  if (after == 0) return number;
  if (!text.starts_with(after) && !(after == 'T' && (text.starts_with('t') || text.starts_with(' ')))) return {};
  text.remove_prefix(1);
  return number;
}

std::optional<std::int64_t> takeFraction(std::string_view& text) {
  if (!text.starts_with('.')) return 0;
  text.remove_prefix(1);
  auto digits = text.substr(0, text.find_first_not_of("0123456789"));
  if (digits.empty()) return {};
  text.remove_prefix(digits.size());
  std::string nine(digits.substr(0, 9));
  nine.resize(9, '0');
  return text::toNumber<std::int64_t>(nine);
}

std::optional<std::chrono::minutes> takeOffset(std::string_view text) {
  if (text == "Z" || text == "z") return std::chrono::minutes(0);
  if (text.size() != 6 || (text[0] != '+' && text[0] != '-')) return {};
  int sign = text[0] == '-' ? -1 : 1;
  text.remove_prefix(1);
  auto hours = takeField(text, 2, ':');
  auto minutes = hours ? takeField(text, 2, 0) : std::nullopt;
  if (!minutes || *hours > 23 || *minutes > 59) return {};
  return std::chrono::minutes(sign * (*hours * 60 + *minutes));
}

}  // namespace

Time::Time(Count since) : since_(std::clamp<Count>(since, 0, Count(endSecond - firstSecond) * second - 1)) {}

Time Time::now() {
  return at(0, std::chrono::duration_cast<Nanoseconds>(std::chrono::system_clock::now().time_since_epoch()).count());
}

Time Time::at(std::int64_t seconds, std::int64_t nanoseconds) {
  return Time((Count(seconds) - firstSecond) * second + nanoseconds);
}

std::int64_t Time::seconds() const { return std::int64_t(since_ / second) + firstSecond; }
std::int64_t Time::nanoseconds() const { return std::int64_t(since_ + Count(firstSecond) * second); }

std::optional<Time> Time::parse(std::string_view text) {
  int fields[6];
  const char after[] = {'-', '-', 'T', ':', ':', 0};
  for (int i = 0; i < 6; ++i) {
    auto field = takeField(text, i == 0 ? 4 : 2, after[i]);
    if (!field) return {};
    fields[i] = *field;
  }
  auto day = std::chrono::year(fields[0]) / fields[1] / fields[2];
  auto fraction = takeFraction(text);
  auto offset = fraction ? takeOffset(text) : std::nullopt;
  if (!offset || !day.ok() || fields[3] > 23 || fields[4] > 59 || fields[5] > 60) return {};
  std::chrono::sys_seconds time = std::chrono::sys_days(day) + std::chrono::hours(fields[3]) +
                                  std::chrono::minutes(fields[4]) + std::chrono::seconds(fields[5]) - *offset;
  auto seconds = time.time_since_epoch().count();
  if (seconds < firstSecond || seconds >= endSecond) return {};
  return at(seconds, *fraction);
}

std::string Time::text() const {
  auto text = fmt::format("{:%Y-%m-%dT%H:%M:%S}", fmt::gmtime(seconds()));
  if (auto fraction = std::int64_t(since_ % second); fraction != 0) {
    text += fmt::format(".{:09}", fraction);
    text.erase(text.find_last_not_of('0') + 1);
  }
  return text + 'Z';
}

Time Time::wholeSecond() const { return Time(since_ - since_ % second); }

Nanoseconds Time::operator-(Time other) const {
  return Nanoseconds(
      std::int64_t(std::clamp<Count>(since_ - other.since_, Nanoseconds::min().count(), Nanoseconds::max().count())));
}

void Time::readJSON(json::Reader& json) {
  if (json.takeNull()) return;
  std::string text;
  json.readText(text);
  if (!json.ok()) return;
  auto time = parse(text);
  if (!time) return json.fail("a time like 2026-03-04T05:06:07Z expected");
  *this = *time;
}

void Time::writeJSON(json::Writer& json) const { json.writeText(text()); }

std::string durationText(std::chrono::nanoseconds duration) {
  auto minutes = std::chrono::floor<std::chrono::minutes>(duration).count();
  auto text = fmt::format("{}s", std::chrono::duration<double>(duration - std::chrono::minutes(minutes)).count());
  if (minutes > 0) text.insert(0, fmt::format("{}m", minutes % 60));
  if (minutes >= 60) text.insert(0, fmt::format("{}h", minutes / 60));
  return text;
}

}  // namespace pelora
