#include "markup/editor_to_markdown.h"

#include "markup/editor_document.h"
#include "markup/markdown_writer.h"

namespace pelora::markup {

namespace {

std::string textAt(const json::Value& attrs, const char* name) {
  auto value = attrs.find(name);
  return value != attrs.end() && value->is_string() ? value->get<std::string>() : std::string();
}

int numberAt(const json::Value& attrs, const char* name, int otherwise) {
  auto value = attrs.find(name);
  return value != attrs.end() && value->is_number_integer() ? value->get<int>() : otherwise;
}

Marks marksOf(const EditorNode& node) {
  Marks marks;
  for (const auto& mark : node.marks) {
    if (mark.type == "bold") marks.bold = true;
    if (mark.type == "italic") marks.italic = true;
    if (mark.type == "strike") marks.strike = true;
    if (mark.type == "code") marks.code = true;
    if (mark.type == "link") marks.link = textAt(mark.attrs, "href");
  }
  return marks;
}

std::string codeOf(const EditorNode& node) {
  std::string code = node.text;
  for (const auto& part : node.content) code += part.type == "hardBreak" ? "\n" : codeOf(part);
  return code;
}

void write(MarkdownWriter& writer, const EditorNode& node) {
  auto writeContent = [&] {
    for (const auto& part : node.content) write(writer, part);
  };
  if (node.type == "text") {
    writer.text(node.text, marksOf(node));
  } else if (node.type == "hardBreak") {
    writer.lineBreak();
  } else if (node.type == "heading") {
    writer.beginHeading(numberAt(node.attrs, "level", 1));
    writeContent();
    writer.endHeading();
  } else if (node.type == "codeBlock") {
    writer.codeBlock(codeOf(node), textAt(node.attrs, "language"));
  } else if (node.type == "horizontalRule") {
    writer.rule();
  } else if (node.type == "blockquote") {
    writer.beginQuote();
    writeContent();
    writer.endQuote();
  } else if (node.type == "bulletList" || node.type == "orderedList") {
    bool numbered = node.type == "orderedList";
    writer.beginList(numbered ? std::optional(numberAt(node.attrs, "start", 1)) : std::nullopt);
    for (const auto& item : node.content) {
      writer.beginItem();
      write(writer, item);
      writer.endItem();
    }
    writer.endList();
  } else if (!node.content.empty()) {
    writer.endBlock();
    writeContent();
    writer.endBlock();
  }
}

}  // namespace

std::string editorToMarkdown(std::string_view body) {
  auto document = json::decode<EditorNode>(body);
  bool isDocument = document && (document->type == "doc" || (!document->type.empty() && !document->content.empty()));
  if (!isDocument) return std::string(body);
  MarkdownWriter writer;
  write(writer, *document);
  return writer.take();
}

}  // namespace pelora::markup
