#pragma once

#include <gumbo.h>

#include <memory>
#include <memory_resource>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace pelora::markup {

// A web page as a tree. Any text is a page; only one that is built to keep a parser busy is refused.
class HTMLPage {
 public:
  static Result<HTMLPage> parse(std::string_view html);

  const GumboNode* root() const { return root_; }

 private:
  HTMLPage() = default;

  std::unique_ptr<std::pmr::monotonic_buffer_resource> memory_;  // holds the whole tree
  const GumboNode* root_ = nullptr;
};

bool isElement(const GumboNode* node);
GumboTag tagOf(const GumboNode* node);  // GUMBO_TAG_LAST for what is no element
bool isTextNode(const GumboNode* node);

// An element's attribute; empty when it has none of that name.
std::string_view attributeOf(const GumboNode* node, const char* name);
bool hasAttribute(const GumboNode* node, const char* name);
bool hasClass(const GumboNode* node, std::string_view name);

// Goes through `top` and all below it in the order of the page. `enter` tells whether to go into a
// node; `leave` is called for each that was gone into. Pages may nest deeper than a stack.
template <class Enter, class Leave>
void walk(const GumboNode* top, Enter enter, Leave leave) {
  struct Open {
    const GumboNode* node;
    unsigned next = 0;
  };
  std::vector<Open> open;
  if (enter(top)) open.push_back({top});
  while (!open.empty()) {
    auto& [node, next] = open.back();
    const auto& children = node->type == GUMBO_NODE_DOCUMENT ? node->v.document.children : node->v.element.children;
    bool hasChildren = node->type == GUMBO_NODE_DOCUMENT || isElement(node);
    if (!hasChildren || next == children.length) {
      leave(node);
      open.pop_back();
    } else if (auto child = static_cast<const GumboNode*>(children.data[next++]); enter(child)) {
      open.push_back({child});
    }
  }
}

// All text below a node as it stands in the page, without scripts and styles.
std::string textOf(const GumboNode* node);

// What "&eacute;" and its like stand for; the text itself when it names nothing.
std::string decodeEntity(std::string_view entity);

}  // namespace pelora::markup
