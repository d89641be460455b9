#include "markup/edited_document.h"

#include <set>

#include "base/text.h"
#include "markup/changed_page.h"
#include "markup/common_sequence.h"
#include "markup/editor_document.h"
#include "markup/editor_to_markdown.h"
#include "markup/lost_in_markdown.h"
#include "markup/markdown_to_editor.h"
#include "markup/mend_markdown.h"
#include "markup/table_grid.h"

namespace pelora::markup {

namespace {

using Nodes = std::vector<EditorNode>;

// Nodes of one kind can take each other's place.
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

// Markdown tells only what stands in a block that it has no form for, be it a line or a box of other blocks. In a cell
// it has but lines.
bool hasForm(const EditorNode& block, bool inCell = false) {
  return isLine(block) || (!inCell && text::isOneOf(kindOf(block), {"bulletList", "blockquote", "codeBlock",
                                                                    "horizontalRule", "table", "image"}));
}
bool isBox(const EditorNode& node, bool inCell = false) {
  auto isBlock = [&](auto& part) { return hasForm(part, inCell) ? part.type != "image" : isBox(part, inCell); };
  return !hasForm(node, inCell) && std::any_of(node.content.begin(), node.content.end(), isBlock);
}

// Whether a node comes back from Markdown as what it is.
bool returns(const EditorNode& before, const EditorNode& seen) {
  return kindOf(before) == kindOf(seen) || (!hasForm(before) && isLine(seen));
}

// Stands where a cell reaches that begins elsewhere, as Markdown has one there. Both have the same number.
const EditorNode covered{.type = "tableCell", .attrs = {{"colspan", 0}}};
bool isCovered(const EditorNode& cell) { return numberAt(cell.attrs, "colspan", 1) == 0; }
constexpr const char* mergedCell = "mergedCellId";
const EditorNode emptyCell{.type = "tableCell", .content = {{.type = "paragraph"}}};

Nodes withCovered(Nodes rows) {
  TableGrid<EditorNode> grid(covered);
  int number = 0;
  for (const auto& row : rows) {
    grid.beginRow();
    for (auto cell : row.content) {
      auto under = covered;
      const auto width = numberAt(cell.attrs, "colspan", 1), height = numberAt(cell.attrs, "rowspan", 1);
      if (width > 1 || height > 1) cell.attrs[mergedCell] = under.attrs[mergedCell] = ++number;
      grid.add(std::move(cell), width, height, under);
    }
  }
  auto cells = grid.take();
  for (std::size_t i = 0; i < rows.size() && cells.size() == rows.size(); ++i) rows[i].content = std::move(cells[i]);
  return rows;
}

// Merged cells reach down to the last that they cover, also over those that were added between, and over empty ones
// that were added right below. One whose row has gone stands in the next. Nothing when other words would be covered.
std::optional<Nodes> withoutCovered(Nodes rows, const Nodes& before) {
  auto numberOf = [](const EditorNode& cell) { return numberAt(cell.attrs, mergedCell, 0); };
  for (auto top = rows.begin(); top != rows.end(); ++top) {
    for (std::size_t left = 0; left < top->content.size(); ++left) {
      const auto number = numberOf(top->content[left]);
      if (number == 0) continue;
      auto isReached = [&](auto& row) { return left < row.content.size() && numberOf(row.content[left]) == number; };
      auto cell = top->content[left];
      if (isCovered(cell)) {
        const auto first = std::find_if(before.begin(), before.end(), isReached);
        if (first == before.end() || isCovered(first->content[left])) {  // a new row has come of one that went
          top->content[left] = emptyCell;
          continue;
        }
        cell = first->content[left];
      }
      const auto shown = editorToMarkdown(cell);
      auto end = std::find_if(rows.rbegin(), rows.rend(), isReached).base();
      auto isAdded = [&](auto& row) {
        return left < row.content.size() && json::encode(row.content[left]) == json::encode(emptyCell);
      };
      if (end - top > 1) end = std::find_if_not(end, rows.end(), isAdded);
      for (auto row = top; row != end; ++row) {
        const auto width = std::size_t(numberAt(cell.attrs, "colspan", 1));
        for (auto i = left; i < std::min(left + width, row->content.size()); ++i) {
          auto text = editorToMarkdown(row->content[i]);
          if (!text::isBlank(text) && text != shown) return {};
          row->content[i] = covered;
        }
      }
      if (end - top != numberAt(cell.attrs, "rowspan", 1)) cell.attrs["rowspan"] = end - top;
      cell.attrs.erase(mergedCell);
      top->content[left] = std::move(cell);
    }
  }
  for (auto& row : rows) std::erase_if(row.content, [](auto& cell) { return cell.attrs == covered.attrs; });
  return rows;
}

using Boxes = std::vector<const EditorNode*>;

// A part of a document, and what became of it on its way through Markdown.
struct Part {
  const EditorNode* node;
  Boxes boxes = {};                     // that it stands in, from the outermost
  std::optional<EditorNode> seen = {};  // none: Markdown doesn't show it
};

// The words of a node, and how often each is there.
using Words = std::map<std::string, int>;

void addWords(const EditorNode& node, Words& words) {
  for (std::string_view rest = node.text; !rest.empty();) {
    auto word = rest.substr(0, rest.find_first_of(" \t\n"));
    if (!word.empty()) ++words[std::string(word)];
    rest.remove_prefix(std::min(word.size() + 1, rest.size()));
  }
  if (node.content.empty() && node.text.empty()) ++words[json::encode(node)];  // as an image
  for (const auto& part : node.content) addWords(part, words);
}

Words wordsOf(const EditorNode& node) {
  Words words;
  addWords(node, words);
  return words;
}

int countIn(const Words& words, const std::string& word) {
  auto known = words.find(word);
  return known == words.end() ? 0 : known->second;
}

// Whether at least so many of the words are among the others.
bool areMostlyIn(const Words& words, const Words& others, int percent = 50) {
  int common = 0, all = 0;
  for (const auto& [word, count] : words) common += std::min(count, countIn(others, word)), all += count;
  return common * 100 >= all * percent;
}

// `written` with what `before` has beyond `seen`, in whose place it was written.
EditorNode withRest(const EditorNode& before, const EditorNode& seen, EditorNode written) {
  if (seen.marks.size() == written.marks.size() && json::encode(seen.marks) == json::encode(written.marks)) {
    written.marks = before.marks;
  } else {
    for (const auto& mark : before.marks) {
      auto isIn = [&](const EditorNode& node) {
        return std::any_of(node.marks.begin(), node.marks.end(), [&](auto& other) { return other.type == mark.type; });
      };
      if (!isIn(seen) && !isIn(written)) written.marks.push_back(mark);
    }
  }
  if (!written.text.empty() || kindOf(seen) != kindOf(written) || !returns(before, seen)) return written;
  if (seen.type == written.type || seen.type != before.type) written.type = before.type;
  for (const auto& [name, value] : before.attrs.items()) {
    if (!seen.attrs.contains(name) && !written.attrs.contains(name)) written.attrs[name] = value;
  }
  return written;
}

// What a node shows; a sign of its own for a thing.
std::string textOf(const EditorNode& node) {
  auto text = node.text + mentionedIn(node);
  if (!text.empty()) return text;
  return node.type == "hardBreak" ? "\n" : node.type == "image" ? "\1" : "\2";
}

// A word, a blank, a sign or a thing of a line.
struct Word {
  const EditorNode* source;  // that it is of; none for a new one
  std::string text;
  EditorNode node;  // that it would be alone
  std::string key = json::encode(node);
};

std::vector<Word> wordsOf(const Nodes& content, bool inPieces = false) {
  auto isWordPart = [&](char c) { return std::isalnum(static_cast<unsigned char>(c)) || (c & 0x80 && !inPieces); };
  std::vector<Word> words;
  for (const auto& node : content) {
    const auto text = textOf(node);
    for (std::size_t at = 0, end = 0; at < text.size(); at = end) {
      while (end < text.size() && isWordPart(text[end])) ++end;
      end = node.text.empty() && !inPieces ? text.size() : std::max(end, at + 1);
      EditorNode alone{.type = node.type, .attrs = node.attrs, .marks = node.marks};
      if (!node.text.empty()) alone.text = text.substr(at, end - at);
      words.push_back({&node, text.substr(at, end - at), std::move(alone)});
    }
  }
  return words;
}

void append(Nodes& line, EditorNode node) {
  bool joins = !line.empty() && line.back().type == "text" && node.type == "text" &&
               json::encode(line.back().marks) == json::encode(node.marks);
  if (joins) {
    line.back().text += node.text;
  } else {
    line.push_back(std::move(node));
  }
}

Nodes lineOf(const std::vector<Word>& words) {
  Nodes line;
  for (auto word = words.begin(); word != words.end();) {
    const auto* source = word->source;
    if (!source) {
      append(line, (word++)->node);
      continue;
    }
    std::string text;
    for (; word != words.end() && word->source == source; ++word) text += word->text;
    bool isWhole = text == textOf(*source);
    append(line, isWhole ? *source : EditorNode{.type = "text", .marks = source->marks, .text = std::move(text)});
  }
  return line;
}

// The line that people have, without what was removed from the `seen` one, and with what was added. Nothing when it
// isn't clear where that is.
std::optional<Nodes> editLine(const Nodes& before, const Nodes& seen, const Nodes& written) {
  const auto old = wordsOf(before, true), was = wordsOf(seen), is = wordsOf(written);
  // Some aren't seen, "H2O" may be of several nodes, and readers make a link of an address in quotes.
  std::vector<std::pair<const Word*, const Word*>> places;
  const auto* oldEnd = old.data() + old.size();
  for (const auto* begin = old.data(); places.size() < was.size(); ++begin) {
    if (begin == oldEnd) return {};
    const auto& text = was[places.size()].text;
    std::string found;
    const auto* end = begin;
    while (end != oldEnd && found.size() < text.size()) found += (end++)->text;
    if (found == text) places.emplace_back(begin, end), begin = end - 1;
  }

  auto kept = commonSequence(int(was.size()), int(is.size()),
                             [&](int a, int b) { return was[std::size_t(a)].key == is[std::size_t(b)].key; });
  kept.emplace_back(int(was.size()), int(is.size()));
  std::map<std::string_view, std::size_t> gone;
  std::size_t next = 0, nextWritten = 0;
  for (auto [keptWord, keptWritten] : kept) {
    for (; next < std::size_t(keptWord); ++next) gone.emplace(was[next].key, next);
    ++next;
  }
  // Where a word has stood that isn't kept in its place: right behind the one before it, or anywhere.
  auto movedFrom = [&](const Word& word, std::optional<std::size_t> before) -> std::optional<std::size_t> {
    if (before && *before + 1 < was.size() && was[*before + 1].key == word.key) return *before + 1;
    auto same = word.text == " " ? gone.end() : gone.find(word.key);
    return same == gone.end() ? std::nullopt : std::optional(same->second);
  };

  std::vector<Word> line;
  const auto* copied = old.data();
  auto copyTo = [&](const Word* end) { line.insert(line.end(), copied, end), copied = end; };
  next = 0;
  for (auto [keptWord, keptWritten] : kept) {
    std::optional<std::size_t> model, moved;  // what is new is marked as what it replaces, or stands in
    for (auto i = next; i < std::size_t(keptWord) && (!model || was[*model].text == " "); ++i) model = i;
    if (next > 0) copyTo(places[next - 1].second);
    if (model) copyTo(places[next].first);
    bool isWithin = !model && next > 0 && next < was.size();
    if (isWithin && places[next].first->source == (copied - 1)->source) model = next;
    for (; nextWritten < std::size_t(keptWritten); ++nextWritten) {
      const auto& node = is[nextWritten].node;
      moved = movedFrom(is[nextWritten], moved);
      auto like = moved ? moved : model;
      line.push_back({nullptr, "", like ? withRest(*places[*like].first->source, was[*like].node, node) : node});
    }
    for (; next < std::size_t(keptWord); ++next) copyTo(places[next].first), copied = places[next].second;
    ++next, ++nextWritten;
  }
  copyTo(oldEnd);
  return lineOf(line);
}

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

  // Of what Markdown can't say all, and whose place isn't clear.
  std::optional<std::string> lost() const {
    for (const auto& part : unclear_) {
      if (!losesInMarkdown(standingAlone(part), style_)) continue;
      return std::string(text::cutCharacters(text::onOneLine(editorToMarkdown(part)), 60));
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
    if (inCell) seen = Nodes(seen.at(0).content.at(0).content.at(0).content);
    std::erase_if(seen, isEmpty);
    if (seen.empty()) return {};
    return seen.size() == 1 ? std::move(seen[0]) : EditorNode{.content = std::move(seen)};  // which is like no other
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
      // As people do who click on an empty line and write. Those in boxes belong to these.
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

  // A part, or something that was written.
  struct Side {
    const EditorNode& node;
    const Part* part = nullptr;
    std::string key = json::encode(node);
    Words words = wordsOf(node);
    const Side* other = nullptr;  // what it was, or has become
    int gap = 0;                  // how many stand before it of which that is known
  };

  // Which part each of what was written has been.
  std::vector<const Part*> sourcesOf(const std::vector<Part>& parts, Nodes& written) {
    std::vector<Side> before, now;
    for (const auto& part : parts) {
      if (part.seen) before.push_back({*part.seen, &part});
    }
    for (const auto& node : written) now.push_back({node});
    auto leftIn = [](std::vector<Side>& sides) {
      std::vector<Side*> left;
      for (auto& side : sides) {
        side.gap = int(&side - sides.data()) - int(left.size());
        if (!side.other) left.push_back(&side);
      }
      return left;
    };
    auto pair = [&](auto isSame) {
      auto old = leftIn(before), current = leftIn(now);
      auto pairs = commonSequence(int(old.size()), int(current.size()),
                                  [&](int a, int b) { return isSame(*old[std::size_t(a)], *current[std::size_t(b)]); });
      for (auto [a, b] : pairs) {
        old[std::size_t(a)]->other = current[std::size_t(b)];
        current[std::size_t(b)]->other = old[std::size_t(a)];
      }
      return !pairs.empty();
    };
    auto isKind = [](auto& a, auto& b) { return kindOf(a.node) == kindOf(b.node); };
    while (pair([](auto& a, auto& b) { return a.key == b.key; })) {
    }                               // some may have moved
    for (int percent : {75, 50}) {  // something like it may have been added beside it
      pair([&](auto& a, auto& b) { return isKind(a, b) && areMostlyIn(a.words, b.words, percent); });
    }
    pair([&](auto& a, auto& b) { return isKind(a, b) && a.gap == b.gap; });

    Words added;
    for (const auto& one : now) {
      for (const auto& [word, count] : one.words) {
        added[word] += std::max(0, count - (one.other ? countIn(one.other->words, word) : 0));
      }
    }
    for (std::size_t i = 0; i < now.size(); ++i) {
      if (now[i].other && written[i].type == "orderedList") keepNumber(now[i].other->node, written[i], added);
    }
    std::vector<Part> scattered;  // what is gone with its words was meant to go
    for (const auto& one : before) {
      if (!one.other && areMostlyIn(one.words, added)) scattered.push_back(*one.part);
    }
    pair([](auto& a, auto& b) { return a.gap == b.gap; });  // a list stands in the box of the lines that it was
    std::vector<const Part*> sources;
    for (const auto& one : now) sources.push_back(one.other ? one.other->part : nullptr);
    shareCutParts(now, sources);
    std::set<const EditorNode*> boxes;
    for (const auto* source : sources) {
      if (source) boxes.insert(source->boxes.begin(), source->boxes.end());
    }
    for (auto& part : scattered) {
      std::erase_if(part.boxes, [&](auto* box) { return boxes.contains(box); });
      unclear_.push_back(inBoxes({{*part.node, &part}})[0]);
      auto isInOtherRow = [](auto& cell) { return numberAt(cell.attrs, "rowspan", 1) > 1 || isCovered(cell); };
      std::erase_if(unclear_.back().content, isInOtherRow);
    }
    return sources;
  }

  // Who cuts a list or a paragraph in two has two of it: the new one stands near that which has lost its words.
  static void shareCutParts(const std::vector<Side>& now, std::vector<const Part*>& sources) {
    constexpr std::size_t reach = 20;
    for (std::size_t i = 0; i < now.size(); ++i) {
      auto isOtherHalf = [&](const Side& half) {
        return half.other && areMostlyIn(now[i].words, half.other->words) && !areMostlyIn(now[i].words, half.words);
      };
      for (auto j = i - std::min(i, reach); !sources[i] && j < std::min(i + reach, now.size()); ++j) {
        if (isOtherHalf(now[j])) sources[i] = now[j].other->part;
      }
    }
  }

  // A list that has lost its first item begins as before, though the next one still has its own number. Not one that
  // was cut in two: the first item is among what was `added` then.
  static void keepNumber(const EditorNode& before, EditorNode& list, const Words& added) {
    auto first = numberAt(before.attrs, "start", 1), number = numberAt(list.attrs, "start", 1);
    bool isOfNext = number > first && number < first + std::ssize(before.content) &&
                    json::encode(list.content[0]) != json::encode(before.content[0]);
    if (isOfNext && !areMostlyIn(wordsOf(before.content[0]), added)) list.attrs = before.attrs;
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

  // In what its kind has to stand in.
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

EditedDocument editDocument(std::string_view body, std::string_view markdown) {
  auto before = readEditorDocument(body);
  if (!before) return {markdownToEditor(mendMarkdown(markdown)), {}};
  if (markdown == editorToMarkdown(*before)) return {std::string(body), {}};
  const EditorStyle style(*before);
  Editing editing(style);
  EditorNode edited = *before;
  edited.content = editing.editPage(before->content, markdown);
  return {json::encode(edited), editing.lost()};
}

}  // namespace pelora::markup
