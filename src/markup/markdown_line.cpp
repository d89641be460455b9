#include "markup/markdown_line.h"

#include <re2/re2.h>

#include "base/text.h"

namespace pelora::markup {

namespace {

bool isBlank(char32_t c) { return text::isBlank(text::toText(c)); }

bool isPunctuation(char32_t c) {
  if (c < 0x80) return c > 0x20 && c != 0x7F && !std::isalnum(int(c));
  static const re2::RE2 pattern("\\p{P}");
  return re2::RE2::FullMatch(text::toText(c), pattern);
}

bool isWordPart(char32_t c) { return !isBlank(c) && !isPunctuation(c); }

bool isDelimiter(char c) { return c == '*' || c == '_' || c == '~'; }

// The marks that go on from one piece to the next. They are nested in the order of LineWriter's levels,
// so where one ends those within it do too.
Marks common(const Marks& a, const Marks& b) {
  Marks both;
  if (a.link != b.link) return both;
  both.link = a.link;
  both.bold = a.bold && b.bold;
  if (a.bold != b.bold) return both;
  both.italic = a.italic && b.italic;
  if (a.italic != b.italic) return both;
  both.strike = a.strike && b.strike;
  both.code = a.strike == b.strike && a.code && b.code;
  return both;
}

// Marks may not begin or end with a blank, so each blank between words stands alone and has only the
// marks that go on at both its sides. At the ends of the text they go, but for its indentation where that is kept.
std::vector<MarkedText> withBlanksApart(const std::vector<MarkedText>& pieces, bool keepsIndentation) {
  std::vector<MarkedText> parts;
  for (const auto& piece : pieces) {
    std::string_view all = piece.text, core = text::trim(all);
    auto start = core.empty() ? all.size() : std::size_t(core.data() - all.data());
    for (auto part : {all.substr(0, start), core, all.substr(start + core.size())}) {
      if (!part.empty()) parts.push_back({std::string(part), piece.marks});
    }
  }
  while (!parts.empty() && text::isBlank(parts.back().text)) parts.pop_back();
  auto firstWord = std::find_if(parts.begin(), parts.end(), [](auto& part) { return !text::isBlank(part.text); });
  while (keepsIndentation && firstWord != parts.begin() && (firstWord - 1)->text != "\n") --firstWord;
  parts.erase(parts.begin(), firstWord);

  const Marks none, *before = &none;
  for (auto& part : parts) {
    if (text::isBlank(part.text)) part.marks = common(part.marks, *before);
    before = &part.marks;
  }
  for (auto part = parts.rbegin(); part != parts.rend(); ++part) {
    if (text::isBlank(part->text)) part->marks = common(part->marks, *before);
    before = &part->marks;
  }

  std::vector<MarkedText> merged;
  for (auto& part : parts) {
    bool joins = !merged.empty() && merged.back().marks == part.marks && part.text != "\n";
    if (joins && merged.back().text != "\n") {
      merged.back().text += part.text;
    } else {
      merged.push_back(std::move(part));
    }
  }
  return merged;
}

bool beginsWith(re2::StringPiece text, const re2::RE2& pattern) { return re2::RE2::Consume(&text, pattern); }

// Whether "&" and `rest` would be read as one character.
bool namesCharacter(std::string_view rest) {
  static const re2::RE2 pattern("(?:#\\d{1,7}|#[xX][0-9a-fA-F]{1,6}|[A-Za-z][A-Za-z0-9]{1,47});");
  return beginsWith(rest, pattern);
}

// With a backslash before each of `signs` and each "&" that would be read as something else.
std::string escaped(std::string_view text, std::string_view signs) {
  std::string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    bool hasMeaning = signs.find(text[i]) != signs.npos || (text[i] == '&' && namesCharacter(text.substr(i + 1)));
    if (hasMeaning) result += '\\';
    if (text[i] != '\n') result += text[i];
  }
  return result;
}

std::string toMarkdownAddress(std::string_view address, bool enclosed) {
  enclosed |= address.find_first_of(" ()<>\\\n") != address.npos;
  auto written = escaped(address, "<>\\");
  return enclosed ? '<' + written + '>' : written;
}

// Whether the last line of a text is a number that can count list items.
bool endsWithNumberAlone(std::string_view text) {
  std::size_t digits = 0;
  auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  while (digits < text.size() && digits < 10 && isDigit(text[text.size() - digits - 1])) ++digits;
  text.remove_suffix(digits);
  return digits > 0 && digits < 10 && (text.empty() || text.ends_with('\n'));
}

class LineWriter {
 public:
  LineWriter(std::vector<MarkedText> pieces, LineStyle style) : pieces_(std::move(pieces)), style_(style) {
    for (std::size_t i = 0; i < pieces_.size(); ++i) encloseAddress(i);
    for (const auto& piece : pieces_) {
      marked_ |= piece.marks.bold || piece.marks.italic || piece.marks.strike;
      if (piece.marks.code || piece.marks.written) continue;
      for (char c : piece.text) delimiters_ += isDelimiter(c);
    }
  }

  std::string write(bool inBrackets = false) {
    inLink_ = inBrackets;
    write(0, pieces_.size(), Level::link);
    return std::move(out_);
  }

 private:
  // From the outermost mark to the innermost.
  enum class Level { link, bold, italic, strike, text };

  static std::string valueAt(const Marks& marks, Level level) {
    if (level == Level::link) return marks.link;
    if (level == Level::bold) return marks.bold ? "**" : "";
    if (level == Level::italic) return marks.italic ? "*" : "";
    return marks.strike ? "~~" : "";
  }

  // An address that is its own text needs no more than "<>". Marks right behind would be taken for a part of a bare
  // one.
  void encloseAddress(std::size_t index) {
    static const re2::RE2 pattern("(?i)[a-z][a-z0-9+.-]+:[^\\s<>]*");
    auto& [text, marks] = pieces_[index];
    auto isLinkAt = [&](std::size_t index) { return index < pieces_.size() && pieces_[index].marks.link == text; };
    bool isLink = marks.link == text && !isLinkAt(index - 1) && !isLinkAt(index + 1);
    bool isBare = marks.link.empty() && marks != Marks{} && text.find("://") != text.npos;
    if (marks.code || !(isLink || isBare) || !re2::RE2::FullMatch(text, pattern)) return;
    text = '<' + text + '>';
    marks.link.clear();
    marks.written = true;
  }

  void write(std::size_t begin, std::size_t end, Level level) {
    if (level == Level::text) {
      for (; begin < end; ++begin) writePiece(begin);
      return;
    }
    auto inner = Level(int(level) + 1);
    while (begin < end) {
      auto value = valueAt(pieces_[begin].marks, level);
      auto next = begin + 1;
      while (next < end && valueAt(pieces_[next].marks, level) == value) ++next;
      if (value.empty()) {
        write(begin, next, inner);
      } else if (level == Level::link) {
        writeLink(begin, next, value);
      } else {
        writeEmphasis(begin, next, inner, value);
      }
      begin = next;
    }
  }

  void writeEmphasis(std::size_t begin, std::size_t end, Level inner, std::string mark) {
    bool nested = out_.size() == openedAt_;
    auto before = nested && mark == "*" ? outside_ : lastCharacter(out_), after = characterAfter(end);
    bool holds = canOpenEmphasis(before, firstCharacterOf(begin, inner)) &&
                 canCloseEmphasis(lastCharacterOf(end - 1, inner), after);
    if (!holds) return writeTagged(begin, end, inner, mark == "**" ? 'b' : mark == "*" ? 'i' : 's');
    // Two different characters keep neighbouring marks apart, but "_" can't stand within a word.
    if (mark == "*" && !isWordPart(before) && !isWordPart(after)) mark = "_";
    if (!nested) outside_ = before;
    if (out_.size() == closedAt_ && mark == closed_) {
      out_.resize(out_.size() - mark.size());  // goes on where it has just ended
    } else {
      out_ += mark;
      openedAt_ = out_.size();
    }
    write(begin, end, inner);
    out_ += mark;
    closedAt_ = out_.size();
    closed_ = mark;
  }

  void writeTagged(std::size_t begin, std::size_t end, Level inner, char tag) {
    if (style_.exact) out_ += fmt::format("<{}>", tag);
    write(begin, end, inner);
    if (style_.exact) out_ += fmt::format("</{}>", tag);
  }

  void writeLink(std::size_t begin, std::size_t end, const std::string& address) {
    if (out_.ends_with('!')) out_.insert(out_.size() - 1, 1, '\\');  // else it is an image
    out_ += '[';
    inLink_ = true;
    write(begin, end, Level::bold);
    inLink_ = false;
    out_ += "](";
    // Some readers would take what stands right behind for a part of the address.
    auto next = characterAfter(end);
    out_ += toMarkdownAddress(address, next == '*' || isWordPart(next));
    out_ += ')';
  }

  void writePiece(std::size_t index) {
    const auto& [text, marks] = pieces_[index];
    if (text == "\n") {
      while (out_.ends_with(' ') || out_.ends_with('\t')) out_.pop_back();
      out_ += out_.ends_with('\n') ? "<br>" : "  \n";  // an empty line would end the paragraph
    } else if (marks.written) {
      out_ += text;
    } else if (marks.code) {
      writeCode(text);
    } else {
      writeText(text, index);
    }
  }

  void writeCode(std::string_view code) {
    auto fence = codeFence(code, 1);
    bool apart = code.starts_with('`') || code.ends_with('`');
    out_ += fmt::format("{0}{1}{2}{1}{0}", fence, apart ? " " : "", code);
  }

  void writeText(std::string_view text, std::size_t index) {
    if (auto sign = addressSignIn(text); sign > 0 && signBehind(index) != ' ') {
      writeText(text.substr(0, sign), index);
      out_ += '\\';
      text.remove_prefix(sign);
    }
    if (style_.exact && atLineStart() && text.find_first_of(" \t") == 0) {
      // By a reference to the first blank before a line readers take notice of all of them.
      out_ += fmt::format("&#{};", int(takeFront(text, 1)[0]));
    } else if (atLineStart()) {
      text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
      if (startsBlock(text)) out_ += '\\', out_ += takeFront(text, 1);
    }
    while (!text.empty()) {
      out_ += takeFront(text, text.find_first_of("\\`<[]&.)*_~"));
      if (text.empty()) break;
      char c = text[0];
      auto run = takeFront(text, isDelimiter(c) ? text.find_first_not_of(c) : 1);
      auto next = text.empty() ? signBehind(index) : firstCharacter(text);
      bool escape = isDelimiter(c) ? canBeEmphasis(run, next) : hasMeaning(c, text, next);
      // Readers take all that stands right behind "://" as it is.
      if (escape && out_.ends_with("://") && !out_.ends_with("\\://")) out_.insert(out_.size() - 3, "\\");
      for (char part : run) {
        if (escape) out_ += '\\';
        out_ += part;
      }
    }
  }

  // Readers find addresses in texts, by their "://", "www." or "@", and take marks right behind for a part of them.
  // Where such a sign stands in the last word; 0: nowhere.
  static std::size_t addressSignIn(std::string_view text) {
    auto begin = text.find_last_of(" \n") + 1;
    auto word = text.substr(begin);
    auto sign = std::min(word.find("://"), word.find('@', 1));  // "@Ana" is none
    if (auto www = word.find("www."); www != word.npos) sign = std::min(sign, www + 3);
    return sign == word.npos ? 0 : begin + sign;
  }

  static std::string_view takeFront(std::string_view& text, std::size_t size) {
    auto front = text.substr(0, size);
    text.remove_prefix(front.size());
    return front;
  }

  bool atLineStart() const { return style_.beginsLine && (out_.empty() || out_.ends_with('\n')); }

  // Whether the first character of a line would make it a heading, a list, a rule, part of a table or a box to check.
  static bool startsBlock(std::string_view line) {
    static const re2::RE2 pattern("\\[[ xX]\\](?:\\s|$)|#{1,6}(?:\\s|$)|[-+](?:\\s|$)|-[-|:]|=|:-|[>|*_~]");
    return beginsWith(line, pattern);
  }

  // Whether a run of one character could begin or end emphasis here and has another one to pair with.
  // Readers take "**" for a slip even where it can't.
  bool canBeEmphasis(std::string_view run, char32_t next) const {
    if (run.starts_with("**")) return true;
    if (!marked_ && delimiters_ == 1) return false;
    auto before = lastCharacter(out_);
    if (run[0] == '_' && isWordPart(before) && isWordPart(next)) return false;
    return !isBlank(before) || !isBlank(next);
  }

  // Whether `c`, with `rest` behind it, would be read as something else than itself.
  bool hasMeaning(char c, std::string_view rest, char32_t next) const {
    switch (c) {
      case '`': return true;
      case '\\': return isBlank(next) || isPunctuation(next);
      case '<': return next == '/' || next == '!' || next == '?' || (next < 0x80 && std::isalpha(int(next)));
      case '[': return inLink_;
      case ']': return inLink_ || next == '(' || next == '[' || next == ':';
      case '&': return namesCharacter(rest);
      default: return style_.beginsLine && isBlank(next) && endsWithNumberAlone(out_);  // "1." and "1)" begin a list
    }
  }

  // What the reader sees first of a piece whose marks down to `level` are open already.
  char32_t firstCharacterOf(std::size_t index, Level level) const {
    const auto& [text, marks] = pieces_[index];
    if (level <= Level::strike && marks.strike) return '~';
    return marks.code ? '`' : firstCharacter(text);
  }
  char32_t lastCharacterOf(std::size_t index, Level level) const {
    const auto& [text, marks] = pieces_[index];
    if (level <= Level::strike && marks.strike) return '~';
    return marks.code ? '`' : lastCharacter(text);
  }

  // What is written next to the end of a piece's text.
  char32_t signBehind(std::size_t index) const {
    const auto& marks = pieces_[index].marks;
    if (index + 1 == pieces_.size()) return marks == Marks{} ? ' ' : '*';
    const auto& next = pieces_[index + 1];
    if (next.marks == marks) return ' ';
    return marks.link.empty() && !next.marks.link.empty() ? '[' : '*';
  }

  // What stands after the marks that end before a piece.
  char32_t characterAfter(std::size_t index) const {
    if (index >= pieces_.size()) return inLink_ ? ']' : ' ';
    const auto& before = pieces_[index - 1].marks;
    const auto& [text, marks] = pieces_[index];
    if (before.link != marks.link && !marks.link.empty()) return '[';
    return common(before, marks) == marks && !marks.code ? firstCharacter(text) : '*';
  }

  std::vector<MarkedText> pieces_;
  const LineStyle style_;
  std::string out_;
  std::size_t openedAt_ = 0;  // where the last opening mark ends
  char32_t outside_ = ' ';    // what stands before it, and before those that it follows directly
  std::size_t closedAt_ = 0;  // where the last closing mark ends
  std::string closed_;
  bool marked_ = false, inLink_ = false;
  int delimiters_ = 0;
};

}  // namespace

std::string codeFence(std::string_view code, std::size_t least) {
  std::size_t longest = 0, run = 0;
  for (char c : code) {
    run = c == '`' ? run + 1 : 0;
    longest = std::max(longest, run);
  }
  return std::string(std::max(least, longest + 1), '`');
}

std::string toMarkdownLine(const std::vector<MarkedText>& pieces, LineStyle style) {
  return LineWriter(withBlanksApart(pieces, style.beginsLine && style.exact), style).write();
}

std::string toMarkdownImage(std::string_view address, std::string_view description, std::string_view title) {
  auto onOneLine = [](std::string_view text) {
    std::string line(text);
    std::replace_if(
        line.begin(), line.end(), [](char c) { return c >= '\t' && c <= '\r'; }, ' ');
    return line;
  };
  LineWriter writer({{onOneLine(description), {}}}, {.beginsLine = false});
  return fmt::format("![{}]({}{})", writer.write(true), toMarkdownAddress(address, false),
                     title.empty() ? "" : fmt::format(" \"{}\"", escaped(onOneLine(title), "\\\"*_~`")));
}

bool canOpenEmphasis(char32_t before, char32_t after) {
  return !isBlank(after) && (!isPunctuation(after) || isBlank(before) || isPunctuation(before));
}

char32_t firstCharacter(std::string_view text) { return text.empty() ? U' ' : text::takeCharacter(text); }

char32_t lastCharacter(std::string_view text) {
  if (text.empty()) return ' ';
  auto start = text.size() - 1;
  while (start > 0 && text.size() - start < 4 && (text[start] & 0xC0) == 0x80) --start;
  text.remove_prefix(start);
  return text::takeCharacter(text);
}

}  // namespace pelora::markup
