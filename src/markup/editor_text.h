#pragma once

#include <string>
#include <string_view>

namespace pelora::markup {

// All words of an editor document, one line for each block: what search looks through. A body that is
// no such document is taken as it is.
std::string editorText(std::string_view body);

}  // namespace pelora::markup
