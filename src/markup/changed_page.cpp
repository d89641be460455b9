#include "markup/changed_page.h"

#include <re2/re2.h>

#include <set>

#include "base/text.h"
#include "markup/editor_to_markdown.h"
#include "markup/markdown_to_editor.h"
#include "markup/mend_markdown.h"

namespace pelora::markup {

namespace {

// Whether a text may belong to a list, also behind a blank line.
bool isOfList(std::string_view text) {
  static const RE2 pattern("(?s)(?:[ \\t]|(?:[-+*]|\\d+[.)])\\s).*");
  return RE2::FullMatch(text, pattern);
}

struct Place {
  std::size_t begin, end, block;
};

// Where blocks stand in a changed text as they were told.
std::vector<Place> findBlocks(const std::vector<std::string>& blocks, std::string_view markdown) {
  markdown = markdown.substr(0, markdown.find_last_not_of('\n') + 1);
  std::map<std::string_view, std::set<std::size_t>> missing;  // by their text
  for (std::size_t i = 0; i < blocks.size(); ++i) missing[blocks[i]].insert(i);
  std::vector<Place> places;
  bool isBehindItem = false;  // that is new or has changed: one list goes on there
  for (std::size_t begin = 0, end = 0; (begin = markdown.find_first_not_of('\n', end)) != markdown.npos;) {
    const auto rest = markdown.substr(begin), part = rest.substr(0, rest.find("\n\n"));
    bool isBehindBlock = !places.empty() && places.back().end == end;
    auto found = missing.find(part);
    const auto longer = rest.substr(0, part.size() + 2);
    for (auto next = missing.lower_bound(longer); next != missing.end() && next->first.starts_with(longer); ++next) {
      const auto& text = next->first;
      if (!rest.starts_with(text)) continue;
      if (rest.size() == text.size() || rest.substr(text.size()).starts_with("\n\n")) found = next;
    }
    if (found == missing.end() || (isBehindItem && isOfList(part))) {
      if (isBehindBlock && isOfList(blocks[places.back().block]) && isOfList(part)) places.pop_back();
      end = begin + part.size();
      isBehindItem = isOfList(part);
      continue;
    }
    isBehindItem = false;
    auto& same = found->second;
    auto block = places.empty() ? same.begin() : same.lower_bound(places.back().block);
    if (block == same.end()) block = same.begin();
    end = begin + found->first.size();
    places.push_back({begin, end, *block});
    same.erase(block);
    if (same.empty()) missing.erase(found);
  }
  return places;
}

// Code whose end was forgotten ends where the page goes on as it was.
std::vector<EditorNode> readBlocks(std::string_view source, const EditorStyle& style) {
  static const RE2 end("(?s).*\n(?:```|~~~)[`~]*\\s*"), sign("(\uFFFC\\d+\uFFFC)");
  auto blocks = toEditorDocument(source, style).content;
  std::string next;
  bool isOpen = blocks.back().type == "codeBlock" && !RE2::FullMatch(source, end) &&
                RE2::PartialMatch(codeOf(blocks.back()), sign, &next);
  if (!isOpen) return blocks;
  const auto place = source.find(next);
  blocks = toEditorDocument(source.substr(0, source.find_last_not_of('\n', place - 1) + 1), style).content;
  for (auto& block : readBlocks(source.substr(place), style)) blocks.push_back(std::move(block));
  return blocks;
}

}  // namespace

ChangedPage readChangedPage(const std::vector<const EditorNode*>& before, std::string_view markdown,
                            const EditorStyle& style) {
  const auto told = blocksToMarkdown(before);
  ChangedPage page{.kept = std::vector<std::optional<EditorNode>>(told.size())};
  std::string changed;
  std::size_t read = 0;
  for (auto [begin, end, block] : findBlocks(told, markdown)) {
    auto sign = fmt::format("\uFFFC{}\uFFFC", block);  // a character that stands for objects
    changed += mendMarkdown(markdown.substr(read, begin - read)) + sign;
    read = end;
    page.kept[block] = {.type = "paragraph", .content = {{.type = "text", .text = sign}}};
  }
  page.blocks = readBlocks(changed + mendMarkdown(markdown.substr(read)), style);
  for (auto& code : page.blocks) {  // may begin above others and end below them
    if (code.type != "codeBlock" || code.content.empty()) continue;
    static const RE2 sign("(?s)(.*?)\uFFFC(\\d+)\uFFFC");
    const auto text = std::exchange(code.content[0].text, "");
    re2::StringPiece rest(text);
    std::string between;
    for (std::size_t block = 0; RE2::Consume(&rest, sign, &between, &block) && block < told.size();) {
      code.content[0].text += between + told[block];
      page.kept[block].reset();
    }
    code.content[0].text += std::string_view(rest.data(), rest.size());
  }
  return page;
}

}  // namespace pelora::markup
