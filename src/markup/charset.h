#pragma once

#include <string>
#include <string_view>

namespace pelora::markup {

// The text of a web page in UTF-8. `contentType` is the header that came with it; a page may also name
// its character set itself. What can't be read becomes U+FFFD.
std::string toUTF8(std::string_view page, std::string_view contentType);

}  // namespace pelora::markup
