/*
 * Turns a web page into Markdown in two walks over its tree. The first, by `Surveyor`, gathers
 * what must be known before anything is written: the title, the base of links, the main part and
 * which tables hold data. The second, by `PageConverter`, passes text and structure to a
 * `MarkdownWriter`, and the cells of data tables to a grid. Both leave out what `isNoise` tells,
 * so they agree on what a table contains. The main part is tried first, and the whole page when
 * there is none or its result is blank.
 */
#include "markup/html_to_markdown.h"

#include <re2/re2.h>

#include <unordered_set>

#include "base/text.h"
#include "http/url.h"
#include "markup/html_page.h"
#include "markup/markdown_writer.h"
#include "markup/table_grid.h"

namespace pelora::markup {

namespace {

constexpr Kinds cells = {Kind::cell, Kind::headerCell};

// Elements whose text stands apart from what is around them.
constexpr Kinds blocks =
    lists | cells | Kinds{Kind::paragraph, Kind::heading, Kind::item,  Kind::terms, Kind::term,    Kind::quote,
                          Kind::form,      Kind::main,    Kind::block, Kind::table, Kind::caption, Kind::row};

constexpr Kinds unseen = {Kind::title,  Kind::base,   Kind::graphic, Kind::navigation,
                          Kind::choice, Kind::hidden, Kind::raw,     Kind::empty};

// What shows no text, or only what serves to move about the site.
bool isNoise(const HTMLNode* node) {
  if (unseen.has(node->kind)) return true;
  // Texts and plain elements are done here, without the lookups below.
  if (node->attributes.empty()) return false;
  auto role = node->attribute("role"), style = node->attribute("style");
  // `hidden` counts by being there, whatever its value, while `aria-hidden` has to say "true".
  return role == "navigation" || role == "search" || node->find("hidden") || node->attribute("aria-hidden") == "true" ||
         style.find("display:none") != style.npos || style.find("display: none") != style.npos;
}

// What the page as a whole tells, gathered before it is written.
struct Overview {
  // The first in the order of the page; null when nothing is marked so.
  const HTMLNode* main = nullptr;
  std::string title, baseAddress;
  std::unordered_set<const HTMLNode*> dataTables;  // the others only arrange the page
};

// `tables_` is a stack of the tables the walk is now in, the innermost last. Call `take` once the
// walk is over, as it moves the result out.
class Surveyor {
 public:
  explicit Surveyor(const std::string& pageAddress) { overview_.baseAddress = pageAddress; }

  Overview take() { return std::move(overview_); }

  bool enter(const HTMLNode* node) {
    // Title and base are read before the test for noise, which would turn both away. A blank title
    // leaves room for a later one.
    if (node->kind == Kind::title && overview_.title.empty()) overview_.title = text::trim(textOf(node));
    if (node->kind == Kind::base) setBase(node->attribute("href"));
    if (isNoise(node)) return false;
    bool isMain = node->kind == Kind::main || node->attribute("role") == "main";
    if (isMain && !overview_.main) overview_.main = node;
    // Must come after the test for noise: `leave` is called only for nodes gone into, so each
    // table pushed here is popped there.
    surveyTable(node);
    return true;
  }

  void leave(const HTMLNode* node) {
    if (node->kind != Kind::table) return;
    const auto& table = tables_.back();
    // Two plain cells in a single row only arrange the page; two header cells in a single row, or
    // two rows of two cells, are data.
    if (!table.arranges && table.mostCells > 1 && (table.rows > 1 || table.hasHeader))
      overview_.dataTables.insert(node);
    tables_.pop_back();
  }

 private:
  struct Table {
    int rows = 0, cells = 0, mostCells = 0;
    bool hasHeader = false, arranges = false;
  };

  void setBase(std::string_view address) {
    // An address that is empty or can't be resolved leaves the base as it was. Links are resolved
    // after the survey, so the base holds for those before it too.
    auto base = address.empty() ? Result<std::string>() : http::resolveURL(overview_.baseAddress, address);
    if (base && !base->empty()) overview_.baseAddress = *base;
  }

  void surveyTable(const HTMLNode* node) {
    constexpr Kinds arranged = {Kind::heading, Kind::preformatted, Kind::table};
    auto kind = node->kind;
    if (!tables_.empty()) {
      auto& table = tables_.back();
      // Cells are counted anew in each row, and `mostCells` keeps the longest: rows of 2, 3 and 1
      // cells give 3.
      if (kind == Kind::row) ++table.rows, table.cells = 0;
      if (cells.has(kind)) table.mostCells = std::max(table.mostCells, ++table.cells);
      if (kind == Kind::headerCell) table.hasHeader = true;
      // A table in a cell gets here before it is pushed, so it marks the outer one. Data tables
      // therefore never hold another table that is written, and the converter needs just one grid
      // and one flag.
      if (arranged.has(kind)) table.arranges = true;
    }
    if (kind != Kind::table) return;
    auto role = node->attribute("role");
    tables_.push_back({.arranges = role == "presentation" || role == "none"});
  }

  Overview overview_;
  std::vector<Table> tables_;
};

// Where a link leads, as an absolute address. Empty for what leads nowhere: scripts, embedded data,
// places on the same page.
std::string linkAddress(const std::string& base, std::string_view reference) {
  constexpr std::size_t longest = 2000;
  reference = text::trim(reference);
  if (reference.empty() || reference[0] == '#' || reference.size() > longest) return {};
  auto end = reference.find_first_of(":/?#");
  // A scheme is there only if ":" comes before the other signs: "mailto:a" has one, while "a/b:c",
  // "?t=1:2" and "//host/x" are relative. A relative one that can't be resolved is returned as it
  // stands.
  bool relative = end == reference.npos || reference[end] != ':';
  if (relative) return http::resolveURL(base, reference).value_or(std::string(reference));
  auto scheme = text::lower(reference.substr(0, end));
  bool leads = scheme == "http" || scheme == "https" || scheme == "mailto" || scheme == "ftp";
  return leads ? std::string(reference) : std::string();
}

// "cpp" of class="language-cpp", on the element itself, the code in it or what is around it.
std::string languageOf(const HTMLNode* pre) {
  // Nearest first, as the first match wins: the element, up to four children, then outer elements
  // until there are eight places. With one child that leaves room for six outer ones.
  std::vector<const HTMLNode*> places = {pre};
  for (auto child = pre->firstChild; child && places.size() < 5; child = child->next) places.push_back(child);
  for (auto outer = pre->parent; outer && places.size() < 8; outer = outer->parent) places.push_back(outer);
  constexpr std::size_t longest = 1000;  // many pieces of code may share a place
  for (auto place : places) {
    auto names = place->attribute("class");
    if (names.size() > longest) continue;
    for (auto name : text::split(names, " ")) {
      for (std::string_view prefix : {"language-", "lang-", "highlight-source-"}) {
        if (name.starts_with(prefix) && name.size() < 32) return std::string(name.substr(prefix.size()));
      }
    }
  }
  return {};
}

// Some pages hold a line, or the same in another language, in each of several elements.
std::string codeOf(const HTMLNode* pre) {
  std::string code;
  std::size_t lastEnd = 0;  // of such an element
  auto enter = [&](const HTMLNode* node) {
    if (node->kind == Kind::text) code += node->text;
    // True when nothing was added since the last such element ended.
    // "<code>a</code><code>b</code>" gives "a", a line break and "b"; with a line break already
    // between them none is added.
    bool follows = node->kind == Kind::code && lastEnd > 0 && lastEnd == code.size() && !code.ends_with('\n');
    if (node->kind == Kind::lineBreak || follows) code += '\n';
    return node->kind != Kind::button && !isNoise(node);
  };
  auto leave = [&](const HTMLNode* node) {
    if (node->kind == Kind::code) lastEnd = code.size();
  };
  walk(pre, enter, leave);
  // When there are only line breaks, npos + 1 is 0 and all is erased. At the front just one goes,
  // so indentation and further blank lines stay.
  code.erase(code.find_last_not_of('\n') + 1);
  if (code.starts_with('\n')) code.erase(0, 1);
  return code;
}

// Blanks that don't break count as others; places where a word may be broken aren't shown.
std::string plainText(std::string_view text) {
  auto plain = text::replaceAll(std::string(text), "\u00A0", " ");
  return text::replaceAll(text::replaceAll(std::move(plain), "\u00AD", ""), "\u200B", "");
}

// The "#" or "¶" beside a heading, by which one can point to it.
bool isAnchorSign(const HTMLNode* node) {
  // A letter or digit of any script. A link to "#note" that reads "1" is thus kept, while "#" or
  // "¶" alone is dropped. Whether a heading is near isn't looked at.
  static const re2::RE2 word("\\pL|\\pN");
  auto child = node->firstChild;
  return node->attribute("href").starts_with('#') && child && !child->next && child->kind == Kind::text &&
         !re2::RE2::PartialMatch(re2::StringPiece(child->text.data(), child->text.size()), word);
}

// 1 when there is no number to read, which suits a list's start and a cell's spans alike.
int numberAt(const HTMLNode* node, const char* name) {
  return text::toNumber<int>(text::trim(node->attribute(name))).value_or(1);
}

// Writes the part of the page below one node. Headings, links and tables leave their state in the
// members, so each conversion takes a new object. The overview is only referred to and must
// outlive it.
class PageConverter {
 public:
  PageConverter(const Overview& overview, std::size_t enough) : overview_(overview), enough_(enough) {}

  std::string convert(const HTMLNode* top) {
    top_ = top;
    walk(
        top, [&](auto node) { return enter(node); }, [&](auto node) { close(node); });
    // Taken out first, because only now is it known whether a heading of level 1 came up. If none
    // did, the same writer makes one of the page's title, to stand above the text.
    auto text = writer_.take();
    if (hasTitle_ || overview_.title.empty()) return text;
    writer_.beginHeading(1);
    writer_.text(plainText(overview_.title));
    return writer_.take() + (text.empty() ? "" : "\n") + text;
  }

 private:
  bool enter(const HTMLNode* node) {
    // Asked before each node, so the one that passes the limit is still written whole. What is
    // open then still gets its `close`, and lists and quotes end properly.
    if (writer_.size() > enough_) return false;
    if (isNoise(node) || writeWhole(node)) return false;
    open(node);
    return true;
  }

  // Text, and elements that aren't gone into.
  bool writeWhole(const HTMLNode* node) {
    switch (node->kind) {
      case Kind::text: writer_.text(plainText(node->text), marksOf(node)); return true;
      // Other links are gone into; their address reaches the writer with the marks of each text in
      // them.
      case Kind::link: return isAnchorSign(node);
      case Kind::lineBreak: writer_.lineBreak(); return true;
      // "<h2><button>Setup</button></h2>" keeps its words, while a button outside headings, or
      // after a heading's text, is left out.
      case Kind::button: return headings_ == 0 || writer_.hasText();  // a heading may be one, to fold its section
      case Kind::rule: writer_.rule(); return true;
      case Kind::image: writer_.text(plainText(node->attribute("alt")), marksOf(node)); return true;
      case Kind::preformatted: writer_.codeBlock(codeOf(node), languageOf(node)); return true;
      default: return false;
    }
  }

  void open(const HTMLNode* node) {
    // Ends what was written before, so it must come before any list, item or heading is begun.
    if (blocks.has(node->kind)) writer_.endBlock();
    if (isStrayList(node)) writer_.continueItem();
    if (isItem(node)) writer_.beginItem();
    if (isData(node)) inTable_ = true;
    switch (node->kind) {
      // The digit in the element's name: "h2" gives '2' - '0' = 2. Only elements named like this
      // may be of this kind.
      case Kind::heading: beginHeading(node->text[1] - '0'); break;
      case Kind::quote: writer_.beginQuote(); break;
      case Kind::list: writer_.beginList({}); break;
      case Kind::numberedList: writer_.beginList(numberAt(node, "start")); break;
      case Kind::row:
        // Rows of tables that only arrange the page are plain blocks and don't reach the grid.
        if (inTable_) grid_.beginRow();
        break;
      case Kind::headerCell:
      case Kind::cell:
        if (inTable_) writer_.beginCell();
        break;
      default: break;
    }
  }

  void close(const HTMLNode* node) {
    // What was written since `beginCell` goes to the grid, and reaches the page only with the
    // whole table.
    if (inTable_ && cells.has(node->kind))
      grid_.add(writer_.takeCell(), numberAt(node, "colspan"), numberAt(node, "rowspan"));
    if (isData(node)) {
      inTable_ = false;
      writer_.table(grid_.take());
    }
    if (blocks.has(node->kind)) writer_.endBlock();
    if (node->kind == Kind::heading) {
      writer_.endHeading();
      --headings_;
    }
    if (isItem(node)) writer_.endItem();
    if (lists.has(node->kind)) writer_.endList();
    // Undoes `continueItem` in `open`. It comes after `endList`, as the list lies within that
    // item.
    if (isStrayList(node)) writer_.endItem();
    if (node->kind == Kind::quote) writer_.endQuote();
  }

  void beginHeading(int level) {
    writer_.beginHeading(level);
    // Counted rather than flagged, so that the end of a heading within another doesn't end the
    // outer one.
    ++headings_;
    hasTitle_ |= level == 1;
  }

  bool isItem(const HTMLNode* node) const {
    // The top node is no item even if it is marked as one, since the list around it was never
    // begun. This also keeps from asking for a parent that the root may not have.
    return node->kind == Kind::item && node != top_ && lists.has(node->parent->kind);
  }

  // A list that stands directly in another one belongs to the item before it.
  static bool isStrayList(const HTMLNode* node) { return lists.has(node->kind) && lists.has(node->parent->kind); }

  bool isData(const HTMLNode* node) const { return overview_.dataTables.contains(node); }

  Marks marksOf(const HTMLNode* node) {
    // The texts of one link mostly follow each other, so its address is worked out once and kept
    // until the link changes.
    if (node->link != link_) {
      link_ = node->link;
      address_ = link_ ? linkAddress(overview_.baseAddress, link_->attribute("href")) : std::string();
    }
    return {.bold = node->bold && headings_ == 0,
            .italic = node->italic,
            .strike = node->strike,
            .code = node->code,
            .link = address_};
  }

  const Overview& overview_;
  const std::size_t enough_;
  const HTMLNode *top_ = nullptr, *link_ = nullptr;
  std::string address_;  // of the link
  MarkdownWriter writer_;
  TableGrid<std::string> grid_;
  int headings_ = 0;
  bool inTable_ = false, hasTitle_ = false;
};

}  // namespace

std::string htmlToMarkdown(std::string_view html, const std::string& pageAddress, std::size_t enough) {
  HTMLPage page(html);
  Surveyor surveyor(pageAddress);
  walk(
      page.root(), [&](auto node) { return surveyor.enter(node); }, [&](auto node) { surveyor.leave(node); });
  auto overview = surveyor.take();
  if (overview.main) {
    auto text = PageConverter(overview, enough).convert(overview.main);
    if (!text::isBlank(text)) return text;
  }
  return PageConverter(overview, enough).convert(page.root());
}

}  // namespace pelora::markup
