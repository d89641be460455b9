#include "markup/mend_markdown.h"

#include <re2/re2.h>

#include <algorithm>
#include <set>
#include <utility>
#include <vector>

#include "base/text.h"
#include "markup/markdown_line.h"
#include "markup/markdown_reader.h"

namespace pelora::markup {

namespace {

// "**" or "***", by its place in the source.
struct Mark {
  std::size_t begin, end;
};

struct Edit {
  std::size_t offset, removed;
  std::string_view inserted;
};

std::string edited(std::string_view source, std::vector<Edit> edits) {
  auto place = [](const Edit& edit) { return std::pair(edit.offset, edit.removed); };  // what is put in comes first
  std::stable_sort(edits.begin(), edits.end(), [&](auto& a, auto& b) { return place(a) < place(b); });
  std::string result;
  std::size_t copied = 0;
  for (const auto& edit : edits) {
    result += source.substr(copied, edit.offset - copied);
    result += edit.inserted;
    copied = edit.offset + edit.removed;
  }
  return result += source.substr(copied);
}

bool isContainer(MD_BLOCKTYPE type) { return type == MD_BLOCK_QUOTE || type == MD_BLOCK_UL || type == MD_BLOCK_OL; }
bool isGap(char32_t c) { return c == ' ' || c == '\t' || c == '\n'; }

// Moves what stands further in below a numbered item into that. Below "10. " this takes four blanks, but models write
// two or three, as below "- ".
std::string withinNumbered(std::string_view markdown) {
  static const RE2 item(R"( *(?:[-+*]|(\d{1,9}[.)])) +)"), fence(R"([ >]*(?:(?:[-+*]|\d{1,9}[.)]) +)*(```+|~~~+)(.*))");
  struct Shift {
    std::size_t from, by;  // for lines that begin there or further in
  };
  std::vector<Shift> shifts = {{0, 0}};
  std::size_t number = 0, words = 0;  // where the last item's begin; the same if it has no number
  std::string mended, code;           // the fence of the code around
  bool isBelowCode = false;           // that stands in an item
  for (auto line : text::split(markdown, "\n")) {
    const auto begin = std::min(line.find_first_not_of(" \r"), line.size());
    bool isEmpty = begin == line.size();
    // md4c 0.4.8 ends an item at the blank line below its code, if that stands at one place of 256.
    if (!isEmpty && std::exchange(isBelowCode, false)) mended.erase(mended.find_last_not_of('\n') + 2);
    if (code.empty() && !isEmpty) {
      while (begin < shifts.back().from) shifts.pop_back();
      const auto place = begin + shifts.back().by;
      if (place > number && place < words) shifts.push_back({begin, words - begin});
      if (place <= number) words = number;
    }
    const auto [from, by] = shifts.back();
    if (!isEmpty) mended.append(by + from - std::min(from, begin), ' ');  // code may begin further out than its fence
    mended.append(line) += '\n';

    re2::StringPiece rest(line.data(), line.size()), sign;
    if (code.empty() && RE2::Consume(&rest, item, &sign)) {
      number = begin + by;
      words = sign.empty() ? number : number + std::size_t(rest.data() - sign.data());
    }
    std::string run, behind;
    if (!RE2::FullMatch(line, fence, &run, &behind)) continue;
    if (code.empty()) {
      code = run;
    } else if (run.starts_with(code) && text::isBlank(behind)) {
      code.clear();
      isBelowCode = begin > 0;
    }
  }
  mended.pop_back();
  return mended;
}

// Mends what readers would take for something else from the beginning. It has to be read without struck text.
class SignMender {
 public:
  explicit SignMender(std::string_view source) : source_(source) {}

  std::string mended() {
    findDefinitions(source_.size());
    keepWords();
    return edited(source_, std::move(edits_));
  }

  void enterBlock(MD_BLOCKTYPE type, void*) {
    begin_.reset();
    if (isContainer(type)) outer_.push_back(outer_.empty() ? lastItem_ : std::exchange(lastItem_, 0));
  }
  void leaveBlock(MD_BLOCKTYPE type) {
    begin_.reset();
    if (!isContainer(type)) return;
    if (outer_.size() > 1) lastItem_ = outer_.back();
    outer_.pop_back();
  }
  void enterSpan(MD_SPANTYPE type, void* detail) {
    if (type != MD_SPAN_A && type != MD_SPAN_IMG) return;
    const auto& address = type == MD_SPAN_A ? static_cast<MD_SPAN_A_DETAIL*>(detail)->href
                                            : static_cast<MD_SPAN_IMG_DETAIL*>(detail)->src;
    addresses_.emplace(address.text, address.size);
    if (type == MD_SPAN_A) address_.assign(address.text, address.size);
  }
  void leaveSpan(MD_SPANTYPE type) {
    if (type == MD_SPAN_A) address_.clear();
  }

  void text(MD_TEXTTYPE type, std::string_view text) {
    auto offset = placeIn(source_, text);
    if (!offset) return;
    findDefinitions(*offset);
    auto lineEnd = source_.substr(read_, *offset - read_).rfind('\n');
    if (lineEnd != source_.npos) lineBegin_ = read_ + lineEnd + 1;
    read_ = *offset + text.size();
    mendDate(*offset, text);
    if (!begin_) begin_ = offset;
    if (type != MD_TEXT_NORMAL) return;
    mendList(*offset, text);
    if (!address_.ends_with(text)) escapeTildes(*offset, *offset + text.size());
    mendTable(*offset, text);
  }

 private:
  // "[label]: address", of which readers show nothing.
  struct Definition {
    std::size_t line, labelEnd;
    std::string address;  // empty where that can't be one
  };

  // Only what the parser has given no text for, so none in code.
  void findDefinitions(std::size_t end) {
    static const RE2 definition(R"((?m)^([ \t>*+\d.)-]*)\[([^\[\]]+)(\]):\s*<?([^\s>]*))"), sign(R"([/:#@]|\.\w)");
    auto gap = source_.substr(read_, end - read_);
    re2::StringPiece rest(gap.data(), gap.size()), line, label, labelEnd, address;
    while (RE2::FindAndConsume(&rest, definition, &line, &label, &labelEnd, &address)) {
      bool isNote = label[0] == '^' || !RE2::PartialMatch(address, sign);
      definitions_.push_back({std::size_t(line.data() - source_.data()), std::size_t(labelEnd.data() - source_.data()),
                              isNote ? "" : text::replaceAll(address.as_string(), "\\", "")});
    }
  }

  // "[^1]: Ibid." and "[Ana]: Yes." are words. So is an address to which no link leads.
  void keepWords() {
    bool followsWords = false;
    for (const auto& [line, labelEnd, address] : definitions_) {
      bool isAddress = !address.empty() && addresses_.contains(address);
      if (!isAddress) edits_.push_back({labelEnd, 0, "\\"});
      if (isAddress && followsWords) beginParagraph(line);
      followsWords = !isAddress;
    }
  }

  void beginParagraph(std::size_t line) {
    auto indentation = source_.find_first_not_of("> \t", line) - line;
    edits_.push_back({line, 0, source_.substr(line, indentation)});
    edits_.push_back({line, 0, "\n"});
  }

  static bool isMonth(std::string_view text) {
    static const RE2 month(
        "^(?:Jan(?:uary?)?|Jänner|Feb(?:ruary?)?|März?|Mrz|March|Apr(?:il)?|Mai|May|Jun[ei]?|Jul[iy]?|"
        "Aug(?:ust)?|Sept?(?:ember)?|O[ck]t(?:ober)?|Nov(?:ember)?|De[cz](?:ember)?)\\b");
    return RE2::PartialMatch(text, month);
  }

  // Right below a text, readers see a list only where it begins with 1. Its first item may have been deleted, or a line
  // put between two.
  void mendList(std::size_t offset, std::string_view text) {
    static const RE2 item("(\\d{1,3})[.)] +");
    re2::StringPiece rest(text.data(), text.size());
    bool isBelow = *begin_ < lineBegin_ && source_.find_first_not_of("> \t", lineBegin_) == offset;
    int number = 0;
    if (!isBelow || !RE2::Consume(&rest, item, &number) || isMonth({rest.data(), rest.size()})) return;
    if (!outer_.empty() || number == lastItem_ + 1) beginParagraph(lineBegin_);
  }

  // Readers take "12. Mai" for an item of a list, and count on from the one before: "4. Mai".
  void mendDate(std::size_t offset, std::string_view text) {
    static const RE2 item("([ \\t>*+-]*)(\\d+)\\. +");
    re2::StringPiece before(source_.data() + lineBegin_, offset - lineBegin_);
    int number = 0;
    std::string signs;
    if (!RE2::Consume(&before, item, &signs, &number)) return;
    bool isInItem = signs.find_first_of("*+-") != signs.npos;  // where no other list begins
    bool isDate = before.empty() && (isInItem || number != lastItem_ + 1) && isMonth(text);
    if (isDate) edits_.push_back({source_.rfind('.', offset), 0, "\\"});
    // No list counts on from a date, of whose line this may be the rest.
    if (before.empty() || lastItem_ != -number) lastItem_ = isDate ? -number : number;
  }

  // Readers take "~5 (~6)" for struck text. Only "~~" is meant so.
  void escapeTildes(std::size_t begin, std::size_t end) {
    for (auto i = begin; (i = source_.substr(0, end).find('~', i)) != source_.npos; ++i) {
      bool isLone = source_.substr(i + 1, 1) != "~" && (i == 0 || (source_[i - 1] != '~' && source_[i - 1] != '\\'));
      if (isLone) edits_.push_back({i, 0, "\\"});
    }
  }

  // A table begins behind a blank line, with enough "-" below its head. Else it is a paragraph full of bars.
  void mendTable(std::size_t offset, std::string_view text) {
    static const RE2 rule("\\|?(?:\\s*:?-+:?\\s*\\|)+(?:\\s*:?-+:?)?\\s*");
    if (*begin_ >= lineBegin_ || !RE2::FullMatch(text, rule)) return;
    auto head = lineBegin_ < 2 ? 0 : source_.rfind('\n', lineBegin_ - 2) + 1;
    if (source_.substr(head, lineBegin_ - head).find('|') == source_.npos) return;
    if (*begin_ < head) beginParagraph(head);
    for (std::size_t i = 0; i < text.size(); ++i) {
      if (text[i] == '-' && (i == 0 || text[i - 1] != '-')) edits_.push_back({offset + i, 0, "--"});
    }
  }

  std::string_view source_;
  std::size_t read_ = 0, lineBegin_ = 0;  // how far the texts have come, and where that line begins
  std::string address_;                   // of the link that is open
  std::set<std::string> addresses_;       // of all links and images
  std::vector<Definition> definitions_;
  std::vector<Edit> edits_;
  std::optional<std::size_t> begin_;  // of the paragraph
  int lastItem_ = 0;                  // the number of a list's last item
  std::vector<int> outer_;            // what it was before each list or quote around
};

// Goes through the paragraphs of a source and notes what is to be changed in it.
class Mender {
 public:
  explicit Mender(std::string_view source) : source_(source), read_(withoutMarks(source)) {}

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

  // Lines end where they are meant to, as in addresses, unless a text was filled: most of its lines end only where the
  // next word had no room.
  void keepLines() {
    constexpr std::size_t narrowest = 60;
    std::vector<std::pair<std::size_t, std::size_t>> lines;  // how long each is, and would be with the next word
    for (auto end : lineEnds_) {
      auto line = source_.substr(0, end);
      line.remove_prefix(line.rfind('\n') + 1);
      auto next = source_.substr(std::min(source_.find_first_not_of("> \t\r\n", end), source_.size()));
      // Chinese and Japanese have no blanks: their lines end behind any character.
      auto word = next.substr(0, next.find_first_of(" \t\r\n\xE3\xE4\xE5\xE6\xE7\xE8\xE9", 1));
      lines.emplace_back(line.size(), line.size() + 1 + word.size());
    }
    std::sort(lines.begin(), lines.end());
    // Some lines of a filled text are longer, as those with an address.
    const auto width = lines.empty() ? narrowest : std::max(narrowest, lines[lines.size() * 3 / 4].first);
    auto full = std::count_if(lines.begin(), lines.end(), [&](auto& line) { return line.second > width; });
    if (full > 1 && full * 2 > std::ssize(lines)) return;
    for (auto end : lineEnds_) edits_.push_back({end, 0, "  "});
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
  std::vector<std::size_t> lineEnds_;                        // within paragraphs
};

}  // namespace

std::string mendMarkdown(std::string_view markdown) {
  const auto nested = withinNumbered(markdown);
  SignMender signs(nested);
  readMarkdown(nested, signs, markdownDialect & ~unsigned(MD_FLAG_STRIKETHROUGH));
  auto source = signs.mended();
  return Mender(source).mended();
}

}  // namespace pelora::markup
