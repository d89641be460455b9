#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pelora::markup {

// How a piece of text is marked.
struct Marks {
  bool bold = false, italic = false, strike = false, code = false;
  bool written = false;  // the text is Markdown already
  std::string link;      // where it leads

  bool operator==(const Marks&) const = default;
};

struct MarkedText {
  std::string text;  // "\n" alone is a line break
  Marks marks;
};

struct LineStyle {
  bool beginsLine = true;  // nothing stands before it, so that "1." would begin a list
  bool exact = false;      // see below
};

// A paragraph's text in Markdown: it reads back as the same text with the same marks. Some marks have no
// form at their place, as one that begins with a quotation mark within a word. An exact text has tags ("<b>") for them,
// and its indentation.
std::string toMarkdownLine(const std::vector<MarkedText>& pieces, LineStyle style = {});

// An image as a piece of such a text.
std::string toMarkdownImage(std::string_view address, std::string_view description, std::string_view title);

// What encloses a piece of code: more "`" than it holds in a row.
std::string codeFence(std::string_view code, std::size_t least);

// What stands beside a run of "*" decides whether it can begin or end emphasis. Line ends are blanks.
bool canOpenEmphasis(char32_t before, char32_t after);
inline bool canCloseEmphasis(char32_t before, char32_t after) { return canOpenEmphasis(after, before); }
char32_t lastCharacter(std::string_view text);   // a blank when there is none
char32_t firstCharacter(std::string_view text);  // likewise

}  // namespace pelora::markup
