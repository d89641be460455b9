#include "markup/clean_emphasis.h"

#include <vector>

#include "base/text.h"
#include "markup/markdown_line.h"
#include "markup/markdown_reader.h"

namespace pelora::markup {

namespace {

// A run of "*" that the parser found no use for, by its place in the source.
struct Stray {
  std::size_t begin, end;
};

struct Edit {
  std::size_t offset, removed;
  std::string_view inserted;
};

bool isGap(char32_t c) { return c == ' ' || c == '\t' || c == '\n'; }

// Punctuation that can change sides with a mark without becoming a part of other markup.
bool isMovable(char32_t c) {
  return isGap(c) || c > 0x7F || std::string_view("\"',.:;?!").find(char(c)) != std::string_view::npos;
}

// Goes through the paragraphs of a source and notes what is to be changed in it.
class Mender {
 public:
  explicit Mender(std::string_view source) : source_(source) {}

  std::string mended() {
    auto place = [](const Edit& edit) { return std::pair(edit.offset, edit.removed); };  // what is put in comes first
    std::stable_sort(edits_.begin(), edits_.end(), [&](auto& a, auto& b) { return place(a) < place(b); });
    std::string result;
    std::size_t copied = 0;
    for (const auto& edit : edits_) {
      result += source_.substr(copied, edit.offset - copied);
      result += edit.inserted;
      copied = edit.offset + edit.removed;
    }
    return result += source_.substr(copied);
  }

  void enterBlock(MD_BLOCKTYPE, void*) { mendBlock(); }
  void leaveBlock(MD_BLOCKTYPE) { mendBlock(); }
  void enterSpan(MD_SPANTYPE, void*) {}
  void leaveSpan(MD_SPANTYPE) {}

  void text(MD_TEXTTYPE type, std::string_view text) {
    auto offset = placeIn(source_, text);
    if (!offset) return;
    if (blockEnd_ == 0) blockBegin_ = *offset;
    blockEnd_ = *offset + text.size();
    if (type != MD_TEXT_NORMAL) return;
    for (auto begin = text.find("**"); begin != text.npos; begin = text.find("**", begin)) {
      auto end = std::min(text.find_first_not_of('*', begin), text.size());
      strays_.push_back({*offset + begin, *offset + end});
      begin = end;
    }
  }

 private:
  char32_t before(std::size_t offset) const { return lastCharacter(source_.substr(0, offset)); }
  char32_t after(std::size_t offset) const { return firstCharacter(source_.substr(offset)); }

  bool isAtEdge(const Stray& stray) const { return stray.begin == blockBegin_ || stray.end == blockEnd_; }

  void mendBlock() {
    const Stray* opener = nullptr;
    for (const auto& stray : strays_) {
      bool standsAlone = isGap(before(stray.begin)) && isGap(after(stray.end));
      if (standsAlone && !isAtEdge(stray)) continue;  // "2 ** 8"
      if (opener) {
        mendPair(*opener, stray);
        opener = nullptr;
      } else {
        opener = &stray;
      }
    }
    if (opener && isAtEdge(*opener)) remove(*opener);
    strays_.clear();
    blockEnd_ = 0;
  }

  void remove(const Stray& stray) { edits_.push_back({stray.begin, stray.end - stray.begin, ""}); }

  // Moves both marks inwards over blanks and punctuation, to where they hold.
  void mendPair(const Stray& opener, const Stray& closer) {
    remove(opener);
    remove(closer);
    auto begin = opener.end, end = closer.begin;
    auto outside = before(opener.begin);
    while (begin < end && !canOpenEmphasis(outside, after(begin))) {
      outside = after(begin);
      if (!isMovable(outside)) return;
      begin += lengthOf(outside);
    }
    outside = after(closer.end);
    while (begin < end && !canCloseEmphasis(before(end), outside)) {
      outside = before(end);
      if (!isMovable(outside)) return;
      end -= lengthOf(outside);
    }
    bool moved = begin != opener.end || end != closer.begin;
    if (begin >= end || !moved) return;
    edits_.push_back({begin, 0, "**"});
    edits_.push_back({end, 0, "**"});
  }

  static std::size_t lengthOf(char32_t character) {
    std::string text;
    text::append(text, character);
    return text.size();
  }

  std::string_view source_;
  std::vector<Stray> strays_;
  std::vector<Edit> edits_;
  std::size_t blockBegin_ = 0, blockEnd_ = 0;
};

}  // namespace

std::string cleanEmphasis(std::string_view markdown) {
  if (markdown.find("**") == markdown.npos) return std::string(markdown);
  Mender mender(markdown);
  readMarkdown(markdown, mender);
  return mender.mended();
}

}  // namespace pelora::markup
