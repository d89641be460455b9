#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace pelora::json {

// Gets a text and the name of its member; that is empty in a list, and for names themselves.
using ChangeText = std::function<std::string(const std::string& member, const std::string& text)>;

// JSON with each of its texts changed, so that it stays JSON. None for what isn't one object or list and nothing else.
std::optional<std::string> changeTexts(std::string_view text, const ChangeText& change);

}  // namespace pelora::json
