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
  if (text::isOneOf(name, {"id", "uid", "uuid", "blockId", "nodeId", "data-id", "mergedCellId"})) return true;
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

std::optional<std::string> lostInMarkdown(const EditorNode& document, const EditorStyle& style) {
  auto before = thingsIn(document), after = thingsIn(toEditorDocument(mendMarkdown(editorToMarkdown(document)), style));
  std::map<std::string, int> lost;
  for (const auto& [thing, count] : before) {
    auto isLost = [&](const std::string& thing) { return before[thing] > after[thing]; };
    auto dot = thing.find('.');
    bool goesWithOther = dot != thing.npos && isLost(thing.substr(0, dot));
    if (isLost(thing) && !goesWithOther) lost[nameOf(thing)] += count - after[thing];
  }
  if (lost.empty()) return {};
  std::vector<std::string> parts;
  for (const auto& [name, count] : lost) parts.push_back(counted(name, count));
  constexpr std::size_t most = 3;
  if (parts.size() > most) parts.resize(most), parts.push_back("more");
  auto last = std::move(parts.back());
  parts.pop_back();
  return parts.empty() ? last : text::join(parts, ", ") + " and " + last;
}

}  // namespace pelora::markup
