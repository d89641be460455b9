#include "markup/mend_markdown.h"

#include <re2/re2.h>

#include <set>
#include <utility>
#include <vector>

#include "base/text.h"
#include "markup/markdown_reader.h"
#include "markup/mend_lines.h"
#include "markup/text_edits.h"

namespace pelora::markup {

namespace {

bool isContainer(MD_BLOCKTYPE type) { return type == MD_BLOCK_QUOTE || type == MD_BLOCK_UL || type == MD_BLOCK_OL; }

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
    static const RE2 item("((?:[ \\t>*+-]|\\d+\\. )*)(\\d+)\\. +");
    re2::StringPiece before(source_.data() + lineBegin_, offset - lineBegin_);
    int number = 0;
    std::string signs;
    if (!RE2::Consume(&before, item, &signs, &number)) return;
    bool isInItem = signs.find_first_not_of("> \t") != signs.npos;  // where no other list begins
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

}  // namespace

std::string mendMarkdown(std::string_view markdown) {
  const auto nested = withinNumbered(markdown);
  SignMender signs(nested);
  readMarkdown(nested, signs, markdownDialect & ~unsigned(MD_FLAG_STRIKETHROUGH));
  return mendLines(signs.mended());
}

}  // namespace pelora::markup
