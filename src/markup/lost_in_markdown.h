#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace pelora::markup {

// What would be gone from an editor document that somebody reads as Markdown and writes back, in a few
// words for people: "2 mentions and a coloured text". Nothing when all of it returns. Spacing, ids and what
// an editor writes by default don't count.
std::optional<std::string> lostInMarkdown(std::string_view body);

}  // namespace pelora::markup
