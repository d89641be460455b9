#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace pelora::json {

// Gets a text and the name of its member, or of the list in which it is; that is empty for names themselves.
using ChangeText = std::function<std::string(const std::string& member, const std::string& text)>;

// JSON with each of its texts changed, so that it stays JSON. None for what isn't one object or list and nothing else.
std::optional<std::string> changeTexts(std::string_view text, const ChangeText& change);

}  // namespace pelora::json
