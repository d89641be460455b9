#include "markup/node_kinds.h"

#include "base/text.h"

namespace pelora::markup {

std::string_view kindOf(const EditorNode& node) {
  static constexpr std::pair<std::string_view, std::string_view> kinds[] = {{"heading", "paragraph"},
                                                                            {"orderedList", "bulletList"},
                                                                            {"taskList", "bulletList"},
                                                                            {"taskItem", "listItem"},
                                                                            {"tableHeader", "tableCell"}};
  for (auto [type, kind] : kinds) {
    if (node.type == type) return kind;
  }
  return node.type;
}

bool isLine(const EditorNode& node) { return kindOf(node) == "paragraph"; }

bool hasForm(const EditorNode& block, bool inCell) {
  return isLine(block) || (!inCell && text::isOneOf(kindOf(block), {"bulletList", "blockquote", "codeBlock",
                                                                    "horizontalRule", "table", "image"}));
}

bool isBox(const EditorNode& node, bool inCell) {
  auto isBlock = [&](auto& part) { return hasForm(part, inCell) ? part.type != "image" : isBox(part, inCell); };
  return !hasForm(node, inCell) && std::any_of(node.content.begin(), node.content.end(), isBlock);
}

bool returns(const EditorNode& before, const EditorNode& seen) {
  return kindOf(before) == kindOf(seen) || (!hasForm(before) && isLine(seen));
}

}  // namespace pelora::markup
