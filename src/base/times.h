#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace pelora {

using WallTime = std::chrono::system_clock::time_point;

// "2026-03-04T05:06:07Z": how every stored time is written. The fraction is left out when it is 0.
std::string toText(WallTime time);

// Any RFC 3339 time, with a fraction and an offset.
std::optional<WallTime> toTime(std::string_view text);

}  // namespace pelora
