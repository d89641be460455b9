#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace pelora::markup {

// An editor document that somebody has read as Markdown and written back. What he left alone is as it was, to the
// letter, and what he changed keeps what Markdown can't say of it: mentions, widths, colours, boxes around it.
struct EditedDocument {
  std::string body;
  std::optional<std::string> lost;  // the beginning of what would lose its layout, as it has no place any more
};
// Blocks that are `leaving` as a whole may lose their layout.
EditedDocument editDocument(std::string_view body, std::string_view markdown, std::string_view leaving = {});

// Without signs and blanks: a table, for one, can be drawn in several ways.
std::string lettersOf(std::string_view text);

}  // namespace pelora::markup
