#pragma once

#include <string_view>

namespace pelora::shell {

// What a web view is told that a file of the web application is, by the name's extension.
std::string_view webMediaTypeOf(std::string_view fileName);

}  // namespace pelora::shell
