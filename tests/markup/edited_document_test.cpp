/*
 * Checks editDocument(), which takes a stored document and a changed Markdown text of it and
 * returns the document with the change in it, keeping what Markdown can't express wherever the
 * text was left alone. One test lets Author make up pages, changes their JSON and their Markdown
 * alike, and expects the two to meet again; the others spell out single edits. node() and line()
 * build the JSON, and page() sends it through the reader and the encoder, so that expected and
 * actual documents can be compared as strings.
 */
#include "markup/edited_document.h"

#include <gtest/gtest.h>

#include <random>

#include "base/text.h"
#include "markup/editor_document.h"
#include "markup/editor_to_markdown.h"
#include "markup/markdown_to_editor.h"

namespace pelora::markup {
namespace {

using Texts = std::vector<std::string>;

// Content and attributes go in as finished JSON, unescaped. Doubled braces are fmt's way to write
// one.
std::string node(std::string_view type, const Texts& content, std::string_view attributes = "{}") {
  return fmt::format(R"({{"type":"{}","attrs":{},"content":[{}]}})", type, attributes, text::join(content, ","));
}
// The text isn't escaped, so it must be free of quotes and bare backslashes.
std::string line(std::string_view text) {
  return node("paragraph", {fmt::format(R"({{"type":"text","text":"{}"}})", text)});
}

// As the document has it that was read and written.
std::string page(const Texts& blocks) { return json::encode(*readEditorDocument(node("doc", blocks))); }

// Makes up blocks of all kinds, with words that look like Markdown. Each text has one of its own, too: "word7s".
class Author {
 public:
  // The same seed gives the same page, so a failure can be repeated from its number.
  explicit Author(unsigned seed) : random_(seed) {}

  int below(int end) { return int(random_() % unsigned(end)); }
  // The "s" at the end keeps word1s from being found within word12s. Numbers also go to images and
  // to list items that are dropped, so the chosen word may not be on the page, and then the edit
  // changes nothing.
  std::string anyWord() { return fmt::format("word{}s", below(words_) + 1); }

  // With 16 kinds the numbers 12 to 15 give paragraphs too, which makes them the most frequent.
  // Blocks inside others are made with 6 kinds, so they can be lists again but no quotes,
  // callouts, columns or tables.
  std::string block(int kinds = 16) {
    switch (below(kinds)) {
      case 0: return node("heading", inLine(), R"({"level":2,"textAlign":"center"})");
      // The blank line and the indented x belong to the code and must not be read as the end of
      // the block or as a new one.
      case 1: return node("codeBlock", {fmt::format(R"({{"type":"text","text":"{}\n\n  x"}})", words())});
      case 2: return fmt::format(R"({{"type":"image","attrs":{{"src":"{}.png","width":30}}}})", ++words_);
      case 3: return node("orderedList", items("listItem"), fmt::format(R"({{"start":{}}})", 1 + below(3)));
      case 4: return node("bulletList", items("listItem"));
      case 5: return node("taskList", items("taskItem", R"({"checked":true})"));
      case 6: return node("blockquote", {paragraph(), R"({"type":"videoEmbed"})", block(6)});
      case 7: return node("callout", {paragraph(), block(6)}, R"({"kind":"note"})");
      case 8: return node("columns", {node("column", {block(6)}), node("column", {paragraph()})});
      case 9: return table("tableHeader");
      case 10: return table("tableCell");
      case 11: return R"({"type":"horizontalRule"})";
      default: return paragraph();
    }
  }

 private:
  std::string words() {
    // Beginnings that Markdown would read as lists, headings, rules, tables, quotes, links or
    // emphasis if they weren't escaped, and some that only look like it.
    static constexpr std::string_view signs[] = {
        "1. März", "März:", "12. Mai", "3.",   "1)",   "* x",    "- x",   "+",     "# 5",  "---",   "===",     "|",
        "a | b",   "> x",   "[1]:",    "[x]",  "![",   "[a](b",  "**x",   "**",    "_x_",  "~5",    "~~x",     "```",
        "`x",      "<b>",   "<br>",    "注意", "x  y", "「**」", "&amp;", "    x", "\\\\", "a@b.c", "www.a.b", "://x"};
    return fmt::format("{} word{}s", signs[below(int(std::size(signs)))], ++words_);
  }

  Texts inLine() {
    // Inline nodes with something that Markdown has no full form for, such as the color of a text
    // or the id of a mention.
    static constexpr std::string_view others[] = {
        R"({"type":"hardBreak"})", R"({"type":"mention","attrs":{"id":"7","label":"Ana"}})",
        R"({"type":"text","marks":[{"type":"bold"},{"type":"textStyle","attrs":{"color":"red"}}],"text":"c"})",
        R"({"type":"dateChip","attrs":{"day":3}})"};
    auto text = [&] { return fmt::format(R"({{"type":"text","text":"{} "}})", words()); };
    // Two of three lines are plain text; the others get such a node between two texts.
    if (below(3) > 0) return {text()};
    return {text(), std::string(others[below(int(std::size(others)))]), text()};
  }
  std::string paragraph() { return node("paragraph", inLine()); }

  Texts items(std::string_view type, std::string_view attributes = "{}") {
    Texts items = {node(type, {paragraph()}, attributes), node(type, {paragraph(), block(6)}, attributes)};
    // Leaves one item in two of three lists. The second was made all the same, so its words are
    // used up.
    if (below(3) > 0) items.pop_back();
    return items;
  }

  std::string table(std::string_view head) {
    auto cell = [&](std::string_view type, int width) {
      return node(type, {paragraph()}, fmt::format(R"({{"colspan":{}}})", width));
    };
    // The second row is one cell across both columns. With tableCell as head the table has no
    // header at all.
    return node("table", {node("tableRow", {cell(head, 1), cell(head, 1)}), node("tableRow", {cell("tableCell", 2)})});
  }

  std::mt19937 random_;
  // The last number given out; it is raised before each use, so words begin at 1.
  int words_ = 0;
};

// A block of a page as the document has it and as people read it.
struct Block {
  std::string json, markdown;
};

// Makes six blocks and finds the Markdown of each by writing the page anew after every one.
std::vector<Block> write(Author& author) {
  std::vector<Block> blocks;
  Texts written;
  for (std::size_t told = 0; blocks.size() < 6;) {
    written.push_back(author.block());
    auto markdown = editorToMarkdown(page(written));
    // What goes beyond the text told so far belongs to the new block. If "a" and a line break were
    // told and the page now reads a, blank line, b, the rest after 2 characters is trimmed to "b".
    // This relies on a new block leaving the text before it unchanged.
    blocks.push_back({written.back(), text::trimmed(markdown.substr(told))});
    told = markdown.size();
  }
  return blocks;
}

Block joined(const std::vector<Block>& blocks) {
  Texts json, markdown;
  for (const auto& block : blocks) json.push_back(block.json), markdown.push_back(block.markdown);
  // Puts the pieces together as the writer would: a blank line between blocks and one line break
  // at the end.
  return {page(json), text::join(markdown, "\n\n") + "\n"};
}

// Changes both forms of a page in the same way.
void edit(std::vector<Block>& blocks, Author& author) {
  // One of the first five of six blocks, so there is always one to erase and one behind it to
  // rotate with.
  auto place = blocks.begin() + author.below(5);
  switch (author.below(4)) {
    case 0: return void(blocks.erase(place));
    // Moves the block to the end of the page: with b chosen, a b c d e f becomes a c d e f b.
    case 1: return void(std::rotate(place, place + 1, blocks.end()));
    case 2: return void(blocks.insert(place, {line("new"), "new"}));
  }
  // The fourth kind of edit replaces one word in both forms, wherever it stands.
  auto word = author.anyWord();
  for (auto& block : blocks) {
    block = {text::replaceAll(block.json, word, "new"), text::replaceAll(block.markdown, word, "new")};
  }
}

TEST(EditedDocument, HarmsNothingElse) {
  for (unsigned seed = 0; seed < 300; ++seed) {
    Author author(seed);
    auto blocks = write(author);
    const auto before = joined(blocks);
    edit(blocks, author);
    const auto after = joined(blocks);
    // Gets the old JSON but the new Markdown, and must arrive at the JSON that was edited
    // directly, with nothing reported as lost.
    auto [body, lost] = editDocument(before.json, after.markdown);
    EXPECT_TRUE(!lost && body == after.json) << before.markdown << "--- became\n"
                                             << after.markdown << "--- and\n"
                                             << body << "\n--- not\n"
                                             << after.json;
  }
}

// What came back as it was told is as it was, whatever a reader would see in it there.
TEST(EditedDocument, ReadsOnlyWhatHasChanged) {
  // Each string is the content of one item and may hold several blocks joined by a comma.
  auto list = [](std::string_view type, const Texts& lines) {
    Texts items;
    for (const auto& line : lines) items.push_back(node("listItem", {line}));
    return node(type, items);
  };
  auto marked = [](std::string_view mark, std::string_view text) {
    return node("paragraph", {fmt::format(R"({{"type":"text","marks":[{}],"text":"{}"}})", mark, text)});
  };
  auto box = [](const Texts& blocks) { return node("callout", blocks); };
  // red and blue both read "c" in Markdown, so only their place among the other blocks can tell
  // which one is meant. "Mai: 5" and "[a]" are plain texts that could be read as something else in
  // new surroundings.
  const auto a = line("a"), b = line("b"), date = line("Mai: 5"), reference = line("[a]"),
             red = marked(R"({"type":"highlight"})", "c"), blue = marked(R"({"type":"underline"})", "c"),
             link = marked(R"({"type":"link","attrs":{"href":"/d"}})", "a"), numbers = list("orderedList", {a, b}),
             dates = list("orderedList", {date}), points = list("bulletList", {red});
  // In the case with red, a, blue and b the text becomes a, c, b: the c behind a is the blue one,
  // so red was deleted. In the one with "[a]" the old paragraph stays text although a link target
  // now exists, while the new "[a]" becomes a link. A closed code fence takes in everything
  // between its ends, but one left open takes only the new line and leaves the known blocks behind
  // it as they were.
  const struct {
    Texts before;
    const char* markdown;
    Texts after;
  } cases[] = {
      {{numbers, a, dates},
       "1. a\n2. a\n\na\n\n1. Mai: 5\n2. b\n",
       {list("orderedList", {a, a}), a, list("orderedList", {date, b})}},
      {{points, a, points}, "- c\n\n- c\n", {points, points}},
      {{points, b}, "- c\n\n- a\n\nb\n", {list("bulletList", {red, a}), b}},
      {{points, b}, "- c\n\n  a\n\nb\n", {list("bulletList", {red + ',' + a}), b}},
      {{b, points}, "b\n\n- a\n\n- c\n", {b, list("bulletList", {a, red})}},
      {{red, a, blue, b}, "a\n\nc\n\nb\n", {a, blue, b}},
      {{reference, b}, "[a]\n\nb\n\n[a]: /d\n\n[a]\n", {reference, b, link}},
      {{a, date, b},
       "```\na\n\nMai: 5\n\nb\n```\n",
       {node("codeBlock", {R"({"type":"text","text":"a\n\nMai: 5\n\nb"})"})}},
      {{a, box({b}), a},
       "a\n\n```\nnew\n\nb\n\nnew\n\na\n",
       {a, node("codeBlock", {R"({"type":"text","text":"new"})"}), box({b}), line("new"), a}},
      {{box({a, b}), red}, "a\n\nc\n\nb\n", {box({a, red, b})}},
      {{box({a, b}), box({red})}, "a\n\nc\n\nb\n", {box({a, box({red}), b})}},
      {{a, box({b, date}), a}, "a\n\n- b\n- Mai: 5\n\na\n", {a, box({list("bulletList", {b, date})}), a}},
      {{a, box({b}), a}, "a\n\nnew\n\n- b\n\na\n", {a, box({line("new"), list("bulletList", {b})}), a}},
      {{a, box({points}), a}, "a\n\nb\n\na\n", {a, box({b}), a}},
  };
  for (const auto& [before, markdown, after] : cases) EXPECT_EQ(editDocument(page(before), markdown).body, page(after));
}

TEST(EditedDocument, WhatIsCutInTwoKeepsItsMarks) {
  auto text = [](std::string_view text, std::string_view marks = "") {
    return fmt::format(R"({{"type":"text","marks":[{}],"text":"{}"}})", marks, text);
  };
  auto list = [](const Texts& lines) {
    Texts items;
    for (const auto& line : lines) items.push_back(node("listItem", {line}));
    return node("bulletList", items);
  };
  // Nothing in the Markdown below stands for the video, and still it must be in the result.
  const auto red = text("now", R"({"type":"highlight"})"), hidden = node("videoEmbed", {});
  const auto first = node("paragraph", {text("Call "), red}), more = line("and then wait"),
             last = line("for an answer");
  // A new paragraph between the items cuts the list in two. The highlight stays in the first half,
  // and the items behind it stay together in the second.
  EXPECT_EQ(
      editDocument(page({list({first, more, last}), hidden}), "- Call now\n\nnew\n\n- and then wait\n- for an answer\n")
          .body,
      page({list({first}), line("new"), list({more, last}), hidden}));
  // One paragraph becomes two. The space at the cut belongs to neither, so the second half equals
  // the plain line.
  EXPECT_EQ(editDocument(page({node("paragraph", {text("Call "), red, text(" and then wait")})}),
                         "Call now\n\nand then wait\n")
                .body,
            page({first, more}));
}

TEST(EditedDocument, ASimilarBlockIsNoOtherHalf) {
  auto heading = [](std::string_view text, std::string_view attributes) {
    return node("heading", {fmt::format(R"({{"type":"text","text":"{}"}})", text)}, attributes);
  };
  const auto marked = R"({"id":"a","level":2})", plain = R"({"level":2})";
  // Both new headings resemble the old one, but its id may go to only one of them. "The end"
  // weighs more than the number 8, so the second gets it and the first is new.
  EXPECT_EQ(editDocument(page({heading("8 The end", marked)}), "## 8 The parts\n\n## 9 The end\n").body,
            page({heading("8 The parts", plain), heading("9 The end", marked)}));
}

TEST(EditedDocument, WordsOfALineKeepTheirMarksAndShareThem) {
  auto line = [](std::string_view before, std::string_view red, std::string_view behind) {
    // Three runs of text, the middle one highlighted. The braces are doubled because fmt reads
    // this string.
    constexpr auto text =
        R"({{"type":"text","text":"{}"}},{{"type":"text","marks":[{{"type":"highlight"}}],"text":"{}"}},)"
        R"({{"type":"text","text":"{}"}})";
    return page({node("paragraph", {fmt::format(text, before, red, behind)})});
  };
  const auto before = line("Call ", "right now", " and wait");
  // The highlighted words move behind "and wait" and take their mark along; the added ", Ana" gets
  // none.
  EXPECT_EQ(editDocument(before, "Call and wait right now, Ana\n").body, line("Call and wait ", "right now", ", Ana"));
  // A word put between two highlighted ones is highlighted as well.
  EXPECT_EQ(editDocument(before, "Call right here now and wait\n").body, line("Call ", "right here now", " and wait"));
}

TEST(EditedDocument, AnItemKeepsWhatIsItsOwnBesideASimilarOne) {
  auto list = [](const Texts& items) { return page({node("taskList", items)}); };
  auto item = [](std::string_view text, std::string_view attributes) {
    return node("taskItem", {line(text)}, attributes);
  };
  // The assignee doesn't show in Markdown, so it must stay with the item whose words are the same
  // and not be copied to the new one. The tick does show and is taken from the text.
  EXPECT_EQ(editDocument(list({item("Call Ana today", R"({"assignee":"7","checked":false})")}),
                         "- [x] Call Ana today\n- [ ] Call Ben today\n")
                .body,
            list({item("Call Ana today", R"({"assignee":"7","checked":true})"),
                  item("Call Ben today", R"({"checked":false})")}));
}

// Whoever deletes the first item may leave the numbers of the others as they are.
TEST(EditedDocument, ANumberedListThatLosesItsFirstItemBeginsAsBefore) {
  // Each case holds the old Markdown, the edited one and what the result reads when written again.
  // Without its first item the list still begins at 1. In the last case no item has gone, so the 2
  // is meant, and the list begins there.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"1. a\n2. b\n3. c\n", "2. b\n3. c\n", "1. b\n2. c\n"},
      {"1. a\n2. b\n3. c\n", "2. b\n1. a\n3. c\n", "1. b\n2. a\n3. c\n"},
      {"> - x\n>   1. a\n>   2. b\n", "> - x\n>   2. b\n", "> - x\n>   1. b\n"},
      {"1. a\n2. b\n3. c\n", "1. a\n\nnew\n\n2. b\n3. c\n", "1. a\n\nnew\n\n2. b\n3. c\n"},
      {"1. a\n2. b\n3. c\n", "1. a\n2. b\n\nnew\n3. c\n", "1. a\n2. b\n\nnew\n\n3. c\n"},
      {"1. a\n2. b\n", "2. a\n3. b\n", "2) a\n3) b\n"},
  };
  for (const auto& [before, written, after] : cases) {
    EXPECT_EQ(editorToMarkdown(editDocument(markdownToEditor(before), written).body), after) << written;
  }
}

TEST(EditedDocument, NewRowsAndColumnsHaveTheHeadersOfTheTable) {
  // Takes the rows by value, as each cell's text is replaced by its JSON in place.
  auto table = [](std::vector<Texts> rows, std::size_t headerRows) {
    Texts written;
    for (auto& row : rows) {
      bool isHead = written.size() < headerRows;
      // The first cell of each row is a header too, whatever the number of header rows.
      for (auto& cell : row) cell = node(isHead || &cell == &row[0] ? "tableHeader" : "tableCell", {line(cell)});
      written.push_back(node("tableRow", row));
    }
    return page({node("table", written)});
  };
  // A Markdown table must have a head, so one without header rows gets an empty line there, which
  // must not come back as a row. "Room" starts a new row and becomes a header like the names above
  // and below it.
  EXPECT_EQ(editDocument(table({{"Name", "Ana"}, {"Phone", "1"}}, 0),
                         "|  |  |  |\n| --- | --- | --- |\n| Name | Ana | Ben |\n| Room | 5 | 6 |\n| Phone | 1 | 2 |\n")
                .body,
            table({{"Name", "Ana", "Ben"}, {"Room", "5", "6"}, {"Phone", "1", "2"}}, 0));
  // The new column takes its headers from both header rows: "Year" and "AD" are headers, 2026 is a
  // plain cell.
  EXPECT_EQ(editDocument(table({{"Sales", "Costs"}, {"in €", "in €"}, {"1", "2"}}, 2),
                         "| Sales | Costs | Year |\n| --- | --- | --- |\n| in € | in € | AD |\n| 1 | 2 | 2026 |\n")
                .body,
            table({{"Sales", "Costs", "Year"}, {"in €", "in €", "AD"}, {"1", "2", "2026"}}, 2));
}

TEST(EditedDocument, ARowWithoutCellsCostsNoOther) {
  auto row = [](std::string_view text) { return node("tableRow", {node("tableCell", {line(text)})}); };
  // The empty row has nothing to match in the Markdown, so the new row c takes its place while b
  // stays.
  const auto head = node("tableRow", {node("tableHeader", {line("a")})}), empty = node("tableRow", {});
  EXPECT_EQ(editDocument(page({node("table", {head, row("b"), empty})}), "| a |\n| --- |\n| b |\n| c |\n").body,
            page({node("table", {head, row("b"), row("c")})}));
}

TEST(EditedDocument, MergedCellsReachOverTheRowsThatAreThere) {
  // A name in the first column that reaches over all rows of its group.
  struct Group {
    std::string name;
    Texts rows;
  };
  auto table = [](const std::vector<Group>& groups) {
    Texts rows;
    for (const auto& [name, texts] : groups) {
      auto first = node("tableCell", {line(name)}, fmt::format(R"({{"rowspan":{}}})", texts.size()));
      for (const auto& text : texts) {
        // The cell with the name goes into the group's first row only. After that exchange()
        // yields an empty string, which leaves a stray comma at the start of the row.
        rows.push_back(node("tableRow", {std::exchange(first, ""), node("tableCell", {line(text + " 5 €")})}));
      }
    }
    // Removes the stray commas of the rows that lie under a merged cell.
    return page({text::replaceAll(node("table", rows), "[,", "[")});
  };
  const auto before = table({{"Pumps", {"a", "b", "c"}}, {"Filters", {"x", "y"}}}), markdown = editorToMarkdown(before);
  // Each case replaces one piece of the Markdown and names the table expected, or nothing where
  // the change must be reported as lost. An empty first cell, or the group's own name again, keeps
  // a new row in the group. "Valves" in the middle of Pumps can't be had without breaking up the
  // merged cell, so that one is lost.
  const std::tuple<const char*, const char*, std::string> cases[] = {
      {"|  | b 5 € |\n", "|  | b 5 € |\n|  | new 5 € |\n",
       table({{"Pumps", {"a", "b", "new", "c"}}, {"Filters", {"x", "y"}}})},
      {"|  | b 5 € |\n", "|  | b 5 € |\n| Pumps | new 5 € |\n",
       table({{"Pumps", {"a", "b", "new", "c"}}, {"Filters", {"x", "y"}}})},
      {"|  | b 5 € |\n", "|  | b 5 € |\n| Valves | new 5 € |\n", ""},
      {"|  | c 5 € |\n", "|  | c 5 € |\n|  | new 5 € |\n",
       table({{"Pumps", {"a", "b", "c", "new"}}, {"Filters", {"x", "y"}}})},
      {"|  | b 5 € |\n|  | c 5 € |\n", "", table({{"Pumps", {"a"}}, {"Filters", {"x", "y"}}})},
      {"| Pumps | a 5 € |\n|  | b 5 € |\n", "| Pumps | b 5 € |\n",
       table({{"Pumps", {"b", "c"}}, {"Filters", {"x", "y"}}})},
      {"|  | c 5 € |\n| Filters | x 5 € |\n", "", table({{"Pumps", {"a", "b"}}, {"Filters", {"y"}}})},
      {"| Filters | x 5 € |\n|  | y 5 € |\n", "", table({{"Pumps", {"a", "b", "c"}}})},
  };
  for (const auto& [from, to, after] : cases) {
    auto [body, lost] = editDocument(before, text::replaceAll(markdown, from, to));
    EXPECT_EQ(lost ? "" : body, after) << from << to;
  }
  const auto cities = text::replaceAll(before, " 5 €", "");
  // Joins two lines: "Filters, x" and the row with y become "Filters, y", so the group keeps its
  // name and shrinks to one row.
  auto [narrow, lost] = editDocument(cities, text::replaceAll(editorToMarkdown(cities), "| x |\n|  ", ""));
  EXPECT_EQ(narrow, text::replaceAll(table({{"Pumps", {"a", "b", "c"}}, {"Filters", {"y"}}}), " 5 €", ""));
  EXPECT_EQ(lost, std::nullopt) << "the name of the group stands in the next row";
  // Takes out the last row of Pumps and puts a new row above the group, so the merged cell must
  // shrink without reaching into the new row.
  auto moved = text::replaceAll(editorToMarkdown(cities), "|  | c |\n", "");
  moved = text::replaceAll(moved, "| Pumps |", "| new |  |\n| Pumps |");
  EXPECT_EQ(editorToMarkdown(editDocument(cities, moved).body), moved) << "what has gone returns in the new row";
  // Puts an empty column between the two: "| Pumps | a |" becomes "| Pumps |  | a |".
  auto wider = text::replaceAll(editorToMarkdown(cities), " | ", " |  | ");
  // The line under the head was widened in the same way and needs its dashes back to be a table.
  wider = text::replaceAll(wider, "| --- |  | --- |", "| --- | --- | --- |");
  EXPECT_EQ(editorToMarkdown(editDocument(cities, wider).body), wider) << "a new column has other cells' words";
}

TEST(EditedDocument, MergedCellsReachOverTheColumnsThatAreThere) {
  // The header "Sales" reaches over as many columns as width says, and "Cost" stands over the last
  // one.
  auto table = [](int width, const Texts& years) {
    Texts cells;
    for (const auto& year : years) cells.push_back(node("tableCell", {line(year)}));
    return page({node(
        "table", {node("tableRow", {node("tableHeader", {line("Sales")}, fmt::format(R"({{"colspan":{}}})", width)),
                                    node("tableHeader", {line("Cost")})}),
                  node("tableRow", cells)})});
  };
  // Three years under Sales and one amount under Cost. In Markdown the two further columns of
  // Sales have empty header cells.
  const auto before = table(3, {"2025", "2026", "2027", "9 €"});
  // A column added under an empty header cell belongs to Sales, even right before Cost, so the
  // width grows to 4. A removed one shrinks it to 2. In the last case the column that shows the
  // word "Sales" is the one removed, and the merged header must keep its name for the two years
  // left.
  const std::tuple<const char*, int, Texts> cases[] = {
      {"| Sales |  |  |  | Cost |\n| --- | --- | --- | --- | --- |\n| 2025 | new | 2026 | 2027 | 9 € |\n",
       4,
       {"2025", "new", "2026", "2027", "9 €"}},
      {"| Sales |  |  |  | Cost |\n| --- | --- | --- | --- | --- |\n| 2025 | 2026 | 2027 | new | 9 € |\n",
       4,
       {"2025", "2026", "2027", "new", "9 €"}},
      {"| Sales |  | Cost |\n| --- | --- | --- |\n| 2025 | 2027 | 9 € |\n", 2, {"2025", "2027", "9 €"}},
      {"|  |  | Cost |\n| --- | --- | --- |\n| 2026 | 2027 | 9 € |\n", 2, {"2026", "2027", "9 €"}},
  };
  for (const auto& [written, width, years] : cases) {
    auto [body, lost] = editDocument(before, written);
    EXPECT_EQ(lost ? "lost" : body, table(width, years)) << written;
  }
}

}  // namespace
}  // namespace pelora::markup
