#include "markup/markdown_to_editor.h"

#include "base/text.h"
#include "markup/editor_document.h"
#include "markup/entities.h"
#include "markup/markdown_line.h"
#include "markup/markdown_reader.h"
#include "markup/wide_tables.h"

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

// Empty for one that can run scripts. Browsers pass over blanks and control characters in the scheme.
std::string safeAddress(const MD_ATTRIBUTE& attribute) {
  auto address = valueOf(attribute);
  std::string start;
  for (char c : std::string_view(address).substr(0, 64)) {
    if (static_cast<unsigned char>(c) > ' ') start += c;
  }
  start = text::lower(start);
  bool runs = start.starts_with("javascript:") || start.starts_with("vbscript:") || start.starts_with("data:");
  return runs ? std::string() : address;
}

bool isLineBreak(std::string_view tag) {
  return text::sameIgnoringCase(tag, "<br>") || text::sameIgnoringCase(tag, "<br/>") ||
         text::sameIgnoringCase(tag, "<br />");
}

std::vector<EditorNode::Mark> markList(const Marks& marks, const std::string& link) {
  std::vector<EditorNode::Mark> list;
  if (!link.empty()) list.push_back({"link", {{"href", link}}});
  if (marks.bold) list.push_back({"bold", {}});
  if (marks.italic) list.push_back({"italic", {}});
  if (marks.strike) list.push_back({"strike", {}});
  if (marks.code) list.push_back({"code", {}});
  return list;
}

class EditorBuilder {
 public:
  EditorBuilder(const WideTables& source, bool imagesInText)
      : source_(source.markdown), columns_(source.columns), imagesInText_(imagesInText) {}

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
      case MD_BLOCK_TABLE: return begin({.type = "table"});
      case MD_BLOCK_TR: return begin({.type = "tableRow"});
      case MD_BLOCK_TH: return beginCell("tableHeader");
      case MD_BLOCK_TD: return beginCell("tableCell");
      case MD_BLOCK_P: return begin({.type = "paragraph"});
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
      case MD_BLOCK_TR: return end();
      case MD_BLOCK_P: return endParagraph();
      case MD_BLOCK_TH:
      case MD_BLOCK_TD: return endCell();
      case MD_BLOCK_TABLE: return endTable();
      default: return;
    }
  }

  void enterSpan(MD_SPANTYPE type, void* detail) {
    auto marks = marks_.back();
    if (type == MD_SPAN_STRONG) marks.bold = true;
    if (type == MD_SPAN_EM) marks.italic = true;
    if (type == MD_SPAN_DEL) marks.strike = true;
    if (type == MD_SPAN_CODE) marks.code = true;
    if (type == MD_SPAN_A && links_++ == 0) link_ = safeAddress(static_cast<MD_SPAN_A_DETAIL*>(detail)->href);
    if (type == MD_SPAN_IMG && images_++ == 0) {
      const auto& [source, title] = *static_cast<MD_SPAN_IMG_DETAIL*>(detail);
      image_ = {.address = safeAddress(source), .title = valueOf(title)};
    }
    marks_.push_back(std::move(marks));
  }

  void leaveSpan(MD_SPANTYPE type) {
    // The parser miscounts where a bare address swallows the beginning of a mark.
    if (marks_.size() > 1) marks_.pop_back();
    if (type == MD_SPAN_A && links_ > 0 && --links_ == 0) link_.clear();
    if (type == MD_SPAN_IMG && images_ > 0 && --images_ == 0) addImage();
  }

  void text(MD_TEXTTYPE type, std::string_view text) {
    if (type != MD_TEXT_NULLCHAR && text.starts_with('\0')) text.remove_prefix(1);  // it came as such before
    switch (type) {
      case MD_TEXT_BR: return addLineBreak();
      case MD_TEXT_SOFTBR: return addText(" ");
      case MD_TEXT_NULLCHAR: return addText("\uFFFD");
      case MD_TEXT_ENTITY: return addText(decodeEntities(text));
      case MD_TEXT_HTML: return addTag(text);
      case MD_TEXT_CODE:
        if (open_.back().type == "codeBlock") return addCode(text);
        return addText(inCell_ ? text::replaceAll(std::string(text), "\\|", "|") : text);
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
    bool isItem = type == "listItem" || type == "taskItem";
    bool lacksParagraph = content.empty() || (isItem && content[0].type != "paragraph");
    if (lacksParagraph) content.insert(content.begin(), {.type = "paragraph"});
    if (isItem) return endItem();
    end();
  }

  // The editor keeps items with a box to check in lists of their own.
  void endItem() {
    auto item = std::move(open_.back());
    open_.pop_back();
    auto& list = open_.back();
    bool hasBox = item.type == "taskItem", isTaskList = list.type == "taskList";
    if (hasBox != isTaskList) {
      auto other = hasBox ? "taskList" : "bulletList";
      if (list.content.empty()) {
        list = {.type = other};
      } else {
        end();
        begin({.type = other});
      }
    }
    open_.back().content.push_back(std::move(item));
  }

  // "[x] " at the start of an item.
  void takeBox(std::string_view& text) {
    bool isBox = text.starts_with("[ ]") || text.starts_with("[x]") || text.starts_with("[X]");
    if (!isBox || (text.size() > 3 && text[3] != ' ') || marks_.back() != Marks{} || links_ > 0) return;
    const auto& paragraph = open_.back();
    auto& item = open_[open_.size() - 2];
    if (paragraph.type != "paragraph" || !paragraph.content.empty() || item.type != "listItem" || !item.content.empty())
      return;
    item = {.type = "taskItem", .attrs = {{"checked", text[1] != ' '}}};
    text.remove_prefix(std::min<std::size_t>(text.size(), 4));
  }

  void beginCell(std::string type) {
    begin({.type = std::move(type)});
    inCell_ = true;
  }
  void endCell() {
    if (open_.back().content.empty()) open_.back().content.push_back({.type = "paragraph"});
    end();
    inCell_ = false;
  }

  // A table without a header has an empty one in Markdown. Columns that were only added in case go again.
  void endTable() {
    auto& rows = open_.back().content;
    auto isEmpty = [](const EditorNode& cell) {
      return cell.content[0].type == "paragraph" && cell.content[0].content.empty();
    };
    auto endsEmpty = [&](const EditorNode& row) { return isEmpty(row.content.back()); };
    for (auto columns = columns_[tables_++]; rows[0].content.size() > columns;) {
      if (!std::all_of(rows.begin(), rows.end(), endsEmpty)) break;
      for (auto& row : rows) row.content.pop_back();
    }
    if (rows.size() > 1 && std::all_of(rows[0].content.begin(), rows[0].content.end(), isEmpty))
      rows.erase(rows.begin());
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
    if (std::exchange(images_, 0) > 0) addImage();
    marks_.assign(1, {});
    links_ = 0;
    link_.clear();
    if (std::exchange(implied_, false)) endParagraph();
  }

  // An image that stands alone is a block of its own, unless the editor has images in its paragraphs.
  // Where images stand between the paragraphs, so does one that has a line of its own.
  void endParagraph() {
    const auto content = std::move(open_.back().content);
    open_.pop_back();
    auto& blocks = open_.back().content;
    auto isBreak = [&](std::size_t i) { return i >= content.size() || content[i].type == "hardBreak"; };
    std::vector<EditorNode> text;
    for (std::size_t i = 0; i < content.size(); ++i) {
      bool isImage = !imagesInText_ && content[i].type == "image" && content[i].marks.empty();
      if (isImage && (i == 0 || isBreak(i - 1)) && isBreak(i + 1)) {
        if (!text.empty()) text.pop_back();
        if (!text.empty()) blocks.push_back({.type = "paragraph", .content = std::exchange(text, {})});
        blocks.push_back(content[i++]);
      } else {
        text.push_back(content[i]);
      }
    }
    if (!text.empty() || content.empty()) blocks.push_back({.type = "paragraph", .content = std::move(text)});
  }

  void addText(std::string_view text) {
    if (text.empty()) return;
    if (images_ > 0) return void(image_.description += text);
    beginImpliedParagraph();
    takeBox(text);
    if (text.empty()) return;
    auto& content = open_.back().content;
    if (content.empty() || content.back().type != "text" || lastMarks_ != marks_.back() || lastLink_ != link_) {
      content.push_back({.type = "text", .marks = marksHere()});
      lastMarks_ = marks_.back();
      lastLink_ = link_;
    }
    content.back().text += text;
  }

  std::vector<EditorNode::Mark> marksHere() { return markList(marks_.back(), hasRoomFor(link_) ? link_ : ""); }

  // Each piece of a link's text has its address, and many links and images may share one: in a text made to harm
  // they would take thousands of times its size.
  bool hasRoomFor(const std::string& address) {
    if (address.size() > addressRoom_) return false;
    addressRoom_ -= address.size();
    return true;
  }

  // The parser turns the tabs before a line into blanks, which come in texts of its own.
  void addCode(std::string_view text) {
    auto place = placeIn(source_, text);
    if (!place && text != "\n") return void(indent_ += text.size());
    if (place && indent_ > 0) addText(blanksBefore(*place));
    indent_ = 0;
    addText(text);
  }

  // As they stand in the source, so many columns wide.
  std::string_view blanksBefore(std::size_t end) const {
    auto begin = source_.substr(0, end).rfind('\n') + 1;
    auto next = [&](std::size_t column, std::size_t at) {
      return source_[at] == '\t' ? column / 4 * 4 + 4 : column + 1;
    };
    std::size_t width = 0, column = 0;
    for (auto at = begin; at < end; ++at) width = next(width, at);
    while (begin < end && next(column, begin) + indent_ <= width) column = next(column, begin++);
    return source_.substr(begin, end - begin);
  }

  // Tags have no meaning but for those that stand where Markdown has no form of its own.
  void addTag(std::string_view tag) {
    if (isLineBreak(tag)) return addLineBreak();
    static constexpr std::pair<std::string_view, bool Marks::*> tags[] = {
        {"</b>", &Marks::bold}, {"</i>", &Marks::italic}, {"</s>", &Marks::strike}};
    for (auto [end, mark] : tags) {
      bool begins = tag.size() == 3 && tag[1] == end[2];
      if (tag == end && marks_.back().*mark) return void(marks_.back().*mark = false);
      if (begins && endsSoon(tag, end)) return void(marks_.back().*mark = true);
    }
    addText(tag);
  }

  bool endsSoon(std::string_view tag, std::string_view end) const {
    auto rest = source_.substr(tag.data() - source_.data(), 1000);
    return rest.substr(0, rest.find("\n\n")).find(end) != rest.npos;
  }

  void addLineBreak() {
    if (images_ > 0) return addText(" ");
    beginImpliedParagraph();
    auto& content = open_.back().content;
    if (inCell_ && !content.empty() && content.back().type == "hardBreak") {  // an empty line
      content.pop_back();
      endParagraph();
      begin({.type = "paragraph"});
    } else {
      content.push_back({.type = "hardBreak"});
    }
  }

  void addImage() {
    auto [address, description, title] = std::exchange(image_, {});
    if (address.empty() || !hasRoomFor(address + title)) return addText(description);
    beginImpliedParagraph();
    EditorNode image{.type = "image", .attrs = {{"src", address}}, .marks = marksHere()};
    if (!description.empty()) image.attrs["alt"] = description;
    if (!title.empty()) image.attrs["title"] = title;
    open_.back().content.push_back(std::move(image));
  }

  void dropLastLineFeed() {
    auto& content = open_.back().content;
    if (content.empty() || !content[0].text.ends_with('\n')) return;
    content[0].text.pop_back();
    if (content[0].text.empty()) content.clear();
  }

  struct Image {
    std::string address, description, title;
  };

  const std::string_view source_;
  const std::vector<std::size_t>& columns_;  // that each table had
  std::size_t tables_ = 0;                   // that have ended
  const bool imagesInText_;
  std::vector<EditorNode> open_ = {{.type = "doc"}};
  std::vector<Marks> marks_ = {{}};  // without links
  std::string link_;
  int links_ = 0;  // open ones: a bare address may stand in another's text
  Marks lastMarks_;
  std::string lastLink_;
  std::size_t addressRoom_ = (1 << 20) + 4 * source_.size();
  Image image_;
  int images_ = 0;  // open ones: a description may hold others
  int ignored_ = 0;
  std::size_t indent_ = 0;  // of the line of code that follows
  bool implied_ = false, inCell_ = false;
};

bool hasImageInText(const EditorNode& node) {
  bool isText = node.type == "paragraph" || node.type == "heading";
  return std::any_of(node.content.begin(), node.content.end(),
                     [&](auto& part) { return part.type == "image" ? isText : hasImageInText(part); });
}

void findMentions(const EditorNode& node, std::map<std::string, json::Value>& mentions) {
  for (const auto& part : node.content) findMentions(part, mentions);
  if (node.type != "mention") return;
  auto [known, isNew] = mentions.emplace(mentionedIn(node), node.attrs);
  if (!isNew && known->second != node.attrs) known->second = nullptr;
}

// Whether a name goes on with this character. Quotation marks end it, and so does whatever stands right beside it in
// languages without blanks.
bool isOfName(char32_t c) { return c < 0x80 ? std::isalnum(int(c)) != 0 : c >= U'À' && c < U'\u2000'; }

// Cuts a text at those whom it mentions.
std::vector<EditorNode> withMentions(EditorNode part, const std::map<std::string, json::Value>& mentions) {
  std::vector<EditorNode> parts;
  const std::string text = std::move(part.text);
  auto add = [&](std::size_t begin, std::size_t end) {
    if (begin == end) return;
    parts.push_back({.type = part.type, .marks = part.marks, .text = text.substr(begin, end - begin)});
  };
  std::size_t done = 0;
  for (auto at = text.find('@'); at != text.npos; at = text.find('@', at + 1)) {
    auto isHere = [&](const auto& mention) {
      const auto& [name, attributes] = mention;
      return text.compare(at, name.size(), name) == 0 &&
             !isOfName(firstCharacter(std::string_view(text).substr(at + name.size())));
    };
    auto mention = std::find_if(mentions.rbegin(), mentions.rend(), isHere);  // "@Ana Li" comes before "@Ana"
    bool isAddress = isOfName(lastCharacter(std::string_view(text).substr(0, at)));
    if (isAddress || mention == mentions.rend() || mention->second.is_null()) continue;
    add(done, at);
    parts.push_back({.type = "mention", .attrs = mention->second, .marks = part.marks});
    done = at + mention->first.size();
  }
  add(done, text.size());
  return parts;
}

// Turns "@Ana" back into a mention where that is clear.
void restoreMentions(EditorNode& node, const EditorStyle& style) {
  if (node.type == "codeBlock" || style.mentions.empty()) return;
  std::vector<EditorNode> content;
  for (auto& part : node.content) {
    restoreMentions(part, style);
    auto isCode = [](auto& mark) { return mark.type == "code"; };
    if (part.text.find('@') == std::string::npos || std::any_of(part.marks.begin(), part.marks.end(), isCode)) {
      content.push_back(std::move(part));
    } else {
      for (auto& piece : withMentions(std::move(part), style.mentions)) content.push_back(std::move(piece));
    }
  }
  node.content = std::move(content);
}

}  // namespace

EditorStyle::EditorStyle(const EditorNode& document) : imagesInText(hasImageInText(document)) {
  findMentions(document, mentions);
}

EditorNode toEditorDocument(std::string_view markdown, const EditorStyle& style) {
  auto source = withWideTables(markdown);
  EditorBuilder builder(source, style.imagesInText);
  readMarkdown(source.markdown, builder);
  auto document = builder.take();
  restoreMentions(document, style);
  return document;
}

std::string markdownToEditor(std::string_view markdown) { return json::encode(toEditorDocument(markdown, {})); }

}  // namespace pelora::markup
