#include "markup/editor_to_markdown.h"

#include "markup/editor_document.h"
#include "markup/markdown_writer.h"
#include "markup/table_grid.h"

namespace pelora::markup {

namespace {

std::string textAt(const json::Value& attrs, const char* name) {
  auto value = attrs.find(name);
  return value != attrs.end() && value->is_string() ? value->get<std::string>() : std::string();
}

bool isTrueAt(const json::Value& attrs, const char* name) {
  auto value = attrs.find(name);
  return value != attrs.end() && *value == true;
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

class DocumentConverter {
 public:
  std::string convert(const EditorNode& document) {
    write(document);
    return writer_.take();
  }

 private:
  void write(const EditorNode& node) {
    if (node.type == "text") {
      writer_.text(node.text, marksOf(node));
    } else if (node.type == "hardBreak") {
      writer_.lineBreak();
    } else if (node.type == "image") {
      writeImage(node);
    } else if (node.type == "mention") {
      writer_.text(mentionedIn(node), marksOf(node));
    } else if (node.type == "heading") {
      writer_.beginHeading(numberAt(node.attrs, "level", 1));
      writeContent(node);
      writer_.endHeading();
    } else if (node.type == "codeBlock") {
      writer_.codeBlock(codeOf(node), textAt(node.attrs, "language"));
    } else if (node.type == "horizontalRule") {
      writer_.rule();
    } else if (node.type == "blockquote") {
      writer_.beginQuote();
      writeContent(node);
      writer_.endQuote();
    } else if (node.type == "bulletList" || node.type == "orderedList" || node.type == "taskList") {
      writeList(node);
    } else if (node.type == "table" && !writer_.isInCell()) {
      writeTable(node);
    } else if (!node.content.empty()) {
      writer_.endBlock();
      writeContent(node);
      writer_.endBlock();
    }
  }

  void writeContent(const EditorNode& node) {
    bool isLine = node.type == "paragraph" || node.type == "heading";
    for (const auto& part : node.content) {
      bool standsAlone = part.type == "image" && !isLine;
      if (standsAlone) writer_.endBlock();
      write(part);
      if (standsAlone) writer_.endBlock();
      if (node.type == "taskItem") writer_.keepItem();  // only text stands beside a box
    }
  }

  void writeImage(const EditorNode& image) {
    auto address = textAt(image.attrs, "src");
    if (address.starts_with("data:")) address.clear();  // megabytes that no reader can do anything with
    writer_.image(address, textAt(image.attrs, "alt"), textAt(image.attrs, "title"), marksOf(image));
  }

  void writeList(const EditorNode& list) {
    auto number = list.type == "orderedList" ? std::optional(numberAt(list.attrs, "start", 1)) : std::nullopt;
    writer_.beginList(number, list.type == "taskList");
    for (const auto& item : list.content) {
      bool hasBox = item.type == "taskItem";
      writer_.beginItem(hasBox ? std::optional(isTrueAt(item.attrs, "checked")) : std::nullopt);
      write(item);
      writer_.keepItem();
      writer_.endItem();
    }
    writer_.endList();
  }

  void writeTable(const EditorNode& table) {
    TableGrid<std::string> grid;
    for (const auto& row : table.content) {
      grid.beginRow();
      for (const auto& cell : row.content) {
        writer_.beginCell();
        writeContent(cell);
        grid.add(writer_.takeCell(), numberAt(cell.attrs, "colspan", 1), numberAt(cell.attrs, "rowspan", 1));
      }
    }
    auto rows = grid.take();
    if (!beginsWithHeader(table)) rows.insert(rows.begin(), {""});  // Markdown has no table without one
    writer_.table(rows);
  }

  static bool beginsWithHeader(const EditorNode& table) {
    if (table.content.empty()) return true;
    const auto& cells = table.content[0].content;
    return std::all_of(cells.begin(), cells.end(), [](auto& cell) { return cell.type == "tableHeader"; });
  }

  MarkdownWriter writer_{true};
};

}  // namespace

std::string editorToMarkdown(std::string_view body) {
  auto document = readEditorDocument(body);
  return document ? editorToMarkdown(*document) : std::string(body);
}

std::string editorToMarkdown(const EditorNode& document) { return DocumentConverter().convert(document); }

std::vector<std::string> blocksToMarkdown(const std::vector<const EditorNode*>& blocks) {
  DocumentConverter converter;  // one for all, as lists in a row are marked differently
  std::vector<std::string> texts;
  for (const auto* block : blocks) {
    texts.push_back(converter.convert(*block));
    if (!texts.back().empty()) texts.back().pop_back();  // the line feed
  }
  return texts;
}

}  // namespace pelora::markup
