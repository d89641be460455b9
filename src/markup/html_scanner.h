#pragma once

#include <string_view>
#include <vector>

namespace pelora::markup {

struct HTMLAttribute {
  std::string_view name, value;
};

// Cuts a web page into tags and the text between them, as browsers do: nothing is an error.
class HTMLScanner {
 public:
  struct Token {
    enum Type { words, startTag, endTag } type;
    std::string_view text;  // or the element's name
    std::vector<HTMLAttribute> attributes;
    bool closed;  // as in "<br/>"
  };

  explicit HTMLScanner(std::string_view page) : rest_(page) {}

  // False at the end of the page. All views are into it, with characters still named as they were.
  bool next(Token& token);

  // The content of an element that has just begun and holds no others, as a script. Its end tag follows.
  std::string_view rawText(std::string_view element);

 private:
  bool readTag(Token& token);
  HTMLAttribute readAttribute();
  void skipComment();

  std::string_view take(std::size_t size);
  std::string_view takeUntil(const char* characters) { return take(rest_.find_first_of(characters)); }
  void skipSpace();

  std::string_view rest_;
};

}  // namespace pelora::markup
