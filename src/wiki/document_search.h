#pragma once

#include <string>
#include <string_view>

namespace pelora::wiki {

// All words of more than one letter or digit, joined by OR; ASCII only. May be empty.
std::string sanitizeFTSQuery(std::string_view text);

}  // namespace pelora::wiki
