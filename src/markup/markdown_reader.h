#pragma once

#include <md4c.h>

#include <functional>
#include <optional>
#include <string_view>

namespace pelora::markup {

// HTML has no meaning in a document: tags come as MD_TEXT_HTML, one at a time.
inline constexpr unsigned markdownDialect =
    MD_FLAG_TABLES | MD_FLAG_STRIKETHROUGH | MD_FLAG_PERMISSIVEAUTOLINKS | MD_FLAG_NOHTMLBLOCKS;

// Reads Markdown and calls the reader's enterBlock, leaveBlock, enterSpan, leaveSpan and text.
template <class Reader>
void readMarkdown(std::string_view markdown, Reader& reader, unsigned dialect = markdownDialect) {
  MD_PARSER parser{};
  parser.flags = dialect;
  parser.enter_block = [](MD_BLOCKTYPE type, void* detail, void* self) {
    static_cast<Reader*>(self)->enterBlock(type, detail);
    return 0;
  };
  parser.leave_block = [](MD_BLOCKTYPE type, void*, void* self) {
    static_cast<Reader*>(self)->leaveBlock(type);
    return 0;
  };
  parser.enter_span = [](MD_SPANTYPE type, void* detail, void* self) {
    static_cast<Reader*>(self)->enterSpan(type, detail);
    return 0;
  };
  parser.leave_span = [](MD_SPANTYPE type, void*, void* self) {
    static_cast<Reader*>(self)->leaveSpan(type);
    return 0;
  };
  parser.text = [](MD_TEXTTYPE type, const char* text, MD_SIZE size, void* self) {
    static_cast<Reader*>(self)->text(type, std::string_view(text, size));
    return 0;
  };
  ::md_parse(markdown.data(), MD_SIZE(markdown.size()), &parser, &reader);
}

// Where a text that a reader is given stands in the source. Nowhere, when it is one of the parser's own: a line break
// or the blanks in place of a tab.
inline std::optional<std::size_t> placeIn(std::string_view source, std::string_view text) {
  std::less<const char*> isBefore;
  if (isBefore(text.data(), source.data()) || !isBefore(text.data(), source.data() + source.size())) return {};
  return text.data() - source.data();
}

}  // namespace pelora::markup
