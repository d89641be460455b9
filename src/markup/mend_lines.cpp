#include "markup/mend_lines.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/text.h"
#include "markup/markdown_line.h"
#include "markup/markdown_reader.h"
#include "markup/text_edits.h"

namespace pelora::markup {

namespace {

// "**" or "***", by its place in the source.
struct Mark {
  std::size_t begin, end;
};

bool isGap(char32_t c) { return c == ' ' || c == '\t' || c == '\n'; }

// Goes through the paragraphs of a source and notes what is to be changed in it.
class LineMender {
 public:
  explicit LineMender(std::string_view source) : source_(source), read_(withoutMarks(source)) {}

  std::string mended() {
    readMarkdown(read_, *this);
    keepLines();
    return edited(source_, std::move(edits_));
  }

  void enterBlock(MD_BLOCKTYPE, void*) { mendBlock(); }
  void leaveBlock(MD_BLOCKTYPE) { mendBlock(); }
  void enterSpan(MD_SPANTYPE type, void* detail) {
    if (type != MD_SPAN_IMG) return;  // which may have no text
    const auto& address = static_cast<MD_SPAN_IMG_DETAIL*>(detail)->src;
    lastEnd_ = placeIn(read_, {address.text, address.size}).value_or(lastEnd_);
  }
  void leaveSpan(MD_SPANTYPE) {}

  void text(MD_TEXTTYPE type, std::string_view text) {
    if (type == MD_TEXT_SOFTBR) lineEnds_.push_back(source_.find_first_of("\r\n", lastEnd_));
    auto offset = placeIn(read_, text);
    if (!offset) return;
    lastEnd_ = *offset + text.size();
    if (blockEnd_ == 0) blockBegin_ = *offset;
    blockEnd_ = *offset + text.size();
    if (type != MD_TEXT_NORMAL) return;
    for (auto begin = text.find(letter); begin != text.npos; begin = text.find(letter, begin)) {
      auto end = std::min(text.find_first_not_of(letter, begin), text.size());
      marks_.push_back({*offset + begin, *offset + end});
      begin = end;
    }
  }

 private:
  // The parser gets a letter for each "*" of a mark: it would take the second "**" of "**A (b)**と**C**" for a
  // beginning, as a bracket stands before it and no blank behind it.
  static constexpr char letter = '\1';
  static std::string withoutMarks(std::string_view source) {
    static const RE2 found(R"((?m)^[ \t>+-]*\*{3}[ \t\r]*$|\\.|\*{4,}|(\*{2,3}))");  // not a rule, nor "PIN: ****"
    std::string text(source);
    re2::StringPiece rest(source.data(), source.size()), mark;
    while (RE2::FindAndConsume(&rest, found, &mark)) {
      if (!mark.empty()) text.replace(mark.data() - source.data(), mark.size(), mark.size(), letter);
    }
    return text;
  }

  char32_t before(std::size_t offset) const { return lastCharacter(source_.substr(0, offset)); }
  char32_t after(std::size_t offset) const { return firstCharacter(source_.substr(offset)); }

  bool isAtEdge(const Mark& mark) const { return mark.begin == blockBegin_ || mark.end == blockEnd_; }

  // Chinese and Japanese have no blanks between words: nobody fills their lines.
  static bool hasBlanks(char32_t c) { return c < U'\u3000' || (c >= U'\uAC00' && c < U'\uFF00'); }

  // The next word had no room, or might have had none.
  bool isLong(std::size_t end) const {
    constexpr std::size_t narrowest = 60;  // bytes
    const auto next = source_.substr(std::min(source_.find_first_not_of("> \t\r\n", end), source_.size()));
    const auto size = end - (source_.substr(0, end).rfind('\n') + 1);
    const auto wanted = size + 1 + std::min(next.find_first_of(" \t\r\n"), next.size());
    return wanted > narrowest && hasBlanks(before(end)) && hasBlanks(firstCharacter(next));
  }

  // Lines end where they are meant to, as in addresses. Only in a paragraph that was filled the long ones go on: most
  // are long there, and one begins within a sentence. Where there is only one line end, the other paragraphs tell.
  void keepLines() {
    static const RE2 smallWord(R"([> \t\r\n]*\p{Ll}(?: |\pL+[^\pL:]))");  // not "v2.4" or "url: "
    auto goesOn = [&](std::size_t end) {
      re2::StringPiece next(source_.data() + end, source_.size() - end);
      return RE2::Consume(&next, smallWord);
    };
    auto isFilled = [&](const auto& ends) {
      const auto longEnds = std::ranges::count_if(ends, [&](auto end) { return isLong(end); });
      return longEnds * 2 > std::ssize(ends) && std::ranges::any_of(ends, goesOn);
    };
    bool isPageFilled = std::ranges::any_of(paragraphs_, isFilled);
    for (const auto& ends : paragraphs_) {
      bool joins = ends.size() == 1 ? isPageFilled : isFilled(ends);
      for (auto end : ends) {
        if (!joins || !isLong(end)) edits_.push_back({end, 0, "  "});
      }
    }
  }

  // A mark right behind a word ends what the last one, right before a word, has begun. Those left over make pairs, too.
  void mendBlock() {
    std::vector<Mark> open;
    for (const auto& mark : marks_) {
      bool begins = !isGap(after(mark.end)), ends = !isGap(before(mark.begin));
      if (ends && !open.empty() && !isGap(after(open.back().end))) {
        mendPair(open.back(), mark);
        open.pop_back();
      } else if (begins || ends || isAtEdge(mark)) {  // not "2 ** 8"
        open.push_back(mark);
      }
    }
    for (std::size_t i = 1; i < open.size(); i += 2) mendPair(open[i - 1], open[i]);
    if (open.size() % 2 == 1 && isAtEdge(open.back())) remove(open.back());
    marks_.clear();
    blockEnd_ = 0;
    if (!lineEnds_.empty()) paragraphs_.push_back(std::exchange(lineEnds_, {}));
  }

  void remove(const Mark& mark) { edits_.push_back({mark.begin, mark.end - mark.begin, ""}); }

  // Moves both marks inwards over blanks. Where they don't hold there either, tags do.
  void mendPair(const Mark& opener, const Mark& closer) {
    constexpr std::size_t longest = 900;  // readers take a tag for one only where it ends soon
    auto all = source_.substr(opener.end, closer.begin - opener.end), words = text::trim(all);
    std::size_t begin = words.data() - source_.data(), end = begin + words.size();
    bool holds = canOpenEmphasis(begin > opener.end ? ' ' : before(opener.begin), firstCharacter(words)) &&
                 canCloseEmphasis(lastCharacter(words), end < closer.begin ? ' ' : after(closer.end));
    if (holds && words.size() == all.size()) return;
    remove(opener);
    remove(closer);
    if (words.empty() || (!holds && words.size() > longest)) return;
    edits_.push_back({begin, 0, holds ? "**" : "<b>"});
    edits_.push_back({end, 0, holds ? "**" : "</b>"});
  }

  const std::string_view source_;
  const std::string read_;  // what the parser gets, place by place
  std::vector<Mark> marks_;
  std::vector<Edit> edits_;
  std::size_t blockBegin_ = 0, blockEnd_ = 0, lastEnd_ = 0;  // of texts
  std::vector<std::size_t> lineEnds_;                        // within the paragraph
  std::vector<std::vector<std::size_t>> paragraphs_;         // the line ends of each
};

}  // namespace

std::string mendLines(std::string_view markdown) { return LineMender(markdown).mended(); }

}  // namespace pelora::markup
