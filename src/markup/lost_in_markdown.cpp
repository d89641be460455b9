#include "markup/lost_in_markdown.h"

#include <set>

#include "base/text.h"
#include "markup/editor_document.h"
#include "markup/editor_to_markdown.h"
#include "markup/markdown_to_editor.h"
#include "markup/mend_markdown.h"

namespace pelora::markup {

namespace {

// An editor writes many attributes by default.
bool isDefault(std::string_view name, const json::Value& value) {
  if (text::isOneOf(name, {"id", "uid", "uuid", "blockId", "nodeId", "data-id"})) return true;
  if (text::isOneOf(name, {"start", "colspan", "rowspan", "type"}) && (value == 1 || value == "1")) return true;
  if (name == "textAlign" && (value == "left" || value == "start")) return true;
  if (name == "dir" && (value == "ltr" || value == "auto")) return true;
  return value.empty() || value == "" || value == false || value == 0;
}

// The nodes, marks and attributes that somebody has set, and how often: "mention", "image.width".
using Things = std::map<std::string, int>;

void count(const std::string& type, const json::Value& attributes, Things& things) {
  bool isCommon =
      text::isOneOf(type, {"doc", "paragraph", "hardBreak", "tableRow", "tableCell", "tableHeader", "textStyle"});
  if (!isCommon) ++things[type];
  for (const auto& [name, value] : attributes.items()) {
    if (!isDefault(name, value)) ++things[type + '.' + name];
  }
}

// `marks` are those of the text before, as one may reach over several.
void countAll(const EditorNode& node, std::set<std::string>& marks, Things& things) {
  bool isText = node.type == "text", isLine = node.type == "paragraph" || node.type == "heading";
  if (isText ? text::isBlank(node.text) : isLine && node.content.empty()) return;
  if (isText || node.type == "image") {
    auto before = std::exchange(marks, {});
    for (const auto& mark : node.marks) {
      bool isNew = !before.contains(*marks.insert(json::encode(mark)).first);
      if (isNew) count(mark.type, mark.type == "link" ? json::Value() : mark.attrs, things);
    }
  }
  if (!isText) count(node.type, node.attrs, things);
  for (const auto& part : node.content) countAll(part, marks, things);
}

Things thingsIn(const EditorNode& document) {
  std::set<std::string> marks;
  Things things;
  countAll(document, marks, things);
  return things;
}

}  // namespace

bool losesInMarkdown(const EditorNode& block, const EditorStyle& style) {
  const auto read = toEditorDocument(mendMarkdown(editorToMarkdown(block)), style);
  auto after = thingsIn(read);
  const auto before = thingsIn(block);
  return std::any_of(before.begin(), before.end(), [&](auto& thing) { return thing.second > after[thing.first]; });
}

}  // namespace pelora::markup
