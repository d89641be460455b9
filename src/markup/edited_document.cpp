#include "markup/edited_document.h"

#include <re2/re2.h>

#include <set>

#include "base/text.h"
#include "markup/block_sources.h"
#include "markup/changed_page.h"
#include "markup/edited_line.h"
#include "markup/editor_document.h"
#include "markup/editor_to_markdown.h"
#include "markup/lost_in_markdown.h"
#include "markup/markdown_to_editor.h"
#include "markup/mend_markdown.h"
#include "markup/merged_cells.h"

namespace pelora::markup {

namespace {

using Boxes = std::vector<const EditorNode*>;

// A part of a document, and what became of it on its way through Markdown.
struct Part {
  const EditorNode* node;
  Boxes boxes = {};                     // that it stands in, from the outermost
  std::optional<EditorNode> seen = {};  // none: Markdown doesn't show it
};

class Editing {
 public:
  explicit Editing(const EditorStyle& style) : style_(style) {}

  // The blocks of a page with what somebody has changed in their Markdown.
  Nodes editPage(const Nodes& before, std::string_view markdown) {
    auto parts = partsOf(before);
    std::vector<const EditorNode*> blocks;
    for (const auto& part : parts) blocks.push_back(part.node);
    auto page = readChangedPage(blocks, markdown, style_);
    for (std::size_t i = 0; i < parts.size(); ++i) {
      parts[i].seen = page.kept[i] ? std::move(page.kept[i]) : seenOf(*parts[i].node);
    }
    auto edited = edit(parts, std::move(page.blocks));
    if (edited.empty()) edited.push_back({.type = "paragraph"});
    return edited;
  }

  // The beginning of the first part whose place isn't clear, if Markdown can't say all of it.
  std::optional<std::string> lost(std::string_view leaving) const {
    for (const auto& part : unclear_) {
      const auto text = editorToMarkdown(part), letters = lettersOf(text);
      bool mayGo = letters.empty() ? !text.empty() && leaving.find(text::trim(text)) != leaving.npos  // "→ ←"
                                   : lettersOf(leaving).find(letters) != std::string::npos;
      if (mayGo || !losesInMarkdown(standingAlone(part), style_)) continue;
      return std::string(text::cutCharacters(text::onOneLine(text), 60));
    }
    return {};
  }

 private:
  Nodes read(std::string_view markdown) const { return toEditorDocument(mendMarkdown(markdown), style_).content; }

  // The blocks of `before` with what was changed in them on the way to `written`.
  Nodes editBlocks(const Nodes& before, Nodes written, bool inCell = false) {
    auto parts = partsOf(before, inCell);
    for (auto& part : parts) part.seen = seenOf(*part.node, inCell);
    auto blocks = edit(parts, std::move(written));
    bool wantsParagraph = blocks.empty() || (!before.empty() && isLine(before[0]) && !isLine(blocks[0]));
    if (wantsParagraph) blocks.insert(blocks.begin(), {.type = "paragraph"});
    return blocks;
  }

  // Nobody writes empty paragraphs in Markdown: they only stand where the editor wants one.
  static bool isEmpty(const EditorNode& node) { return node.type == "paragraph" && node.content.empty(); }

  static std::vector<Part> partsOf(const Nodes& blocks, bool inCell = false, const Boxes& boxes = {}) {
    std::vector<Part> parts;
    for (const auto& block : blocks) {
      if (isBox(block, inCell)) {
        auto inner = boxes;
        inner.push_back(&block);
        for (auto& part : partsOf(block.content, inCell, inner)) parts.push_back(std::move(part));
      } else {
        parts.push_back({&block, boxes});
      }
    }
    return parts;
  }

  std::optional<EditorNode> seenOf(const EditorNode& block, bool inCell = false) const {
    auto around = inCell ? standingAlone({.type = "tableHeader", .content = {block}}) : block;
    auto seen = read(editorToMarkdown(EditorNode{.type = "doc", .content = {around}}));
    if (inCell) seen = Nodes(seen.at(0).content.at(0).content.at(0).content);  // of the table, its row and its cell
    std::erase_if(seen, isEmpty);
    if (seen.empty()) return {};
    return seen.size() == 1 ? std::move(seen[0]) : EditorNode{.content = std::move(seen)};  // of no kind
  }

  Nodes edit(const std::vector<Part>& parts, Nodes written) {
    std::erase_if(written, isEmpty);
    const auto sources = sourcesOf(parts, written);
    // Markdown doesn't show all parts: these stay behind the ones before them.
    std::map<const Part*, std::vector<const Part*>> unseen;
    std::map<const Part*, std::size_t> last;  // that has come of a part
    for (std::size_t i = 0; i < sources.size(); ++i) last[sources[i]] = i;
    const Part* before = nullptr;
    for (const auto& part : parts) {
      if (!part.seen) unseen[before].push_back(&part);
      if (last.contains(&part)) before = &part;
    }
    std::vector<std::pair<EditorNode, const Part*>> edited;
    auto addUnseen = [&](const Part* behind) {
      for (const auto* part : unseen[behind]) edited.emplace_back(*part->node, part);
    };
    addUnseen(nullptr);
    for (std::size_t i = 0; i < written.size(); ++i) {
      const auto* part = sources[i];
      if (part) written[i] = editNode(*part->node, *part->seen, std::move(written[i]));
      if (!part && !parts.empty()) takeHeaders(*parts.back().node, written[i]);
      // What is new fills the empty line before it, as people do. One in a box belongs to the box.
      bool fillsEmpty = !part && isLine(written[i]) && !edited.empty() && isEmpty(edited.back().first) &&
                        edited.back().second->boxes.empty();
      if (fillsEmpty) {
        written[i] = withRest(edited.back().first, {.type = "paragraph"}, std::move(written[i]));
        part = edited.back().second;
        edited.pop_back();
      }
      edited.emplace_back(std::move(written[i]), part);
      if (sources[i] && last[sources[i]] == i) addUnseen(sources[i]);
    }
    return inBoxes(std::move(edited));
  }

  // Markdown has headers only in the first row. A new row begins with one where the last row does, and a new cell is as
  // the last of its row.
  static void takeHeaders(const EditorNode& last, EditorNode& added) {
    if (kindOf(added) == "tableCell") added.type = last.type;
    if (added.type != "tableRow" || last.content.empty()) return;
    bool isInBody = last.content.back().type == "tableCell";
    if (isInBody && last.content[0].type == "tableHeader") added.content[0].type = "tableHeader";
  }

  // Which part each of what was written has been.
  std::vector<const Part*> sourcesOf(const std::vector<Part>& parts, Nodes& written) {
    std::vector<const EditorNode*> seen;
    for (const auto& part : parts) seen.push_back(part.seen ? &*part.seen : nullptr);
    const auto found = findSources(seen, written);
    std::vector<const Part*> sources;
    std::set<const EditorNode*> boxes;
    for (const auto& place : found.of) {
      sources.push_back(place ? &parts[*place] : nullptr);
      if (place) boxes.insert(parts[*place].boxes.begin(), parts[*place].boxes.end());
    }
    for (auto place : found.scattered) {
      auto part = parts[place];
      std::erase_if(part.boxes, [&](auto* box) { return boxes.contains(box); });
      unclear_.push_back(inBoxes({{*part.node, &part}})[0]);
      auto isInOtherRow = [](auto& cell) { return numberAt(cell.attrs, "rowspan", 1) > 1 || isCovered(cell); };
      std::erase_if(unclear_.back().content, isInOtherRow);
    }
    return sources;
  }

  EditorNode editNode(const EditorNode& before, const EditorNode& seen, EditorNode written) {
    if (kindOf(seen) != kindOf(written)) return written;
    if (json::encode(seen) == json::encode(written)) return before;
    auto content = editContent(before, seen, written);
    if (content) {
      written.content = std::move(*content);
    } else {
      EditorNode unclear{.type = before.type, .content = before.content};
      if (!returns(before, seen)) unclear = {.type = "tableCell", .content = {unclear}};  // as code in one does
      unclear_.push_back(std::move(unclear));
    }
    return withRest(before, seen, std::move(written));
  }

  std::optional<Nodes> editContent(const EditorNode& before, const EditorNode& seen, const EditorNode& written) {
    if (!returns(before, seen)) return {};
    if (isLine(seen)) return editLine(before.content, seen.content, written.content);
    if (seen.type == "codeBlock") return written.content;
    if (seen.type == "blockquote" || kindOf(seen) == "listItem") return editBlocks(before.content, written.content);
    if (kindOf(seen) == "tableCell") return editBlocks(before.content, written.content, true);
    if (seen.type != "table") return editParts(before.content, seen, written);
    const auto grid = withCovered(before.content);
    auto rows = editParts(grid, seen, written);
    return rows ? withoutCovered(std::move(*rows), grid) : std::nullopt;
  }

  std::optional<Nodes> editParts(const Nodes& before, const EditorNode& seen, const EditorNode& written) {
    // A table's empty head is left out in Markdown.
    auto unseen = before.size() - seen.content.size();
    if (unseen > (seen.type == "table" ? 1 : 0)) return {};
    std::vector<Part> parts;
    bool hasNewHead = unseen > 0 && written.content[0].content[0].type == "tableHeader";
    if (unseen > 0 && !hasNewHead) parts.push_back({&before[0]});
    for (std::size_t i = 0; i < seen.content.size(); ++i) {
      if (!returns(before[unseen + i], seen.content[i])) return {};
      parts.push_back({&before[unseen + i], {}, seen.content[i]});
    }
    return edit(parts, written.content);
  }

  // With the nodes around it that its kind needs.
  static EditorNode standingAlone(EditorNode node) {
    static constexpr std::pair<std::string_view, const char*> outside[] = {
        {"tableCell", "tableRow"}, {"tableRow", "table"}, {"listItem", "bulletList"}};
    for (auto [kind, type] : outside) {
      if (kindOf(node) != kind) continue;
      bool isTask = node.type == "taskItem";
      node = {.type = isTask ? "taskList" : type, .content = {node}};
    }
    return node;
  }

  static std::size_t sharedBy(const Boxes& a, const Boxes& b) {
    return std::size_t(std::mismatch(a.begin(), a.end(), b.begin(), b.end()).first - a.begin());
  }

  // What is new or has moved stands in the boxes that both its neighbours stand in. Where these take only other boxes,
  // as columns do, it stands beside the neighbour that is deeper in them.
  static Boxes boxesBetween(Boxes before, Boxes behind, const Boxes& own) {
    auto shared = sharedBy(before, behind);
    if (sharedBy(before, own) >= shared) return own;
    auto boxes = before.size() >= behind.size() ? std::move(before) : std::move(behind);
    const auto& inner = boxes[shared - 1]->content;
    if (std::any_of(inner.begin(), inner.end(), [](auto& part) { return hasForm(part); })) boxes.resize(shared);
    boxes.insert(boxes.end(), own.begin(), own.end());
    return boxes;
  }

  static Nodes inBoxes(std::vector<std::pair<EditorNode, const Part*>> parts) {
    EditorNode root;
    Boxes open;
    auto boxesOf = [&](auto part) { return part == parts.end() || !part->second ? Boxes() : part->second->boxes; };
    for (auto part = parts.begin(), next = part; part != parts.end(); ++part) {
      if (next <= part) next = std::find_if(part + 1, parts.end(), [](auto& part) { return part.second; });
      auto boxes = boxesBetween(open, boxesOf(next), boxesOf(part));
      auto* place = &root;
      for (std::size_t depth = 0, same = sharedBy(open, boxes); depth < boxes.size(); ++depth) {
        const auto& box = *boxes[depth];
        if (depth >= same) place->content.push_back({.type = box.type, .attrs = box.attrs, .marks = box.marks});
        place = &place->content.back();
      }
      place->content.push_back(std::move(part->first));
      open = std::move(boxes);
    }
    return std::move(root.content);
  }

  const EditorStyle& style_;
  Nodes unclear_;
};

}  // namespace

std::string lettersOf(std::string_view text) {
  static const RE2 signs(R"([^\pL\pN]+)");
  std::string letters(text);
  RE2::GlobalReplace(&letters, signs, "");
  return letters;
}

EditedDocument editDocument(std::string_view body, std::string_view markdown, std::string_view leaving) {
  auto before = readEditorDocument(body);
  if (!before) return {markdownToEditor(mendMarkdown(markdown)), {}};
  if (markdown == editorToMarkdown(*before)) return {std::string(body), {}};
  const EditorStyle style(*before);
  Editing editing(style);
  EditorNode edited = *before;
  edited.content = editing.editPage(before->content, markdown);
  return {json::encode(edited), editing.lost(leaving)};
}

}  // namespace pelora::markup
