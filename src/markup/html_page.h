#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <span>
#include <string>
#include <string_view>

#include "markup/html_scanner.h"

namespace pelora::markup {

// What a part of a page is to a reader. Elements that don't differ in this share a kind.
enum class Kind : std::uint8_t {
  // clang-format off
  text, bold, italic, strike, code, link, phrase, image, lineBreak, button, formula,  // within a line
  paragraph, heading, list, numberedList, item, terms, term, quote, preformatted, rule, form, main, block,
  table, caption, rows, row, headerCell, cell,
  title, base, graphic, navigation, choice,
  hidden,   // shows no text
  raw,      // neither, and holds no elements whatever stands in it
  empty,    // neither, and holds nothing
  ignored,  // only its content counts
  // clang-format on
};

class Kinds {
 public:
  constexpr Kinds(std::initializer_list<Kind> kinds) {
    for (auto kind : kinds) bits_ |= std::uint64_t(1) << unsigned(kind);
  }
  constexpr bool has(Kind kind) const { return bits_ >> unsigned(kind) & 1; }
  constexpr Kinds operator|(Kinds other) const { return Kinds(bits_ | other.bits_); }
  constexpr Kinds operator~() const { return Kinds(~bits_); }

 private:
  constexpr explicit Kinds(std::uint64_t bits) : bits_(bits) {}

  std::uint64_t bits_ = 0;
};

inline constexpr Kinds lists = {Kind::list, Kind::numberedList};

// An element or a text.
struct HTMLNode {
  Kind kind;
  // How text is marked here. Pages let these overlap with other elements, so what a node stands in
  // doesn't tell.
  bool bold = false, italic = false, strike = false, code = false;
  const HTMLNode* link = nullptr;

  std::string_view text;  // or the name of the element
  std::span<const HTMLAttribute> attributes = {};
  HTMLNode *parent = nullptr, *firstChild = nullptr, *lastChild = nullptr, *next = nullptr;

  // An element's attribute; empty when it has none of that name.
  std::string_view attribute(std::string_view name) const {
    auto found = find(name);
    return found ? found->value : std::string_view();
  }
  const HTMLAttribute* find(std::string_view name) const;
  bool hasClass(std::string_view name) const;
};

// A web page as a tree, read much as browsers do. Any text is a page. The limits of depth that browsers
// have keep pages made to harm from taking more than a moment.
class HTMLPage {
 public:
  explicit HTMLPage(std::string_view html);

  const HTMLNode* root() const { return root_; }

 private:
  std::unique_ptr<std::pmr::monotonic_buffer_resource> memory_;  // holds the whole tree
  const HTMLNode* root_;
};

// Goes through `top` and all below it in the order of the page. `enter` tells whether to go into a
// node; `leave` is called for each that was gone into.
template <class Enter, class Leave>
void walk(const HTMLNode* top, Enter enter, Leave leave) {
  for (auto node = top;; node = node->next) {
    while (enter(node)) {
      if (!node->firstChild) {
        leave(node);
        break;
      }
      node = node->firstChild;
    }
    for (; node != top && !node->next; leave(node)) node = node->parent;
    if (node == top) return;
  }
}

// All text below a node as it stands in the page.
std::string textOf(const HTMLNode* node);

}  // namespace pelora::markup
