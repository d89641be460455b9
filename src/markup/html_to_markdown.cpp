#include "markup/html_to_markdown.h"

#include <re2/re2.h>

#include <unordered_set>

#include "base/text.h"
#include "http/url.h"
#include "markup/html_page.h"
#include "markup/markdown_writer.h"

namespace pelora::markup {

namespace {

using Tags = std::initializer_list<GumboTag>;

bool isOneOf(GumboTag tag, Tags tags) { return std::find(tags.begin(), tags.end(), tag) != tags.end(); }
bool isHeading(GumboTag tag) { return tag >= GUMBO_TAG_H1 && tag <= GUMBO_TAG_H6; }
bool isList(GumboTag tag) { return isOneOf(tag, {GUMBO_TAG_UL, GUMBO_TAG_OL, GUMBO_TAG_MENU, GUMBO_TAG_DIR}); }
bool isCell(GumboTag tag) { return tag == GUMBO_TAG_TD || tag == GUMBO_TAG_TH; }

// Elements whose text stands apart from what is around them.
bool isBlock(GumboTag tag) {
  static constexpr GumboTag tags[] = {GUMBO_TAG_ADDRESS,    GUMBO_TAG_ARTICLE, GUMBO_TAG_ASIDE,   GUMBO_TAG_BLOCKQUOTE,
                                      GUMBO_TAG_CAPTION,    GUMBO_TAG_CENTER,  GUMBO_TAG_DD,      GUMBO_TAG_DETAILS,
                                      GUMBO_TAG_DIV,        GUMBO_TAG_DL,      GUMBO_TAG_DT,      GUMBO_TAG_FIELDSET,
                                      GUMBO_TAG_FIGCAPTION, GUMBO_TAG_FIGURE,  GUMBO_TAG_FOOTER,  GUMBO_TAG_FORM,
                                      GUMBO_TAG_HEADER,     GUMBO_TAG_HGROUP,  GUMBO_TAG_LEGEND,  GUMBO_TAG_LI,
                                      GUMBO_TAG_MAIN,       GUMBO_TAG_P,       GUMBO_TAG_SECTION, GUMBO_TAG_SUMMARY,
                                      GUMBO_TAG_TABLE,      GUMBO_TAG_TR,      GUMBO_TAG_TD,      GUMBO_TAG_TH};
  return isHeading(tag) || isList(tag) || std::find(std::begin(tags), std::end(tags), tag) != std::end(tags);
}

// What shows no text, or only what serves to move about the site.
bool isNoise(const GumboNode* node) {
  auto tag = tagOf(node);
  if (isOneOf(tag, {GUMBO_TAG_HTML, GUMBO_TAG_BODY})) return false;
  if (isOneOf(tag, {GUMBO_TAG_HEAD, GUMBO_TAG_SCRIPT, GUMBO_TAG_STYLE, GUMBO_TAG_NOSCRIPT, GUMBO_TAG_TEMPLATE,
                    GUMBO_TAG_NAV, GUMBO_TAG_SVG, GUMBO_TAG_IFRAME, GUMBO_TAG_OBJECT, GUMBO_TAG_CANVAS, GUMBO_TAG_AUDIO,
                    GUMBO_TAG_VIDEO, GUMBO_TAG_SELECT, GUMBO_TAG_TEXTAREA, GUMBO_TAG_DATALIST}))
    return true;
  auto role = attributeOf(node, "role");
  if (role == "navigation" || role == "search") return true;
  if (hasAttribute(node, "hidden") || attributeOf(node, "aria-hidden") == "true") return true;
  auto style = attributeOf(node, "style");
  return style.find("display:none") != style.npos || style.find("display: none") != style.npos;
}

// What the page as a whole tells, gathered before it is written.
struct Overview {
  const GumboNode* main = nullptr;
  std::string title, baseAddress;
  std::unordered_set<const GumboNode*> dataTables;  // the others only arrange the page
};

class Surveyor {
 public:
  explicit Surveyor(const std::string& pageAddress) { overview_.baseAddress = pageAddress; }

  Overview take() { return std::move(overview_); }

  bool enter(const GumboNode* node) {
    auto tag = tagOf(node);
    if (tag == GUMBO_TAG_TITLE && overview_.title.empty()) overview_.title = text::trim(textOf(node));
    if (tag == GUMBO_TAG_BASE) setBase(attributeOf(node, "href"));
    if (isNoise(node)) return tag == GUMBO_TAG_HEAD;
    bool isMain = tag == GUMBO_TAG_MAIN || attributeOf(node, "role") == "main";
    if (isMain && !overview_.main) overview_.main = node;
    surveyTable(node, tag);
    return true;
  }

  void leave(const GumboNode* node) {
    if (tagOf(node) != GUMBO_TAG_TABLE) return;
    const auto& table = tables_.back();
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
    auto base = address.empty() ? Result<std::string>() : http::resolveURL(overview_.baseAddress, address);
    if (base && !base->empty()) overview_.baseAddress = *base;
  }

  void surveyTable(const GumboNode* node, GumboTag tag) {
    if (!tables_.empty()) {
      auto& table = tables_.back();
      if (tag == GUMBO_TAG_TR) ++table.rows, table.cells = 0;
      if (isCell(tag)) table.mostCells = std::max(table.mostCells, ++table.cells);
      if (tag == GUMBO_TAG_TH) table.hasHeader = true;
      if (isHeading(tag) || tag == GUMBO_TAG_PRE || tag == GUMBO_TAG_TABLE) table.arranges = true;
    }
    auto role = attributeOf(node, "role");
    if (tag == GUMBO_TAG_TABLE) tables_.push_back({.arranges = role == "presentation" || role == "none"});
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
  bool relative = end == reference.npos || reference[end] != ':';
  if (relative) return http::resolveURL(base, reference).value_or(std::string(reference));
  auto scheme = text::lower(reference.substr(0, end));
  bool leads = scheme == "http" || scheme == "https" || scheme == "mailto" || scheme == "ftp";
  return leads ? std::string(reference) : std::string();
}

// "cpp" of class="language-cpp", on the element itself, the code in it or what is around it.
std::string languageOf(const GumboNode* pre) {
  std::vector<const GumboNode*> places = {pre};
  const auto& children = pre->v.element.children;
  for (unsigned i = 0; i < std::min(children.length, 4u); ++i)
    places.push_back(static_cast<const GumboNode*>(children.data[i]));
  for (auto outer = pre->parent; outer && places.size() < 8; outer = outer->parent) places.push_back(outer);
  for (auto place : places) {
    for (auto name : text::split(attributeOf(place, "class"), " ")) {
      for (std::string_view prefix : {"language-", "lang-", "highlight-source-"}) {
        if (name.starts_with(prefix) && name.size() < 32) return std::string(name.substr(prefix.size()));
      }
    }
  }
  return {};
}

// Some pages hold a line, or the same in another language, in each of several elements.
std::string codeOf(const GumboNode* pre) {
  std::string code;
  std::size_t lastEnd = 0;  // of such an element
  auto enter = [&](const GumboNode* node) {
    auto tag = tagOf(node);
    if (isTextNode(node)) code += node->v.text.text;
    bool follows = tag == GUMBO_TAG_CODE && lastEnd > 0 && lastEnd == code.size() && !code.ends_with('\n');
    if (tag == GUMBO_TAG_BR || follows) code += '\n';
    return tag != GUMBO_TAG_BUTTON && !isNoise(node);
  };
  auto leave = [&](const GumboNode* node) {
    if (tagOf(node) == GUMBO_TAG_CODE) lastEnd = code.size();
  };
  walk(pre, enter, leave);
  code.erase(code.find_last_not_of("\r\n") + 1);
  return code;
}

// Blanks that don't break count as others; places where a word may be broken aren't shown.
std::string plainText(std::string_view text) {
  auto plain = text::replaceAll(std::string(text), "\u00A0", " ");
  return text::replaceAll(text::replaceAll(std::move(plain), "\u00AD", ""), "\u200B", "");
}

// The "#" or "¶" beside a heading, by which one can point to it.
bool isAnchorSign(const GumboNode* node) {
  static const re2::RE2 word("\\pL|\\pN");
  const auto& children = node->v.element.children;
  if (!attributeOf(node, "href").starts_with('#') || children.length != 1) return false;
  auto child = static_cast<const GumboNode*>(children.data[0]);
  return isTextNode(child) && !re2::RE2::PartialMatch(child->v.text.text, word);
}

// The cells of a table, in rows and columns.
class Grid {
 public:
  void beginRow() { rows_.emplace_back(); }

  void add(std::string cell, const GumboNode* node) {
    auto& row = rows_.back();
    while (row.size() < below_.size() && below_[row.size()] > 0) {
      --below_[row.size()];
      row.emplace_back();
    }
    auto columns = std::clamp(spanOf(node, "colspan"), 1, widest), rows = std::max(spanOf(node, "rowspan"), 1);
    for (int i = 0; i < columns; ++i) {
      if (row.size() < std::size_t(widest)) {
        below_.resize(std::max(below_.size(), row.size() + 1));
        below_[row.size()] = rows - 1;
      }
      row.push_back(i == 0 ? std::move(cell) : std::string());
    }
  }

  std::vector<std::vector<std::string>> take() {
    std::erase_if(rows_, [](auto& row) { return row.empty(); });
    below_.clear();
    return std::exchange(rows_, {});
  }

 private:
  static constexpr int widest = 50;  // cells beyond span nothing: a few bytes could ask for millions

  static int spanOf(const GumboNode* node, const char* name) {
    return text::toNumber<int>(text::trim(attributeOf(node, name))).value_or(1);
  }

  std::vector<std::vector<std::string>> rows_;
  std::vector<int> below_;  // for each column, how many rows its last cell still reaches into
};

class Converter {
 public:
  Converter(const Overview& overview, std::size_t enough) : overview_(overview), enough_(enough) {}

  std::string convert(const GumboNode* top) {
    top_ = top;
    walk(
        top, [&](auto node) { return enter(node); }, [&](auto node) { close(node, tagOf(node)); });
    auto text = writer_.take();
    if (hasTitle_ || overview_.title.empty()) return text;
    writer_.beginHeading(1);
    writer_.text(plainText(overview_.title));
    return writer_.take() + (text.empty() ? "" : "\n") + text;
  }

 private:
  bool enter(const GumboNode* node) {
    if (node->type == GUMBO_NODE_DOCUMENT) return true;
    if (writer_.size() > enough_) return false;
    if (isTextNode(node)) writer_.text(plainText(node->v.text.text), marks());
    if (!isElement(node) || isNoise(node) || writeWhole(node, tagOf(node))) return false;
    open(node, tagOf(node));
    return true;
  }

  // Elements that aren't gone into.
  bool writeWhole(const GumboNode* node, GumboTag tag) {
    switch (tag) {
      case GUMBO_TAG_A: return isAnchorSign(node);
      case GUMBO_TAG_BR: writer_.lineBreak(); return true;
      case GUMBO_TAG_BUTTON: return headings_ == 0 || writer_.hasText();  // a heading may be one, to fold its section
      case GUMBO_TAG_HR: writer_.rule(); return true;
      case GUMBO_TAG_IMG: writer_.text(plainText(attributeOf(node, "alt")), marks()); return true;
      case GUMBO_TAG_PRE: writer_.codeBlock(codeOf(node), languageOf(node)); return true;
      default: return false;
    }
  }

  void open(const GumboNode* node, GumboTag tag) {
    if (isBlock(tag)) writer_.endBlock();
    if (auto count = countOf(tag)) ++*count;
    if (tag == GUMBO_TAG_A) addresses_.push_back(linkAddress(overview_.baseAddress, attributeOf(node, "href")));
    if (tag == GUMBO_TAG_H1) hasTitle_ = true;
    if (isHeading(tag)) writer_.beginHeading(int(tag - GUMBO_TAG_H1) + 1);
    if (tag == GUMBO_TAG_BLOCKQUOTE) writer_.beginQuote();
    if (isStrayList(node)) writer_.continueItem();
    if (isList(tag)) beginList(node);
    if (isItem(node)) writer_.beginItem();
    if (isData(node)) inTable_ = true;
    if (inTable_ && tag == GUMBO_TAG_TR) grid_.beginRow();
    if (inTable_ && isCell(tag)) writer_.beginCell();
  }

  void close(const GumboNode* node, GumboTag tag) {
    if (inTable_ && isCell(tag)) grid_.add(writer_.takeCell(), node);
    if (isData(node)) {
      inTable_ = false;
      writer_.table(grid_.take());
    }
    if (isBlock(tag)) writer_.endBlock();
    if (isHeading(tag)) writer_.endHeading();
    if (isItem(node)) writer_.endItem();
    if (isList(tag)) writer_.endList();
    if (isStrayList(node)) writer_.endItem();
    if (tag == GUMBO_TAG_BLOCKQUOTE) writer_.endQuote();
    if (tag == GUMBO_TAG_A) addresses_.pop_back();
    if (auto count = countOf(tag)) --*count;
  }

  void beginList(const GumboNode* node) {
    bool numbered = tagOf(node) == GUMBO_TAG_OL;
    auto first = text::toNumber<int>(text::trim(attributeOf(node, "start"))).value_or(1);
    writer_.beginList(numbered ? std::optional(first) : std::nullopt);
  }

  bool isItem(const GumboNode* node) const {
    return tagOf(node) == GUMBO_TAG_LI && node != top_ && isList(tagOf(node->parent));
  }

  // A list that stands directly in another one belongs to the item before it.
  static bool isStrayList(const GumboNode* node) { return isList(tagOf(node)) && isList(tagOf(node->parent)); }

  bool isData(const GumboNode* node) const { return overview_.dataTables.contains(node); }

  // How many elements are open that mark text as this one does.
  int* countOf(GumboTag tag) {
    if (isHeading(tag)) return &headings_;
    switch (tag) {
      case GUMBO_TAG_B:
      case GUMBO_TAG_STRONG: return &bold_;
      case GUMBO_TAG_I:
      case GUMBO_TAG_EM: return &italic_;
      case GUMBO_TAG_S:
      case GUMBO_TAG_DEL:
      case GUMBO_TAG_STRIKE: return &strike_;
      case GUMBO_TAG_CODE:
      case GUMBO_TAG_KBD:
      case GUMBO_TAG_SAMP:
      case GUMBO_TAG_TT: return &code_;
      default: return nullptr;
    }
  }

  Marks marks() const {
    return {.bold = bold_ > 0 && headings_ == 0,
            .italic = italic_ > 0,
            .strike = strike_ > 0,
            .code = code_ > 0,
            .link = addresses_.empty() ? std::string() : addresses_.back()};
  }

  const Overview& overview_;
  const std::size_t enough_;
  const GumboNode* top_ = nullptr;
  MarkdownWriter writer_;
  Grid grid_;
  std::vector<std::string> addresses_;
  int headings_ = 0, bold_ = 0, italic_ = 0, strike_ = 0, code_ = 0;
  bool inTable_ = false, hasTitle_ = false;
};

}  // namespace

Result<std::string> htmlToMarkdown(std::string_view html, const std::string& pageAddress, std::size_t enough) {
  auto page = TRY(HTMLPage::parse(html));
  Surveyor surveyor(pageAddress);
  walk(
      page.root(), [&](auto node) { return surveyor.enter(node); }, [&](auto node) { surveyor.leave(node); });
  auto overview = surveyor.take();
  if (overview.main) {
    auto text = Converter(overview, enough).convert(overview.main);
    if (!text::isBlank(text)) return text;
  }
  return Converter(overview, enough).convert(page.root());
}

}  // namespace pelora::markup
