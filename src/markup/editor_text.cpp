#include "markup/editor_text.h"

#include "markup/editor_document.h"

namespace pelora::markup {

namespace {

void addText(const EditorNode& node, std::string& text) {
  text += node.type == "mention" ? mentionedIn(node) : node.text;
  for (const auto& part : node.content) addText(part, text);
  bool endsLine = node.type == "hardBreak" || !node.content.empty();
  if (endsLine && !text.empty() && !text.ends_with('\n')) text += '\n';
}

}  // namespace

std::string editorText(std::string_view body) {
  auto document = readEditorDocument(body);
  if (!document) return std::string(body);
  std::string text;
  addText(*document, text);
  if (text.ends_with('\n')) text.pop_back();
  return text;
}

}  // namespace pelora::markup
