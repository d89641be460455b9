#include "markup/markdown_to_editor.h"

#include <gtest/gtest.h>

#include "markup/clean_emphasis.h"
#include "markup/editor_text.h"
#include "markup/editor_to_markdown.h"

namespace pelora::markup {
namespace {

struct Case {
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
  const Case cases[] = {
      {"", R"({"type":"paragraph"})"},
      {"# A&#32;&eacute; b", R"({"type":"heading","attrs":{"level":1},"content":[{"type":"text","text":"A é b"}]})"},
      {"a\nb  \nc<br>d",
       R"({"type":"paragraph","content":[{"type":"text","text":"a b"},{"type":"hardBreak"},{"type":"text","text":"c"},)"
       R"({"type":"hardBreak"},{"type":"text","text":"d"}]})"},
      {"**b _i_** ~~s~~`c`",
       R"({"type":"paragraph","content":[{"type":"text","marks":[{"type":"bold"}],"text":"b "},)"
       R"({"type":"text","marks":[{"type":"bold"},{"type":"italic"}],"text":"i"},{"type":"text","text":" "},)"
       R"({"type":"text","marks":[{"type":"strike"}],"text":"s"},{"type":"text","marks":[{"type":"code"}],"text":"c"}]})"},
      {"[x](/documents/5) ![y](z.png)",
       R"({"type":"paragraph","content":[{"type":"text","marks":[{"type":"link","attrs":{"href":"/documents/5"}}],"text":"x"},)"
       R"({"type":"text","text":" "},{"type":"text","marks":[{"type":"link","attrs":{"href":"z.png"}}],"text":"y"}]})"},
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
      {"|a|b|\n|---|---|\n|1||",
       R"({"type":"paragraph","content":[{"type":"text","text":"a | b"}]},{"type":"paragraph","content":[{"type":"text","text":"1 | "}]})"},
  };
  for (auto [markdown, blocks] : cases) EXPECT_EQ(blocksOf(markdown), blocks) << markdown;
}

TEST(MarkdownToEditor, MendsEmphasisThatModelsMarkWrongly) {
  const Case cases[] = {
      {"**Note: **text", "**Note:** text"},
      {"a** bold **b", "a **bold** b"},
      {"** Title **", " **Title** "},
      {"请看**“注意”**吧", "请看“**注意**”吧"},
      {"- **Cut off in the mid", "- Cut off in the mid"},
      {"**a (b)**c", "a (b)c"},
      {"2 ** 8, \\*\\*kwargs and `**x: **y`", "2 ** 8, \\*\\*kwargs and `**x: **y`"},
      {"```\n**Note: **text\n```", "```\n**Note: **text\n```"},
      {"**right** and *right*", "**right** and *right*"},
  };
  for (auto [markdown, mended] : cases) {
    EXPECT_EQ(cleanEmphasis(markdown), mended);
    EXPECT_EQ(cleanEmphasis(mended), mended);
  }
}

TEST(MarkdownToEditor, KeepsDeepNestingWithinWhatReadersTake) {
  std::string markdown(10'000, '>');
  auto json = markdownToEditor(markdown += "a");
  EXPECT_EQ(editorText(json), "a");
  EXPECT_TRUE(editorToMarkdown(json).starts_with("> >"));
}

TEST(EditorText, KeepsEveryWordInItsBlock) {
  const Case cases[] = {
      {R"({"type":"doc","content":[{"content":[{"text":"a","type":"text"},{"text":"b","type":"text"}],"type":"heading"},)"
       R"({"type":"paragraph"},{"type":"paragraph","content":[{"type":"text","text":"c"},{"type":"hardBreak"},{"type":"text","text":"d"}]}]})",
       "ab\nc\nd"},
      {R"({"type":"doc","content":[{"type":"callout","attrs":{"text":"no"},"content":[{"type":"panel","content":)"
       R"([{"type":"text","text":"in"}]}]},{"type":"text","text":"out"}]})",
       "in\nout"},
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
  };
  for (std::string_view markdown : documents) {
    auto json = markdownToEditor(markdown);
    auto written = editorToMarkdown(json);
    EXPECT_EQ(markdownToEditor(written), json) << markdown << "\n" << written;
  }
}

}  // namespace
}  // namespace pelora::markup
