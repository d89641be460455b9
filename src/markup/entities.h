#pragma once

#include <string>
#include <string_view>

namespace pelora::markup {

// A text with the characters that stand in it by name or number, as "&eacute;" and "&#233;". What names
// nothing stays. Like browsers this minds no ";" that is missing behind the older names; in an
// attribute, which may be an address with parameters, only where no more follows.
std::string decodeEntities(std::string_view text, bool inAttribute = false);

}  // namespace pelora::markup
