#include "base/times.h"

#include <fmt/chrono.h>

#include "base/text.h"

namespace pelora {

namespace {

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

std::optional<std::chrono::nanoseconds> takeFraction(std::string_view& text) {
  if (!text.starts_with('.')) return std::chrono::nanoseconds(0);
  text.remove_prefix(1);
  auto digits = text.substr(0, text.find_first_not_of("0123456789"));
  if (digits.empty()) return {};
  text.remove_prefix(digits.size());
  std::string nine(digits.substr(0, 9));
  nine.resize(9, '0');
  return std::chrono::nanoseconds(*text::toNumber<int>(nine));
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

std::string toText(WallTime time) {
  auto seconds = std::chrono::floor<std::chrono::seconds>(time);
  auto fraction = std::chrono::duration_cast<std::chrono::nanoseconds>(time - seconds).count();
  auto text = fmt::format("{:%Y-%m-%dT%H:%M:%S}", fmt::gmtime(std::chrono::system_clock::to_time_t(seconds)));
  if (fraction != 0) {
    text += fmt::format(".{:09}", fraction);
    text.erase(text.find_last_not_of('0') + 1);
  }
  return text + 'Z';
}

std::optional<WallTime> toTime(std::string_view text) {
  using namespace std::chrono;
  int fields[6];
  const char after[] = {'-', '-', 'T', ':', ':', 0};
  for (int i = 0; i < 6; ++i) {
    auto field = takeField(text, i == 0 ? 4 : 2, after[i]);
    if (!field) return {};
    fields[i] = *field;
  }
  auto day = year(fields[0]) / fields[1] / fields[2];
  auto fraction = takeFraction(text);
  auto offset = fraction ? takeOffset(text) : std::nullopt;
  if (!offset || !day.ok() || fields[3] > 23 || fields[4] > 59 || fields[5] > 60) return {};
  auto time = sys_days(day) + hours(fields[3]) + minutes(fields[4]) + seconds(fields[5]) + *fraction - *offset;
  return time_point_cast<WallTime::duration>(time);
}

}  // namespace pelora
