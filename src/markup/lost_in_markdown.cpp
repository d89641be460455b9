#include "markup/lost_in_markdown.h"

#include <re2/re2.h>

#include "markup/editor_document.h"
#include "markup/editor_to_markdown.h"
#include "markup/markdown_to_editor.h"
#include "markup/mend_markdown.h"

namespace pelora::markup {

namespace {

// The attributes that somebody has set: an editor writes many by default.
json::Value meaningOf(const json::Value& attributes) {
  auto isDefault = [](std::string_view name, const json::Value& value) {
    if (text::isOneOf(name, {"id", "uid", "uuid", "blockId", "nodeId", "data-id"})) return true;
    if (text::isOneOf(name, {"start", "colspan", "rowspan", "type"}) && (value == 1 || value == "1")) return true;
    if (name == "textAlign" && (value == "left" || value == "start")) return true;
    if (name == "dir" && (value == "ltr" || value == "auto")) return true;
    return value.empty() || value == "" || value == false || value == 0;
  };
  auto meaning = json::Value::object();
  for (const auto& [name, value] : attributes.items()) {
    if (!isDefault(name, value)) meaning[name] = value;
  }
  return meaning;
}

// How a link opens is the editor's affair, and one that only repeats its text comes by itself.
json::Value meaningOfLink(const json::Value& attributes, const std::string& text) {
  auto address = meaningOf(attributes)["href"];
  bool repeats = address == text || address == "http://" + text || address == "mailto:" + text;
  return repeats ? json::Value::object() : json::Value{{"href", address}};
}

// What a document says. Two of the same content have the same `form`, however their editor cut texts,
// ordered marks and spaced words.
class Inventory {
 public:
  explicit Inventory(const EditorNode& document) { addContent(document); }

  std::string form;
  std::map<std::string, int> things;  // as "mention", or "image.width" for an attribute

 private:
  // What stands before the next word. More of the same makes no difference.
  enum Gap { none, blank, lineBreak, block };
  using Marks = std::map<std::string, EditorNode::Mark>;  // by what they say

  void addContent(const EditorNode& node) {
    auto shownBefore = shown_;
    for (const auto& part : node.content) {
      auto before = form.size(), shown = shown_;
      if (part.type == "image" && !isLine(node)) gap_ = block;
      add(part);
      // Each table has a header in Markdown, so an empty one says no more than none.
      bool isSpacing = part.type == "tableRow" ? shown_ == shownBefore : part.type == "blockquote" && shown_ == shown;
      if (isSpacing) form.resize(before);
    }
  }

  void add(const EditorNode& node) {
    if (node.type == "text") return addText(node);
    if (node.type == "hardBreak") return void(gap_ = gap_ < lineBreak ? lineBreak : block);
    auto attributes = meaningOf(node.attrs);
    if (isLine(node)) return addLine(node, attributes);
    count(node.type, attributes);
    auto tag = tagOf(node.type, attributes);
    if (node.type == "image") return show(tag, marksOf(node));
    gap_ = block;
    form += tag;
    if (node.type == "codeBlock") {
      show(codeIn(node), {});
    } else {
      addContent(node);
    }
    form += "</>";
    gap_ = block;
  }

  void addLine(const EditorNode& node, const json::Value& attributes) {
    auto shown = shown_;
    gap_ = block;
    bool isPlain = node.type == "paragraph" && attributes.empty();
    lineTag_ = isPlain ? "" : tagOf(node.type, attributes);
    addContent(node);
    lineTag_.clear();
    gap_ = block;
    if (shown_ > shown) count(node.type, attributes);
  }

  // Blanks alone on a line are left over from its indentation.
  static std::string codeIn(const EditorNode& block) {
    static const re2::RE2 blankLine("(?m)^[ \\t]+$");
    auto code = codeOf(block);
    re2::RE2::GlobalReplace(&code, blankLine, "");
    return code;
  }

  void addText(const EditorNode& node) {
    auto marks = marksOf(node);
    for (std::string_view rest = node.text; !rest.empty();) {
      auto end = std::min(rest.find_first_of(" \t\n\r\f\v"), rest.size());
      if (end > 0) show(rest.substr(0, end), marks);
      rest.remove_prefix(end);
      if (rest.empty()) return;
      gap_ = std::max(gap_, blank);
      rest.remove_prefix(1);
    }
  }

  void show(std::string_view thing, Marks marks) {
    constexpr std::string_view gaps[] = {"", " ", "\n", "\n\n"};
    form += gaps[gap_];
    if (gap_ == block) form += lineTag_;
    for (const auto& [tag, mark] : marks) {
      if (!marks_.contains(tag)) count(mark.type, mark.attrs);
    }
    auto isSame = [](auto& a, auto& b) { return a.first == b.first; };
    if (!std::equal(marks.begin(), marks.end(), marks_.begin(), marks_.end(), isSame)) {
      form += "<>";
      for (const auto& [tag, mark] : marks) form += tag;
    }
    form += thing;
    marks_ = std::move(marks);
    gap_ = none;
    ++shown_;
  }

  static bool isLine(const EditorNode& node) { return node.type == "paragraph" || node.type == "heading"; }

  static Marks marksOf(const EditorNode& node) {
    Marks marks;
    for (const auto& [type, attributes] : node.marks) {
      bool isLink = type == "link";
      auto meaning = isLink ? meaningOfLink(attributes, node.text) : meaningOf(attributes);
      bool saysNothing = meaning.empty() && (isLink || type == "textStyle");
      if (!saysNothing) marks[tagOf(type, meaning)] = {type, meaning};
    }
    return marks;
  }

  static std::string tagOf(const std::string& type, const json::Value& attributes) {
    return fmt::format("<{}{}>", type, attributes.empty() ? "" : json::encode(attributes));
  }

  void count(const std::string& type, const json::Value& attributes) {
    if (type != "paragraph" && type != "textStyle") ++things[type];
    for (const auto& [name, value] : attributes.items()) ++things[type + '.' + name];
  }

  Gap gap_ = block;
  std::string lineTag_;  // what kind of line the next words begin
  Marks marks_;          // of the last word
  std::size_t shown_ = 0;
};

constexpr std::pair<std::string_view, std::string_view> names[] = {
    {"backgroundColor", "highlighted text"},
    {"bold", "bold text"},
    {"code", "piece of code"},
    {"color", "coloured text"},
    {"colspan", "merged cell"},
    {"colwidth", "cell width"},
    {"highlight", "highlighted text"},
    {"italic", "slanted text"},
    {"rowspan", "merged cell"},
    {"strike", "struck text"},
    {"textAlign", "alignment"},
    {"underline", "underlined text"},
};

// What people call a type of node, a mark or an attribute: "task list" for "taskList".
std::string nameOf(std::string_view thing) {
  thing.remove_prefix(thing.rfind('.') + 1);
  for (const auto& [known, name] : names) {
    if (known == thing) return std::string(name);
  }
  std::string name;
  for (char c : thing) {
    bool isCapital = c >= 'A' && c <= 'Z';
    if (isCapital && !name.empty()) name += ' ';
    name += isCapital ? char(c + 32) : c;
  }
  return name;
}

std::string counted(const std::string& name, int count) {
  if (count > 1) return fmt::format("{} {}{}", count, name, name.ends_with('s') ? "" : "s");
  bool isVowel = std::string_view("aeiou").find(name[0]) != std::string_view::npos;
  return fmt::format("{} {}", isVowel ? "an" : "a", name);
}

}  // namespace

std::optional<std::string> lostBetween(const EditorNode& document, const EditorNode& other) {
  Inventory before(document), after(other);
  if (before.form == after.form) return {};

  std::map<std::string, int> lost;
  for (const auto& [thing, count] : before.things) {
    auto isLost = [&](const std::string& thing) { return before.things[thing] > after.things[thing]; };
    auto dot = thing.find('.');
    bool goesWithOther = dot != thing.npos && isLost(thing.substr(0, dot));
    if (isLost(thing) && !goesWithOther) lost[nameOf(thing)] += count - after.things[thing];
  }
  if (lost.empty()) return "a part of its layout";
  std::vector<std::string> parts;
  for (const auto& [name, count] : lost) parts.push_back(counted(name, count));
  constexpr std::size_t most = 3;
  if (parts.size() > most) parts.resize(most), parts.push_back("more");
  auto last = std::move(parts.back());
  parts.pop_back();
  return parts.empty() ? last : text::join(parts, ", ") + " and " + last;
}

std::optional<std::string> lostInMarkdown(const EditorNode& document, const EditorStyle& style) {
  return lostBetween(document, toEditorDocument(mendMarkdown(editorToMarkdown(document)), style));
}

}  // namespace pelora::markup
