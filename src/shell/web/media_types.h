#pragma once

#include <string_view>

#include "base/files.h"

namespace pelora::shell {

// What a web view is told that a file of the web application is, by the name's extension.
std::string_view webMediaTypeOf(const fs::path& file);

}  // namespace pelora::shell
