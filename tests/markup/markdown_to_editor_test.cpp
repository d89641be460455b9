#include "markup/markdown_to_editor.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "markup/edited_document.h"
#include "markup/editor_document.h"
#include "markup/editor_text.h"
#include "markup/editor_to_markdown.h"
#include "markup/lost_in_markdown.h"
#include "markup/mend_markdown.h"

namespace pelora::markup {
namespace {

struct EditorCase {
  const char *from, *to;
};

// The blocks of the document, without what every one has around them.
std::string blocksOf(std::string_view markdown) {
  std::string_view document = R"({"type":"doc","content":[)";
  auto json = markdownToEditor(markdown);
  EXPECT_TRUE(json.starts_with(document)) << json;
  return json.substr(document.size(), json.size() - document.size() - 2);
}

TEST(MarkdownToEditor, BuildsTheNodesOfTheEditor) {
  const EditorCase cases[] = {
      {"", R"({"type":"paragraph"})"},
      {"# A&#32;&eacute; b", R"({"type":"heading","attrs":{"level":1},"content":[{"type":"text","text":"A é b"}]})"},
      {"a\nb  \nc<br>d",
       R"({"type":"paragraph","content":[{"type":"text","text":"a b"},{"type":"hardBreak"},{"type":"text","text":"c"},)"
       R"({"type":"hardBreak"},{"type":"text","text":"d"}]})"},
      {"**b _i_** ~~s~~`c`",
       R"({"type":"paragraph","content":[{"type":"text","marks":[{"type":"bold"}],"text":"b "},)"
       R"({"type":"text","marks":[{"type":"bold"},{"type":"italic"}],"text":"i"},{"type":"text","text":" "},)"
       R"({"type":"text","marks":[{"type":"strike"}],"text":"s"},{"type":"text","marks":[{"type":"code"}],"text":"c"}]})"},
      {"[x](/documents/5) ![y](z.png 'Z')",
       R"({"type":"paragraph","content":[{"type":"text","marks":[{"type":"link","attrs":{"href":"/documents/5"}}],"text":"x"},)"
       R"({"type":"text","text":" "},{"type":"image","attrs":{"alt":"y","src":"z.png","title":"Z"}}]})"},
      {"![**y** z](/f/1)\n\n![x](javascript:1)",
       R"({"type":"image","attrs":{"alt":"y z","src":"/f/1"}},{"type":"paragraph","content":[{"type":"text","text":"x"}]})"},
      {"[x](java\tscript:alert(1)) [y](<java&#10;script:alert(1)>)",
       R"({"type":"paragraph","content":[{"type":"text","text":"[x](java\tscript:alert(1)) y"}]})"},
      {"- a\n  - ```\n    x\n    ```",
       R"({"type":"bulletList","content":[{"type":"listItem","content":[{"type":"paragraph","content":[{"type":"text","text":"a"}]},)"
       R"({"type":"bulletList","content":[{"type":"listItem","content":[{"type":"paragraph"},)"
       R"({"type":"codeBlock","content":[{"type":"text","text":"x"}]}]}]}]}]})"},
      {"3. a", R"({"type":"orderedList","attrs":{"start":3},"content":[{"type":"listItem","content":)"
               R"([{"type":"paragraph","content":[{"type":"text","text":"a"}]}]}]})"},
      {"> a\n\n---\n```sh\nls\n\n```",
       R"({"type":"blockquote","content":[{"type":"paragraph","content":[{"type":"text","text":"a"}]}]},{"type":"horizontalRule"},)"
       R"({"type":"codeBlock","attrs":{"language":"sh"},"content":[{"type":"text","text":"ls\n"}]})"},
      {"- [x] a\n- b",
       R"({"type":"taskList","content":[{"type":"taskItem","attrs":{"checked":true},"content":[{"type":"paragraph","content":)"
       R"([{"type":"text","text":"a"}]}]}]},{"type":"bulletList","content":[{"type":"listItem","content":[{"type":"paragraph","content":)"
       R"([{"type":"text","text":"b"}]}]}]})"},
      {"|a|\n|---|\n|1<br><br>`\\|`|",
       R"({"type":"table","content":[{"type":"tableRow","content":[{"type":"tableHeader","content":[{"type":"paragraph","content":)"
       R"([{"type":"text","text":"a"}]}]}]},{"type":"tableRow","content":[{"type":"tableCell","content":[{"type":"paragraph","content":)"
       R"([{"type":"text","text":"1"}]},{"type":"paragraph","content":[{"type":"text","marks":[{"type":"code"}],"text":"|"}]}]}]}]})"},
  };
  for (auto [markdown, blocks] : cases) EXPECT_EQ(blocksOf(markdown), blocks) << markdown;
}

TEST(MarkdownToEditor, MendsEmphasisThatModelsMarkWrongly) {
  const EditorCase cases[] = {
      {"**Note: **text", "**Note:** text"},
      {"a** bold **b", "a **bold** b"},
      {"** Title **", " **Title** "},
      {"请看**“注意”**吧", "请看<b>“注意”</b>吧"},
      {"**返金(30日)**と**交換(14日)**", "<b>返金(30日)</b>と**交換(14日)**"},
      {"**환불（30일）**은 **교환**과", "<b>환불（30일）</b>은 **교환**과"},
      {"- **Cut off in the mid", "- Cut off in the mid"},
      {"**a (b)**c and f(**d) **e**", "<b>a (b)</b>c and f(**d) **e**"},
      {"2 ** 8, \\*\\*kwargs and `**x: **y`", "2 ** 8, \\*\\*kwargs and `**x: **y`"},
      {"```\n**Note: **text\n```", "```\n**Note: **text\n```"},
      {"**right** and *right*", "**right** and *right*"},
      {"a**.b** c and more", "a<b>.b</b> c and more"},
      {"PIN: ****\n\n***\n\n**a****b**", "PIN: ****\n\n***\n\n**a****b**"},
  };
  for (auto [markdown, mended] : cases) {
    EXPECT_EQ(mendMarkdown(markdown), mended);
    EXPECT_EQ(mendMarkdown(mended), mended);
  }
}

TEST(MarkdownToEditor, TakesWhatModelsWriteAsTheyMeanIt) {
  const EditorCase cases[] = {
      {"**Date:** 3 May\n**Place:** the large room on the second floor, Long Street 12, Berlin\nAna",
       "**Date:** 3 May  \n**Place:** the large room on the second floor, Long Street 12, Berlin  \nAna\n"},
      {"This text was filled in an editor, so that each of its lines is about\nas long as the others and ends where "
       "the next word had no more room.\nIt is one paragraph.",
       "This text was filled in an editor, so that each of its lines is about as long as the others and ends where the "
       "next word had no more room. It is one paragraph.\n"},
      {"Note:\nA text that was filled may begin with a short line, and all of the others are\njoined, as long as most "
       "of them end where the next word had no more room at\nall.",
       "Note:  \nA text that was filled may begin with a short line, and all of the others are joined, as long as most "
       "of them end where the next word had no more room at all.\n"},
      {"営業時間は平日の午前九時から午後五時までです。\n土曜日は正午までの受付となります。\n日曜日はお休みです。",
       "営業時間は平日の午前九時から午後五時までです。  \n土曜日は正午までの受付となります。  "
       "\n日曜日はお休みです。\n"},
      {"A text that was filled has paragraphs whose lines end where the next word\nhad no room. Others beside them are "
       "like an address, and stay as they\nare.\n\nTovrin GmbH\n10115 Berlin\n\n"
       "**Mon:** the heating was repaired by the company that Mara had called\n**Tue:** nothing\n**Wed:** snow",
       "A text that was filled has paragraphs whose lines end where the next word had no room. Others beside them are "
       "like an address, and stay as they are.\n\nTovrin GmbH  \n10115 Berlin\n\n"
       "**Mon:** the heating was repaired by the company that Mara had called  \n**Tue:** nothing  \n**Wed:** snow\n"},
      {"**Mon:** The heating was repaired, and it is as warm as it was in May.\n"
       "**Tue:** Two windows were cleaned, and one of them is broken since then.\n"
       "**Wed:** Everybody was at the fair, so the office was closed all day long.",
       "**Mon:** The heating was repaired, and it is as warm as it was in May.  \n"
       "**Tue:** Two windows were cleaned, and one of them is broken since then.  \n"
       "**Wed:** Everybody was at the fair, so the office was closed all day long.\n"},
      {"v2.4 Fixes a crash on start when the configuration has no server in it.\n"
       "v2.3 Corrects the dates of holidays in the calendar of the Swiss office.",
       "v2.4 Fixes a crash on start when the configuration has no server in it.  \n"
       "v2.3 Corrects the dates of holidays in the calendar of the Swiss office.\n"},
      {"see https://shop.example/handbook/2027/pumps/how-to-fit-them.html\nurl: https://shop.example/\n"
       "https://shop.example/handbook/2027/valves/how-to-fit-them.html",
       "see <https://shop.example/handbook/2027/pumps/how-to-fit-them.html>  \nurl: <https://shop.example/>  \n"
       "<https://shop.example/handbook/2027/valves/how-to-fit-them.html>\n"},
      {"`orders`\n|a|\n|-|\n|1|", "`orders`\n\n| a |\n| --- |\n| 1 |\n"},
      {"~70 € (~83 € with tax), ~~old~~, [~5](https://a.b/~c) https://a.b/~c `~5 ~6`",
       "\\~70 € (\\~83 € with tax), ~~old~~, [\\~5](https://a.b/~c) <https://a.b/~c> `~5 ~6`\n"},
      {"Prices:\n|a|b|\n|--|:-:|\n|1|2|", "Prices:\n\n| a | b |\n| --- | --- |\n| 1 | 2 |\n"},
      {"> - Prices:\n>   |a|\n>   |---|\n>   |1|", "> - Prices:\n>\n>   | a |\n>   | --- |\n>   | 1 |\n"},
      {"```\na\nb\n|a|\n|-|\n```", "```\na\nb\n|a|\n|-|\n```\n"},
      {"3. März: Start\n12. Mai: Ende\n\n- 5. Juni\n\n1. Plan\n2. Juli\n3. August",
       "3\\. März: Start  \n12\\. Mai: Ende\n\n- 5\\. Juni\n\n1. Plan\n2. Juli\n3. August\n"},
      {"12. Mai: Ankunft\n\n13. May: rest\n\n1. **Plan**\n2. März",
       "12\\. Mai: Ankunft\n\n13\\. May: rest\n\n1. **Plan**\n2. März\n"},
      {"1. a\n  - b\n    1. c\n      - d\n  - e\n2. f\n  ```\n  g\n    h\ni\n  ```\n3. j\n\nk\n\n  - l",
       "1. a\n   - b\n     1. c\n        - d\n   - e\n2. f\n\n   ```\n   g\n     h\n   i\n   ```\n3. j\n\nk\n\n- l\n"},
      {"1. a\n10. b\n   - c\n11. d\n\n```\n1. e\n  - f\n```", "1. a\n2. b\n   - c\n3. d\n\n```\n1. e\n  - f\n```\n"},
      {"- 1. März: 5\n- 2. März: 6", "- 1\\. März: 5\n- 2\\. März: 6\n"},
      {"1. 12. Mai: 5\n2. 1. Juni: 6\n3. a", "1. 12\\. Mai: 5\n2. 1\\. Juni: 6\n3. a\n"},
      {"1. Plan\n\n- Kasse\n  1. März: 5\n\n> 1. Mai: 7", "1. Plan\n\n- Kasse\n  1. März: 5\n\n> 1. Mai: 7\n"},
      {"A[^1] b[^2] c[^3]\n\n[^1]: Ibid.\n[^2]: Koenig (1811)\n[^3]: https://a.b",
       "A[^1] b[^2] c[^3]\n\n[^1\\]: Ibid.  \n[^2\\]: Koenig (1811)  \n[^3\\]: <https://a.b>\n"},
      {"[Ana]: Good morning.\n\n- [Ana]: Yes.\n\n[Web]: https://a.b\n\n```\n[Ana]: Yes.\n```",
       "[Ana\\]: Good morning.\n\n- [Ana\\]: Yes.\n\n[Web\\]: <https://a.b>\n\n```\n[Ana]: Yes.\n```\n"},
      {"> [a] ![b][c]\n>\n> [d]: Yes.\n> [a]: /documents/5\n> [C]: <https://a.b/x\\_y?z=1&v=2> 'T'",
       "> [a](/documents/5) ![b](https://a.b/x_y?z=1&v=2 \"T\")\n>\n> [d\\]: Yes.\n"},
  };
  for (auto [markdown, kept] : cases) EXPECT_EQ(editorToMarkdown(markdownToEditor(mendMarkdown(markdown))), kept);
}

TEST(MarkdownToEditor, LosesNoCellForWhichTheHeadHasNone) {
  const EditorCase cases[] = {
      {"|a|b|\n|---|---|\n|1|2|3|\n|4|\n", "| a | b |  |\n| --- | --- | --- |\n| 1 | 2 | 3 |\n| 4 |  |  |\n"},
      {"a | b\n--- | ---\n1 | `x \\| y` | z", "| a | b |  |\n| --- | --- | --- |\n| 1 | `x \\| y` | z |\n"},
      {"- |a|\n  |---|\n  |1|2|\n- |b|c|d|", "- | a |  |\n  | --- | --- |\n  | 1 | 2 |\n- \\|b|c|d|\n"},
      {"> |a|\r\n> |---|\r\n> |1|2|\r\n", "> | a |  |\n> | --- | --- |\n> | 1 | 2 |\n"},
      {"| | |\n|---|---|\n| | |\n|1|2|3|", "|  |  |  |\n| --- | --- | --- |\n|  |  |  |\n| 1 | 2 | 3 |\n"},
      {"| |\r|---|\r| |\r|1|", "|  |\n| --- |\n|  |\n| 1 |\n"},
      {"|a|b|\n|---|---|\n|`x | y`| |", "| a | b |\n| --- | --- |\n| `x \\| y` |  |\n"},
      {"```\n|a|\n|---|\n|1|2|\n```", "```\n|a|\n|---|\n|1|2|\n```\n"},
      {"- ```\n  |a|\n  |---|\n  |1|2|\n  ```", "- ```\n  |a|\n  |---|\n  |1|2|\n  ```\n"},
      {"a\n\n    |a|\n    |---|\n    |1|2|", "a\n\n```\n|a|\n|---|\n|1|2|\n```\n"},
      {"```x``` a\n\n|a|\n|---|\n|1|2|", "`x` a\n\n| a |  |\n| --- | --- |\n| 1 | 2 |\n"},
  };
  for (auto [markdown, kept] : cases) EXPECT_EQ(editorToMarkdown(markdownToEditor(markdown)), kept);
}

TEST(MarkdownToEditor, KeepsDeepNestingWithinWhatReadersTake) {
  std::string markdown(10'000, '>');
  auto json = markdownToEditor(markdown += "a");
  EXPECT_EQ(editorText(json), "a");
  EXPECT_TRUE(editorToMarkdown(json).starts_with("> >"));
}

TEST(MarkdownToEditor, DoesNotRepeatLongAddressesWithoutEnd) {
  const std::string address = "https://a.test/" + std::string(50'000, 'x');
  auto repeated = [](std::string_view text) {
    std::string all;
    for (int i = 0; i < 10'000; ++i) all += text;
    return all;
  };
  for (const auto& markdown :
       {"[" + repeated("*a* b ") + "](" + address + ")", "[a]: " + address + "\n\n" + repeated("[a] "),
        "[a]: " + address + "\n\n" + repeated("![a] ")}) {
    auto document = markdownToEditor(markdown);
    EXPECT_LT(document.size(), 4u << 20) << markdown.substr(0, 10);
    EXPECT_NE(document.find(address), document.npos) << "a long one alone is fine";
  }
}

TEST(EditorText, KeepsEveryWordInItsBlock) {
  const EditorCase cases[] = {
      {R"({"type":"doc","content":[{"content":[{"text":"a","type":"text"},{"text":"b","type":"text"}],"type":"heading"},)"
       R"({"type":"paragraph"},{"type":"paragraph","content":[{"type":"text","text":"c"},{"type":"hardBreak"},{"type":"text","text":"d"}]}]})",
       "ab\nc\nd"},
      {R"({"type":"doc","content":[{"type":"callout","attrs":{"text":"no"},"content":[{"type":"panel","content":)"
       R"([{"type":"text","text":"in"}]}]},{"type":"text","text":"out"}]})",
       "in\nout"},
      {R"({"type":"doc","content":[{"type":"mention","attrs":{"id":"7","label":"Ömer"}},{"type":"text","text":" asks"}]})",
       "@Ömer asks"},
      {R"({"type":"doc"})", ""},
      {"plain <b>text</b>", "plain <b>text</b>"},
      {R"({"name":"x"})", R"({"name":"x"})"},
      {R"({"type":"doc","content":[{"type":"text","text":"cut off)",
       R"({"type":"doc","content":[{"type":"text","text":"cut off)"},
      {"42", "42"},
  };
  for (auto [body, text] : cases) EXPECT_EQ(editorText(body), text);
}

// Who reads a document as Markdown and writes it back must change nothing else.
TEST(EditorToMarkdown, ReadsBackAsTheSameDocument) {
  const char* documents[] = {
      "# A *b* `c`\n\nx  \ny **z**\n",
      "1. a\n\n   b\n2. c\n   - d\n   - e\n\n     > f\n\n3) g\n",
      "- a\n- - b\n\n+ c\n",
      "```cpp\na\n\n  b `\n\n```\n",
      "\\# no \\*heading\\*, 2 * 3, snake_case, \\<br>, \\&copy;, a\\`b, \\[x\\](y)\n",
      "\\- a  \n1\\. b  \n\\=== c\n",
      "[**a** b](</x (y)?a=1&b=2>)**z** <https://c.d/> wow\\![e](f)\n",
      "**a _b_**_c_ x*y*z **a***b*c\n",
      "> a\n\n> b\n\n***\n",
      "- [ ] a\n- [x]\n\n  > b\n- [ ] \\[x] c\n\n+ \\[x] d\n+\n",
      "|  | a\\|b |\n| --- | --- |\n| `c\\|d` | e<br>f<br><br>![g](h) |\n\n|  |\n| --- |\n| i |\n",
      "![a \\] b](</c (d)> \"e \\\"f\\\"\")\n\n[![](g)](h) **<https://i.j/k_l>**\n",
      "```make\nall:\n\tcc a.c\n```\n\n- ```\n  \tb\n  ```\n",
      "请<b>“注意：”</b>吧 # a<br>b\n\n# a<br>b\n",
      "https\\://\\*.a.org/\\*\n",
      "&#32;   a  b\tc  \n&#9;- d  \n&#32; **e**\n",
  };
  for (std::string_view markdown : documents) {
    auto json = markdownToEditor(markdown);
    auto written = editorToMarkdown(json);
    EXPECT_EQ(markdownToEditor(written), json) << markdown << "\n" << written;
  }
}

TEST(EditorToMarkdown, ReadsAnItemOutsideAList) {
  EXPECT_EQ(editorToMarkdown(R"({"type":"doc","content":[{"type":"taskItem"},{"type":"paragraph"}]})"), "");
}

TEST(EditorToMarkdown, AMentionIsNoAddress) {
  EXPECT_EQ(editorToMarkdown(markdownToEditor("**For @Ana**\n")), "**For @Ana**\n");
}

// Agents write "- [ ]" whatever they have read.
TEST(EditorToMarkdown, TasksBelowAListHaveItsSign) {
  EXPECT_EQ(editorToMarkdown(markdownToEditor("- a\n- [ ] b\n- c\n")), "- a\n\n- [ ] b\n\n- c\n");
}

// A page with what Markdown can't say, as the editor writes it.
constexpr std::string_view richPage =
    R"({"type":"doc","content":[{"type":"heading","attrs":{"level":1,"textAlign":"center"},"content":[{"type":"text","text":"Prices 95"}]},)"
    R"({"type":"paragraph","content":[{"type":"text","text":"Ask "},{"type":"mention","attrs":{"id":"7","label":"Ömer Çelik"}},)"
    R"({"type":"text","text":"s team, "},{"type":"text","marks":[{"type":"underline"}],"text":"not 95 € "},{"type":"dateChip","attrs":{"day":3}},)"
    R"({"type":"hardBreak"},{"type":"hardBreak"},{"type":"text","marks":[{"type":"bold"},{"type":"textStyle","attrs":{"color":"red"}}],"text":"but 95"}]},)"
    R"({"type":"paragraph"},{"type":"videoEmbed","attrs":{"src":"a"}},)"
    R"({"type":"callout","attrs":{"kind":"note"},"content":[{"type":"paragraph","content":[{"type":"text","text":"From 95 on"}]},)"
    R"({"type":"taskList","content":[{"type":"taskItem","attrs":{"checked":true},"content":[{"type":"paragraph","content":[{"type":"text",)"
    R"("marks":[{"type":"highlight"}],"text":"Tell 95"}]},{"type":"bulletList","content":[{"type":"listItem","content":[{"type":"paragraph",)"
    R"("attrs":{"textAlign":"right"},"content":[{"type":"text","text":"b 95"}]}]}]}]}]}]},)"
    R"({"type":"image","attrs":{"src":"b.png","width":300}},{"type":"codeBlock","content":[{"type":"text","text":"x = 95"}]},)"
    R"({"type":"table","content":[{"type":"tableRow","content":[{"type":"tableHeader","attrs":{"colwidth":[120]},"content":[{"type":"paragraph",)"
    R"("content":[{"type":"text","text":"Hour"}]}]}]},{"type":"tableRow","content":[{"type":"tableCell","attrs":{"colwidth":[120]},"content":)"
    R"([{"type":"paragraph","content":[{"type":"text","text":"95 €"}]}]}]}]}]})";

TEST(EditedDocument, ChangesNothingElse) {
  auto markdown = editorToMarkdown(richPage);
  for (const char* price : {"95", "98", "1.105,50"}) {
    auto [body, lost] = editDocument(richPage, text::replaceAll(markdown, "95", price));
    EXPECT_EQ(body, text::replaceAll(std::string(richPage), "95", price));
    EXPECT_EQ(lost, std::nullopt);
  }
}

TEST(EditedDocument, KeepsWhatMarkdownCannotSayWhereThatIsClear) {
  struct {
    const char *from, *to;          // in Markdown
    const char *expected, *absent;  // in the document
  } const cases[] = {
      {"Ask @Ömer Çeliks team, ", "",
       R"({"type":"paragraph","content":[{"type":"text","marks":[{"type":"underline"}],"text":"not 95 € "},)",
       "mention"},
      {"Ask @Ömer Çeliks team, ",
       "Tell @Ömer Çelik: ", R"("text":"Tell "},{"type":"mention","attrs":{"id":"7","label":"Ömer Çelik"}},)", "team"},
      {"Ask @Ömer Çeliks team, ", "質問は@Ömer Çelikまで。",
       R"({"type":"text","text":"質問は"},{"type":"mention","attrs":{"id":"7","label":"Ömer Çelik"}},)", "team"},
      {"Ask @Ömer Çeliks team, ", "“@Ömer Çelik’s", R"({"type":"mention","attrs":{"id":"7","label":"Ömer Çelik"}},)",
       "team"},
      {"@Ömer Çelik", "@Ömer Demir", R"("text":"Ask @Ömer Demirs team, ")", "mention"},
      {"| 95 € |\n", "| 95 € |\n| 99 € |\n\nWith @Ömer Çelik.\n",
       R"({"type":"text","text":"With "},{"type":"mention","attrs":{"id":"7","label":"Ömer Çelik"}})", "@Ömer"},
      {"From 95 on\n", "From 95 on\n\nNew\n",
       R"("text":"From 95 on"}]},{"type":"paragraph","content":[{"type":"text","text":"New"}]},{"type":"taskList")",
       "nothing"},
      {"# Prices 95\n", "New\n\n## Prices of 95\n",
       R"([{"type":"paragraph","content":[{"type":"text","text":"New"}]},{"type":"heading","attrs":{"level":2,"textAlign":"center"})",
       "nothing"},
      {"s team, not 95 € ", ": not 95 € for him, ",
       R"({"type":"text","text":": "},{"type":"text","marks":[{"type":"underline"}],"text":"not 95 €"},{"type":"text","text":" for him,"})",
       "team"},
      {"From 95 on\n", "1. From 95 on\n", R"("kind":"note"},"content":[{"type":"orderedList")", "nothing"},
  };
  for (const auto& [from, to, expected, absent] : cases) {
    auto edited = editDocument(richPage, text::replaceAll(editorToMarkdown(richPage), from, to));
    EXPECT_NE(edited.body.find(expected), std::string::npos) << to << edited.body;
    EXPECT_EQ(edited.body.find(absent), std::string::npos) << to << edited.body;
    EXPECT_EQ(edited.lost, std::nullopt) << to;
  }
  // What has moved or is written anew altogether.
  auto markdown = editorToMarkdown(richPage), first = markdown.substr(0, markdown.find("\n\n") + 2);
  auto [moved, lost] = editDocument(richPage, markdown.substr(first.size()) + "\n" + first);
  EXPECT_TRUE(moved.ends_with(
      R"({"type":"heading","attrs":{"level":1,"textAlign":"center"},"content":[{"type":"text","text":"Prices 95"}]}]})"));
  EXPECT_EQ(lost, std::nullopt);
  EXPECT_EQ(editDocument(richPage, "Closed.").lost, std::nullopt);
  EXPECT_EQ(editDocument("plain text", "new").body, markdownToEditor("new"));
}

// Where a document can't take the change as it stands, people must find what was written, or nothing is changed.
TEST(EditedDocument, DamagesNothingThatMarkdownShowsOtherwise) {
  struct {
    const char *blocks, *from, *to, *expected;
    std::optional<std::string> lost = {};
  } const cases[] = {
      {R"({"type":"paragraph","content":[{"type":"text","text":"a"}]},{"type":"image","attrs":{"src":"data:image/png;base64,AA"}})",
       "a", "b",
       R"({"type":"paragraph","content":[{"type":"text","text":"b"}]},{"type":"image","attrs":{"src":"data:image/png;base64,AA"}})"},
      {R"({"type":"callout","content":[{"type":"image","attrs":{"src":"a.png"}},{"type":"paragraph","content":[{"type":"text","text":"b"}]}]})",
       "b", "c",
       R"({"type":"callout","content":[{"type":"image","attrs":{"src":"a.png"}},{"type":"paragraph","content":[{"type":"text","text":"c"}]}]})"},
      {R"({"type":"paragraph","content":[{"type":"text","text":"„a@b.de“ 5 "},{"type":"text","marks":[{"type":"underline"}],"text":"c"}]})",
       "5", "6",
       R"({"type":"paragraph","content":[{"type":"text","text":"„a@b.de“ 6 "},{"type":"text","marks":[{"type":"underline"}],"text":"c"}]})"},
      {R"({"type":"table","content":[{"type":"tableRow","content":[{"type":"tableHeader","content":[{"type":"paragraph","content":)"
       R"([{"type":"text","text":"a"}]}]},{"type":"tableHeader","content":[{"type":"paragraph","attrs":{"textAlign":"right"}}]}]}]})",
       "|  |", "| 5 |",
       R"({"type":"table","content":[{"type":"tableRow","content":[{"type":"tableHeader","content":[{"type":"paragraph","content":)"
       R"([{"type":"text","text":"a"}]}]},{"type":"tableHeader","content":[{"type":"paragraph","attrs":{"textAlign":"right"},"content":)"
       R"([{"type":"text","text":"5"}]}]}]}]})"},
      {R"({"type":"image","attrs":{"src":"a.png","width":300}})", ")\n", ")\nb\n",
       R"({"type":"image","attrs":{"src":"a.png","width":300}},{"type":"paragraph","content":[{"type":"text","text":"b"}]})"},
      {R"({"type":"paragraph","content":[{"type":"text","text":"a"}]},{"type":"image","attrs":{"src":"a.png","width":300}})",
       "a\n\n", "a\n",
       R"({"type":"paragraph","content":[{"type":"text","text":"a"}]},{"type":"image","attrs":{"src":"a.png","width":300}})"},
      {R"({"type":"heading","attrs":{"level":2},"content":[{"type":"text","text":"a"}]},{"type":"paragraph"},{"type":"horizontalRule"})",
       "a\n", "a\n\nb\n",
       R"({"type":"heading","attrs":{"level":2},"content":[{"type":"text","text":"a"}]},)"
       R"({"type":"paragraph","content":[{"type":"text","text":"b"}]},{"type":"horizontalRule"})"},
      {R"({"type":"orderedList","attrs":{"start":12},"content":[{"type":"listItem","content":[{"type":"paragraph","content":[{"type":"text","text":"Mai: 5"}]}]}]})",
       "5", "6",
       R"({"type":"orderedList","attrs":{"start":12},"content":[{"type":"listItem","content":[{"type":"paragraph","content":[{"type":"text","text":"Mai: 6"}]}]}]})"},
      {R"({"type":"columns","content":[{"type":"column","content":[{"type":"paragraph","content":[{"type":"text","text":"a"}]}]},)"
       R"({"type":"column","content":[{"type":"paragraph","content":[{"type":"text","text":"b"}]}]}]})",
       "a\n", "a\n\n***\n",
       R"({"type":"columns","content":[{"type":"column","content":[{"type":"paragraph","content":[{"type":"text","text":"a"}]},{"type":"horizontalRule"}]},)"
       R"({"type":"column","content":[{"type":"paragraph","content":[{"type":"text","text":"b"}]}]}]})"},
      {R"({"type":"table","content":[{"type":"tableRow","content":[{"type":"tableHeader","content":[{"type":"bulletList","content":)"
       R"([{"type":"listItem","content":[{"type":"paragraph","content":[{"type":"text","text":"a 5"}]}]}]}]}]}]})",
       "5", "6",
       R"({"type":"table","content":[{"type":"tableRow","content":[{"type":"tableHeader","content":[{"type":"bulletList","content":)"
       R"([{"type":"listItem","content":[{"type":"paragraph","content":[{"type":"text","text":"a 6"}]}]}]}]}]}]})"},
      {R"({"type":"table","content":[{"type":"tableRow","content":[{"type":"tableCell","attrs":{"rowspan":2}},{"type":"tableCell",)"
       R"("attrs":{"colspan":2},"content":[{"type":"paragraph","content":[{"type":"text","text":"a 5"}]}]}]},{"type":"tableRow","content":)"
       R"([{"type":"tableCell","content":[{"type":"paragraph","content":[{"type":"text","text":"b 5"}]}]},{"type":"tableCell"}]}]})",
       "5", "6",
       R"({"type":"table","content":[{"type":"tableRow","content":[{"type":"tableCell","attrs":{"rowspan":2}},{"type":"tableCell",)"
       R"("attrs":{"colspan":2},"content":[{"type":"paragraph","content":[{"type":"text","text":"a 6"}]}]}]},{"type":"tableRow","content":)"
       R"([{"type":"tableCell","content":[{"type":"paragraph","content":[{"type":"text","text":"b 6"}]}]},{"type":"tableCell"}]}]})"},
      {R"({"type":"table","content":[{"type":"tableRow","content":[{"type":"tableHeader","attrs":{"colspan":2},"content":[{"type":"paragraph",)"
       R"("content":[{"type":"text","text":"a"}]}]}]}]},{"type":"paragraph","attrs":{"textAlign":"center"},"content":[{"type":"text","text":"c"}]})",
       "|  |", "| b |", "", "| a | | | --- | --- |"},
      {R"({"type":"table","content":[{"type":"tableRow","content":[{"type":"tableHeader","content":[{"type":"codeBlock","content":)"
       R"([{"type":"text","text":"a\nb"}]}]}]}]})",
       "b", "c", "", "``` a b ```"},
  };
  for (const auto& [blocks, from, to, expected, lost] : cases) {
    auto document = fmt::format(R"({{"type":"doc","content":[{}]}})", blocks);
    auto edited = editDocument(document, text::replaceAll(editorToMarkdown(document), from, to));
    EXPECT_EQ(edited.lost, lost) << blocks;
    EXPECT_TRUE(lost || edited.body == fmt::format(R"({{"type":"doc","content":[{}]}})", expected)) << edited.body;
  }
}

// Beside the words there are marks, nodes and attributes. What an editor writes for no reason is no loss.
TEST(LostInMarkdown, KnowsWhatWouldNotReturn) {
  struct {
    const char* blocks;
    bool lost;
  } const cases[] = {
      {R"({"type":"paragraph","attrs":{"id":"x7","textAlign":"left"},"content":[{"type":"text","text":" a "},)"
       R"({"type":"text","marks":[{"type":"bold"},{"type":"textStyle","attrs":{"color":null}}],"text":"b "},)"
       R"({"type":"text","marks":[{"type":"link","attrs":{"class":null,"href":"https://c.d","target":"_blank"}}],"text":"c"},)"
       R"({"type":"text","text":" www.e.f"},{"type":"hardBreak"}]},{"type":"paragraph"})",
       false},
      {R"({"type":"table","content":[{"type":"tableRow","content":[{"type":"tableCell","attrs":{"colspan":1,"colwidth":null,"rowspan":1},)"
       R"("content":[{"type":"paragraph","content":[{"type":"text","text":"a"}]},{"type":"paragraph","content":[{"type":"text","text":"b"}]}]}]}]})",
       false},
      {R"({"type":"paragraph","content":[{"type":"image","attrs":{"alt":null,"src":"a.png","width":null}}]})", false},
      {R"({"type":"paragraph","content":[{"type":"mention","attrs":{"id":"5","label":"Ann"}},{"type":"text","text":" and "},)"
       R"({"type":"mention","attrs":{"id":"6","label":"Bob"}},{"type":"text","marks":[{"type":"textStyle","attrs":{"color":"red"}}],"text":" c"}]})",
       true},
      {R"({"type":"heading","attrs":{"level":2,"textAlign":"center"},"content":[{"type":"text","marks":[{"type":"underline"}],"text":"a"}]},)"
       R"({"type":"videoEmbed","attrs":{"src":"b"}},{"type":"image","attrs":{"src":"c","width":300}},{"type":"image","attrs":{"src":"data:image/png;base64,AA"}})",
       true},
      {R"({"type":"table","content":[{"type":"tableRow","content":[{"type":"tableHeader","attrs":{"colspan":2},"content":[{"type":"paragraph",)"
       R"("content":[{"type":"text","text":"a"}]}]}]}]})",
       true},
  };
  for (auto [blocks, lost] : cases) {
    auto document = *readEditorDocument(fmt::format(R"({{"type":"doc","content":[{}]}})", blocks));
    bool isLost = losesInMarkdown(document, EditorStyle(document));
    EXPECT_EQ(isLost, lost) << blocks;
  }
}

// md4c takes what it has stored of the code for a list item, where that begins at one place of 256.
TEST(MarkdownToEditor, TextBelowTheCodeOfAnItemStaysInItWhereverItStands) {
  const std::string list = "1. a\n\n   ```\n   b\n   ```\n\n   c\n2. d\n";
  for (std::size_t i = 1; i <= 256; ++i) {
    auto text = std::string(i, 'x') + "\n\n" + list;
    EXPECT_EQ(editorToMarkdown(markdownToEditor(mendMarkdown(text))), text);
  }
}

}  // namespace
}  // namespace pelora::markup
