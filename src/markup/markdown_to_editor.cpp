#include "markup/markdown_to_editor.h"

#include "base/text.h"
#include "markup/editor_document.h"
#include "markup/entities.h"
#include "markup/markdown_line.h"
#include "markup/markdown_reader.h"

namespace pelora::markup {

namespace {

// Each node is two levels of JSON, of which readers take 500.
constexpr std::size_t deepest = 100;

std::string valueOf(const MD_ATTRIBUTE& attribute) {
  std::string value;
  for (unsigned i = 0, start = 0; start < attribute.size; start = attribute.substr_offsets[++i]) {
    std::string_view part(attribute.text + start, attribute.substr_offsets[i + 1] - start);
    value += attribute.substr_types[i] == MD_TEXT_ENTITY ? decodeEntities(part) : std::string(part);
  }
  return value;
}

// Browsers run scripts from addresses, and pass over blanks and control characters in the scheme.
bool isSafeAddress(std::string_view address) {
  std::string start;
  for (char c : address.substr(0, 64)) {
    if (static_cast<unsigned char>(c) > ' ') start += c;
  }
  start = text::lower(start);
  return !start.starts_with("javascript:") && !start.starts_with("vbscript:") && !start.starts_with("data:");
}

bool isLineBreak(std::string_view tag) {
  return text::sameIgnoringCase(tag, "<br>") || text::sameIgnoringCase(tag, "<br/>") ||
         text::sameIgnoringCase(tag, "<br />");
}

std::vector<EditorNode::Mark> markList(const Marks& marks) {
  std::vector<EditorNode::Mark> list;
  if (!marks.link.empty()) list.push_back({"link", {{"href", marks.link}}});
  if (marks.bold) list.push_back({"bold", {}});
  if (marks.italic) list.push_back({"italic", {}});
  if (marks.strike) list.push_back({"strike", {}});
  if (marks.code) list.push_back({"code", {}});
  return list;
}

class EditorBuilder {
 public:
  EditorNode take() {
    if (open_.front().content.empty()) open_.front().content.push_back({.type = "paragraph"});
    return std::move(open_.front());
  }

  void enterBlock(MD_BLOCKTYPE type, void* detail) {
    endText();
    switch (type) {
      case MD_BLOCK_QUOTE: return beginContainer({.type = "blockquote"});
      case MD_BLOCK_UL: return beginContainer({.type = "bulletList"});
      case MD_BLOCK_OL: return beginContainer(orderedList(static_cast<MD_BLOCK_OL_DETAIL*>(detail)->start));
      case MD_BLOCK_LI: return ignored_ > 0 ? void(++ignored_) : begin({.type = "listItem"});
      case MD_BLOCK_H: return begin(heading(static_cast<MD_BLOCK_H_DETAIL*>(detail)->level));
      case MD_BLOCK_CODE: return begin(codeBlock(valueOf(static_cast<MD_BLOCK_CODE_DETAIL*>(detail)->lang)));
      case MD_BLOCK_HR: return begin({.type = "horizontalRule"});
      case MD_BLOCK_TR: cells_ = 0; [[fallthrough]];
      case MD_BLOCK_P: return begin({.type = "paragraph"});
      case MD_BLOCK_TH:
      case MD_BLOCK_TD: return cells_++ > 0 ? addText(" | ") : void();
      default: return;
    }
  }

  void leaveBlock(MD_BLOCKTYPE type) {
    endText();
    switch (type) {
      case MD_BLOCK_QUOTE:
      case MD_BLOCK_UL:
      case MD_BLOCK_OL:
      case MD_BLOCK_LI: return endContainer();
      case MD_BLOCK_CODE: dropLastLineFeed(); [[fallthrough]];
      case MD_BLOCK_H:
      case MD_BLOCK_HR:
      case MD_BLOCK_TR:
      case MD_BLOCK_P: return end();
      default: return;
    }
  }

  void enterSpan(MD_SPANTYPE type, void* detail) {
    auto marks = marks_.back();
    if (type == MD_SPAN_STRONG) marks.bold = true;
    if (type == MD_SPAN_EM) marks.italic = true;
    if (type == MD_SPAN_DEL) marks.strike = true;
    if (type == MD_SPAN_CODE) marks.code = true;
    if (type == MD_SPAN_A || type == MD_SPAN_IMG) {
      auto address = valueOf(type == MD_SPAN_A ? static_cast<MD_SPAN_A_DETAIL*>(detail)->href
                                               : static_cast<MD_SPAN_IMG_DETAIL*>(detail)->src);
      if (marks.link.empty() && isSafeAddress(address)) marks.link = address;
    }
    marks_.push_back(std::move(marks));
    described_ = false;
  }

  void leaveSpan(MD_SPANTYPE type) {
    if (type == MD_SPAN_IMG && !described_) addText(std::string(marks_.back().link));
    // The parser miscounts where a bare address swallows the beginning of a mark.
    if (marks_.size() > 1) marks_.pop_back();
  }

  void text(MD_TEXTTYPE type, std::string_view text) {
    switch (type) {
      case MD_TEXT_BR: return addLineBreak();
      case MD_TEXT_SOFTBR: return addText(" ");
      case MD_TEXT_NULLCHAR: return addText("\uFFFD");
      case MD_TEXT_ENTITY: return addText(decodeEntities(text));
      case MD_TEXT_HTML: return isLineBreak(text) ? addLineBreak() : addText(text);
      default: return addText(text);
    }
  }

 private:
  static EditorNode orderedList(unsigned start) {
    EditorNode list{.type = "orderedList"};
    if (start != 1) list.attrs = {{"start", start}};
    return list;
  }
  static EditorNode heading(unsigned level) { return {.type = "heading", .attrs = {{"level", level}}}; }
  static EditorNode codeBlock(const std::string& language) {
    EditorNode block{.type = "codeBlock"};
    if (!language.empty()) block.attrs = {{"language", language}};
    return block;
  }

  void begin(EditorNode node) { open_.push_back(std::move(node)); }
  void end() {
    auto node = std::move(open_.back());
    open_.pop_back();
    open_.back().content.push_back(std::move(node));
  }

  // What is in a quote or list that stands too deep goes into the one around it.
  void beginContainer(EditorNode node) {
    if (ignored_ > 0 || open_.size() + 2 > deepest) {
      ++ignored_;
    } else {
      begin(std::move(node));
    }
  }
  void endContainer() {
    if (ignored_ > 0) return void(--ignored_);
    // The editor wants a paragraph in each quote, and first in each item.
    auto& [type, attrs, content, marks, text] = open_.back();
    bool lacksParagraph = type == "listItem" ? content.empty() || content[0].type != "paragraph" : content.empty();
    if (lacksParagraph) content.insert(content.begin(), {.type = "paragraph"});
    end();
  }

  bool inText() const {
    const auto& type = open_.back().type;
    return type == "paragraph" || type == "heading" || type == "codeBlock";
  }

  // The text of a short list item stands in no paragraph of its own.
  void beginImpliedParagraph() {
    if (inText()) return;
    begin({.type = "paragraph"});
    implied_ = true;
  }
  void endText() {
    marks_.resize(1);
    if (std::exchange(implied_, false)) end();
  }

  void addText(std::string_view text) {
    if (text.empty()) return;
    beginImpliedParagraph();
    described_ = true;
    auto& content = open_.back().content;
    if (content.empty() || content.back().type != "text" || lastMarks_ != marks_.back()) {
      content.push_back({.type = "text", .marks = markList(marks_.back())});
      lastMarks_ = marks_.back();
    }
    content.back().text += text;
  }

  void addLineBreak() {
    beginImpliedParagraph();
    open_.back().content.push_back({.type = "hardBreak"});
  }

  void dropLastLineFeed() {
    auto& content = open_.back().content;
    if (content.empty() || !content[0].text.ends_with('\n')) return;
    content[0].text.pop_back();
    if (content[0].text.empty()) content.clear();
  }

  std::vector<EditorNode> open_ = {{.type = "doc"}};
  std::vector<Marks> marks_ = {{}};
  Marks lastMarks_;
  bool implied_ = false, described_ = false;
  int ignored_ = 0, cells_ = 0;
};

}  // namespace

std::string markdownToEditor(std::string_view markdown) {
  EditorBuilder builder;
  readMarkdown(markdown, builder);
  return json::encode(builder.take());
}

}  // namespace pelora::markup
