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
EditedDocument editDocument(std::string_view body, std::string_view markdown);

}  // namespace pelora::markup
