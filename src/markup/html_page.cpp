#include "markup/html_page.h"

#include <array>

#include "base/text.h"
#include "markup/entities.h"

namespace pelora::markup {

namespace {

constexpr Kinds tableTexts = {Kind::cell, Kind::headerCell, Kind::caption};
constexpr Kinds tableParts = tableTexts | Kinds{Kind::table};  // no end tag reaches out of these
constexpr Kinds marks = {Kind::bold, Kind::italic, Kind::strike, Kind::code, Kind::link};
constexpr Kinds drawings = {Kind::graphic, Kind::formula};
constexpr Kinds inLine = marks | drawings | Kinds{Kind::phrase};
constexpr Kinds childless = {Kind::image, Kind::lineBreak, Kind::rule, Kind::base, Kind::raw, Kind::empty};
// A paragraph ends where one of these begins.
constexpr Kinds paragraphEnds = {Kind::paragraph, Kind::heading, Kind::list,  Kind::numberedList, Kind::item,
                                 Kind::terms,     Kind::term,    Kind::quote, Kind::preformatted, Kind::rule,
                                 Kind::form,      Kind::main,    Kind::block, Kind::table,        Kind::navigation};

Kind kindOf(std::string_view name) {
  using enum Kind;
  static constexpr std::pair<std::string_view, Kind> kinds[] = {
      {"a", link},          {"address", block},   {"area", empty},      {"article", block},     {"aside", block},
      {"audio", hidden},    {"b", bold},          {"base", base},       {"blockquote", quote},  {"body", ignored},
      {"br", lineBreak},    {"button", button},   {"canvas", hidden},   {"caption", caption},   {"center", block},
      {"code", code},       {"col", empty},       {"datalist", hidden}, {"dd", term},           {"del", strike},
      {"details", block},   {"dialog", block},    {"dir", list},        {"div", block},         {"dl", terms},
      {"dt", term},         {"em", italic},       {"embed", empty},     {"fieldset", block},    {"figcaption", block},
      {"figure", block},    {"footer", block},    {"form", form},       {"frame", empty},       {"h1", heading},
      {"h2", heading},      {"h3", heading},      {"h4", heading},      {"h5", heading},        {"h6", heading},
      {"head", ignored},    {"header", block},    {"hgroup", block},    {"hr", rule},           {"html", ignored},
      {"i", italic},        {"iframe", raw},      {"img", image},       {"input", empty},       {"kbd", code},
      {"legend", block},    {"li", item},         {"link", empty},      {"main", main},         {"math", formula},
      {"menu", list},       {"meta", empty},      {"nav", navigation},  {"noembed", raw},       {"noscript", hidden},
      {"object", hidden},   {"ol", numberedList}, {"p", paragraph},     {"param", empty},       {"pre", preformatted},
      {"s", strike},        {"samp", code},       {"script", raw},      {"search", navigation}, {"section", block},
      {"select", choice},   {"source", empty},    {"strike", strike},   {"strong", bold},       {"style", raw},
      {"summary", block},   {"svg", graphic},     {"table", table},     {"tbody", rows},        {"td", cell},
      {"template", hidden}, {"textarea", raw},    {"tfoot", rows},      {"th", headerCell},     {"thead", rows},
      {"title", title},     {"tr", row},          {"track", empty},     {"tt", code},           {"ul", list},
      {"video", hidden},    {"wbr", empty}};
  std::array<char, 12> buffer;
  if (name.size() > buffer.size()) return phrase;
  std::transform(name.begin(), name.end(), buffer.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
  std::string_view lower(buffer.data(), name.size());
  auto isBefore = [](const auto& known, std::string_view name) { return known.first < name; };
  auto found = std::lower_bound(std::begin(kinds), std::end(kinds), lower, isBefore);
  return found != std::end(kinds) && found->first == lower ? found->second : phrase;
}

// Puts the tree together. Pages leave out end tags and close elements in any order; this follows the rules
// of browsers as far as a reader would see the difference.
class Builder {
 public:
  Builder(std::string_view page, std::pmr::memory_resource* memory) : scanner_(page), memory_(memory) {
    open_.push_back({make(Kind::block, {})});
  }

  const HTMLNode* build() {
    HTMLScanner::Token token;
    while (scanner_.next(token)) {
      switch (token.type) {
        case token.words: addText(token.text); break;
        case token.startTag: start(token); break;
        case token.endTag: end(token.text); break;
      }
    }
    return open_.front().node;
  }

 private:
  struct Open {
    HTMLNode* node;
    bool ended = false;  // while elements in it go on
  };

  // The marks that text has at this place. They begin and end without regard to other elements.
  struct Format {
    std::array<int, 4> open = {};
    const HTMLNode* link = nullptr;

    int& of(Kind kind) { return open[std::size_t(kind) - std::size_t(Kind::bold)]; }
  };

  void start(const HTMLScanner::Token& token) {
    constexpr std::size_t deepest = 512;  // as in browsers: deeper elements stand beside each other
    if (open_.size() > deepest) closeDownTo(deepest);
    auto kind = kindOf(token.text);
    if (isInDrawing(kind)) {
      auto node = append(make(Kind::phrase, token.text));
      if (!token.closed) open(node);
      return;
    }
    if (kind == Kind::raw) scanner_.rawText(token.text);
    if (isInChoice(kind) || kind == Kind::ignored || !makeRoom(kind)) return;
    auto node = append(make(kind, token.text));
    node->attributes = keep(token.attributes);
    if (childless.has(kind) || (drawings.has(kind) && token.closed)) return;
    if (drawings.has(kind)) drawing_ = open_.size();
    open(node);
    if (kind == Kind::title) addText(scanner_.rawText(token.text));
    if (kind == Kind::link) {
      format_.link = node;
    } else if (marks.has(kind)) {
      ++format_.of(kind);
    }
  }

  // Whether an element belongs to a drawing, where names mean something else. One that can't ends the drawing.
  bool isInDrawing(Kind kind) {
    constexpr Kinds strangers =
        paragraphEnds | Kinds{Kind::bold, Kind::italic, Kind::code, Kind::image, Kind::lineBreak};
    if (drawing_ == 0) return false;
    if (!strangers.has(kind) || find(std::string_view("foreignObject"), drawings) > 0) return true;
    closeDownTo(drawing_);
    return false;
  }

  // Whether an element stands in a list to choose from, where it means nothing. An input, another list or a part of
  // a table tells that the list should have ended.
  bool isInChoice(Kind kind) {
    constexpr Kinds strangers = tableParts | Kinds{Kind::empty, Kind::choice, Kind::rows, Kind::row};
    if (top().kind != Kind::choice) return false;
    if (!strangers.has(kind)) return true;
    closeDownTo(open_.size() - 1);
    return false;
  }

  // Closes what can't hold an element of this kind. False where it has no meaning.
  bool makeRoom(Kind kind) {
    if (kind == Kind::caption || kind == Kind::rows) return closeWithin({Kind::table});
    if (kind == Kind::row) return closeWithin({Kind::table, Kind::rows});
    if (tableTexts.has(kind)) {
      if (!closeWithin({Kind::table, Kind::rows, Kind::row})) return false;
      if (top().kind != Kind::row) open(append(make(Kind::row, "tr")));
    }
    if (kind == Kind::item) close(Kinds{kind}, lists | tableParts);
    if (kind == Kind::term) close(Kinds{kind}, tableParts | Kinds{Kind::terms});
    if (kind == Kind::table || kind == Kind::button) close(Kinds{kind}, tableParts);
    if (kind == Kind::link) close(Kinds{kind}, ~inLine);
    if (paragraphEnds.has(kind)) closeParagraph();
    if (kind == Kind::heading && top().kind == kind) closeDownTo(open_.size() - 1);
    return true;
  }

  void end(std::string_view name) {
    auto kind = kindOf(name);
    if (marks.has(kind)) endMark(kind);
    switch (kind) {
      case Kind::lineBreak: append(make(kind, name)); return;
      case Kind::paragraph:
        if (!closeParagraph()) append(make(kind, name));
        return;
      case Kind::form: return endForm();
      case Kind::heading: close(Kinds{kind}, tableParts); return;
      case Kind::item: close(Kinds{kind}, lists | tableParts); return;
      case Kind::table: close(Kinds{kind}, {}); return;
      case Kind::caption:
      case Kind::rows:
      case Kind::row:
      case Kind::headerCell:
      case Kind::cell: close(Kinds{kind}, {Kind::table}); return;
      default: close(name, inLine.has(kind) ? ~inLine : tableParts);
    }
  }

  void endMark(Kind kind) {
    auto outside = outside_.empty() ? Format() : outside_.back();
    if (kind == Kind::link) {
      format_.link = outside.link;
    } else if (format_.of(kind) > outside.of(kind)) {
      --format_.of(kind);
    }
  }

  // Forms end where their tag says, but what begins in one may go on behind it.
  void endForm() {
    closeParagraph();
    auto form = find(Kinds{Kind::form}, tableParts);
    if (form == 0) return;
    open_[form].ended = true;
    closeDownTo(open_.size());
  }

  static bool is(const HTMLNode& node, Kinds wanted) { return wanted.has(node.kind); }
  static bool is(const HTMLNode& node, std::string_view name) { return text::sameIgnoringCase(node.text, name); }

  // The innermost open element of this name or these kinds that isn't beyond one of `barriers`; 0 when there is none.
  std::size_t find(auto wanted, Kinds barriers) const {
    for (auto i = open_.size() - 1; i > 0; --i) {
      if (is(*open_[i].node, wanted)) return i;
      if (barriers.has(open_[i].node->kind)) break;
    }
    return 0;
  }

  bool close(auto wanted, Kinds barriers) {
    auto found = find(wanted, barriers);
    if (found > 0) closeDownTo(found);
    return found > 0;
  }
  bool closeParagraph() { return close(Kinds{Kind::paragraph}, tableParts | Kinds{Kind::button}); }
  bool closeWithin(Kinds kinds) {
    auto found = find(kinds, {});
    if (found > 0) closeDownTo(found + 1);
    return found > 0;
  }

  void closeDownTo(std::size_t count) {
    while (open_.size() > count || open_.back().ended) {
      if (tableTexts.has(top().kind)) {
        format_ = outside_.back();
        outside_.pop_back();
      }
      open_.pop_back();
    }
    if (open_.size() <= drawing_) drawing_ = 0;
  }

  void open(HTMLNode* node) {
    if (tableTexts.has(node->kind)) outside_.push_back(format_);
    open_.push_back({node});
  }

  HTMLNode& top() { return *open_.back().node; }

  void addText(std::string_view text) {
    if (text.empty()) return;
    append(make(Kind::text, text.find('&') == text.npos ? text : keep(decodeEntities(text))));
  }

  HTMLNode* make(Kind kind, std::string_view text) {
    void* place = memory_->allocate(sizeof(HTMLNode), alignof(HTMLNode));
    return new (place) HTMLNode{.kind = kind,
                                .bold = format_.of(Kind::bold) > 0,
                                .italic = format_.of(Kind::italic) > 0,
                                .strike = format_.of(Kind::strike) > 0,
                                .code = format_.of(Kind::code) > 0,
                                .link = format_.link,
                                .text = text};
  }

  HTMLNode* append(HTMLNode* node) {
    auto& parent = top();
    node->parent = &parent;
    (parent.lastChild ? parent.lastChild->next : parent.firstChild) = node;
    return parent.lastChild = node;
  }

  std::string_view keep(std::string_view text) {
    auto place = static_cast<char*>(memory_->allocate(text.size(), 1));
    std::copy(text.begin(), text.end(), place);
    return {place, text.size()};
  }

  std::span<const HTMLAttribute> keep(const std::vector<HTMLAttribute>& attributes) {
    auto size = attributes.size() * sizeof(HTMLAttribute);
    auto place = static_cast<HTMLAttribute*>(memory_->allocate(size, alignof(HTMLAttribute)));
    std::uninitialized_copy(attributes.begin(), attributes.end(), place);
    std::span kept(place, attributes.size());
    for (auto& [name, value] : kept) {
      if (value.find('&') != value.npos) value = keep(decodeEntities(value, true));
    }
    return kept;
  }

  HTMLScanner scanner_;
  std::pmr::memory_resource* const memory_;
  std::vector<Open> open_;
  std::size_t drawing_ = 0;  // its place among the open elements; 0: there is none
  Format format_;
  std::vector<Format> outside_;  // of each open cell
};

}  // namespace

HTMLPage::HTMLPage(std::string_view html)
    : memory_(std::make_unique<std::pmr::monotonic_buffer_resource>(html.size() * 4 + 4096)) {
  auto copy = static_cast<char*>(memory_->allocate(html.size() + 1, 1)), end = copy;
  for (auto c = html.begin(); c != html.end(); ++c) {
    bool isLineEnd = *c == '\r' && c + 1 != html.end() && c[1] == '\n';
    if (*c != '\0' && !isLineEnd) *end++ = *c == '\r' ? '\n' : *c;
  }
  root_ = Builder({copy, std::size_t(end - copy)}, memory_.get()).build();
}

const HTMLAttribute* HTMLNode::find(std::string_view name) const {
  auto isSame = [&](const auto& attribute) { return text::sameIgnoringCase(attribute.name, name); };
  auto found = std::find_if(attributes.begin(), attributes.end(), isSame);
  return found == attributes.end() ? nullptr : &*found;
}

bool HTMLNode::hasClass(std::string_view name) const {
  auto names = text::split(attribute("class"), " ");
  return std::find(names.begin(), names.end(), name) != names.end();
}

std::string textOf(const HTMLNode* node) {
  std::string text;
  auto add = [&](const HTMLNode* part) {
    if (part->kind == Kind::text) text += part->text;
    return true;
  };
  walk(node, add, [](auto) {});
  return text;
}

}  // namespace pelora::markup
