#pragma once

#include <string>
#include <string_view>

// Texts at the length that a model is shown, or the service takes. Their end tells more than their beginning.
namespace pelora::agents {

// The last `count` characters of a text that is longer, behind a line that says so where there is room.
std::string clampRunes(std::string_view text, std::size_t count);

// The last lines, or what stands in the place of an empty text.
std::string tailOr(std::string_view text, std::size_t lines, std::string_view otherwise);

}  // namespace pelora::agents
