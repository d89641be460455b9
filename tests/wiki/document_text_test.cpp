#include "wiki/document_text.h"

#include <gmock/gmock.h>

using testing::StartsWith;

namespace pelora::wiki {
namespace {

std::string edited(const std::string& text, DocumentEdit edit) {
  edit.version = versionOf(text);
  auto after = editedText(edit, text);
  return after ? *after : "error: " + after.error().text();
}

TEST(DocumentText, AddressesAndMentionsStayUnlessTheyAreMeant) {
  const std::string text =
      "The holiday [form](https://a.de/form?kind=holiday), ![holiday](</files/my holiday.png> \"holiday\")\n\n"
      "| holiday@a.de | https://a.de/holidayのholiday | www.holiday.de |\n";
  const std::tuple<const char*, const char*, std::string> cases[] = {
      {"holiday", "leave",
       "The leave [form](https://a.de/form?kind=holiday), ![leave](</files/my holiday.png> \"leave\")\n\n"
       "| holiday@a.de | https://a.de/holidayのleave | www.holiday.de |\n"},
      {"=holiday", "=leave", text::replaceAll(text, "=holiday", "=leave")},
      {"a.de", "b.org", text::replaceAll(text, "a.de", "b.org")},
      {"files", "pictures",
       "error: the text that \"replaces\" names isn't in document 0, unless in addresses or mentions"},
      {"The holiday [form](https://a.de/form?kind=holiday)", "No form", "No form" + text.substr(text.find(", !["))},
  };
  for (const auto& [replaced, written, after] : cases) {
    EXPECT_EQ(edited(text, {.markdown = written, .replaced = replaced, .isEverywhere = true}), after) << replaced;
  }
  EXPECT_EQ(edited(text, {.markdown = "pictures", .replaced = "files"}), text::replaceAll(text, "files", "pictures"));
  const std::string mentions =
      R"({"type":"doc","content":[{"type":"paragraph","content":[{"type":"mention","attrs":{"label":"Ana"}},)"
      R"({"type":"mention","attrs":{"label":"Ana Li"}},{"type":"text","text":", Ana Li"}]}]})";
  for (bool isEverywhere : {true, false}) {
    EXPECT_EQ(edited(mentions, {.markdown = "Lee", .replaced = "Li", .isEverywhere = isEverywhere}),
              "@Ana@Ana Li, Ana Lee\n");
  }
}

TEST(DocumentText, AWordIsNoPartOfALongerOneUnlessItStandsOnlyThere) {
  const std::string text = "Tomorrow Tom's V1 and V12, Toms. 東京都 is in Tokio, 5 or 15 (1,5) recieved.\n";
  const std::tuple<const char*, const char*, const char*, const char*> cases[] = {
      {"Tom", "Tim", "Tom's", "These words were left as they are: Tomorrow, Toms"},
      {"V1", "V7", "V1 ", "These words were left as they are: V12"},
      {"5", "6", "5 or", "These words were left as they are: 1,5, 15"},
      {"東京", "京都", "東京", ""},
      {"reciev", "receiv", "reciev", ""},
      {"Tokio,", "Tokyo,", "Tokio,", ""},
  };
  for (const auto& [replaced, written, place, left] : cases) {
    const auto there = text::replaceAll(place, replaced, written);
    std::string note;
    for (bool isEverywhere : {true, false}) {
      const DocumentEdit edit{.markdown = written, .replaced = replaced, .isEverywhere = isEverywhere};
      EXPECT_EQ(editedText(edit, text, &note), text::replaceAll(text, place, there)) << replaced;
    }
    EXPECT_EQ(note, left);
  }
}

TEST(DocumentText, AnEditThatChangesNothingIsToldAsThat) {
  std::string note;
  EXPECT_EQ(editedText({.markdown = "  - b", .replaced = "- b"}, "- a\n- b\n", &note), "- a\n- b\n");
  EXPECT_EQ(note, "Nothing in its text has changed.");
}

TEST(DocumentText, AddedLinesBelongToWhatTheyAreWrittenIn) {
  const std::string text =
      "1. one\n\n   ```sh\n   two\n   ```\n2. three\n   - [ ] four\n   - [ ] five\n\n> six\n>\n> - seven\n\n"
      "> | a | b |\n\n"
      "| eight | nine |\n\nten\n";
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"one", "one\n\nnew", "one\n\n   new"},
      {"four", "four\n\nnew\n\n- new", "four\n\n     new\n\n     - new"},
      {"two", "two\n\nnew", "two\n\n   new"},
      {"two", "two\n   new", "two\n   new"},
      {"- [ ] four", "- [ ] four\n  - [ ] new\n- [ ] new", "- [ ] four\n     - [ ] new\n   - [ ] new"},
      {"five", "five\n  - new\n- [ ] new", "five\n     - new\n   - [ ] new"},
      {"five", "five\n\n# New\n\n- new", "five\n\n# New\n\n- new"},
      {"   - [ ] four", "   - [ ] four\n   - [ ] new", "   - [ ] four\n   - [ ] new"},
      {"   - [ ] five", "   - [ ] five\n3. new", "   - [ ] five\n3. new"},
      {"six", "six\n\nnew", "six\n>\n> new"},
      {"six", "six\n>\n> new", "six\n>\n> new"},
      {"- seven", "- seven\n- new", "- seven\n> - new"},
      {"- seven\n", "- seven\n- new\n", "- seven\n> - new\n"},
      {"eight", "eight\nnew", "eight<br>new"},
      {"| eight | nine |", "| eight | nine |\n| new | |", "| eight | nine |\n| new | |"},
      {"| a | b |", "| a | b |\n| new | |", "| a | b |\n> | new | |"},
      {"ten", "ten\n- new\n\nnew", "ten\n- new\n\nnew"},
      {"six\n>\n", "new\n>\n", "new\n>\n"},
  };
  for (const auto& [replaced, written, there] : cases) {
    EXPECT_EQ(edited(text, {.markdown = written, .replaced = replaced}), text::replaceAll(text, replaced, there));
  }
}

TEST(DocumentText, WhatStandsBelowAnItemStaysWithIt) {
  const std::string text = "- a\n  1. b\n\n     c\n\n     d\n  2. e\n- f\n";
  EXPECT_EQ(edited(text, {.markdown = "- a\n- new", .replaced = "- a"}),
            "- a\n  1. b\n\n     c\n\n     d\n  2. e\n- new\n- f\n");
  for (const std::string margin : {"", "  "}) {
    const auto item = margin + "1. b";
    EXPECT_EQ(edited(text, {.markdown = item + "\n" + margin + "2. new", .replaced = item}),
              "- a\n  1. b\n\n     c\n\n     d\n  2. new\n  2. e\n- f\n");
  }
  EXPECT_EQ(edited(text, {.markdown = "1. new\n2. b", .replaced = "1. b"}),
            "- a\n  1. new\n  2. b\n\n     c\n\n     d\n  2. e\n- f\n");
  EXPECT_EQ(
      edited("- [ ] Call Ana\n  - new\n", {.markdown = "- [ ] Write\n- [x] Call Ana", .replaced = "- [ ] Call Ana"}),
      "- [ ] Write\n- [x] Call Ana\n  - new\n");
  EXPECT_EQ(edited("- a\n- b\n  - a\n", {.markdown = "- a\n- b\n- new", .replaced = "- a\n- b"}),
            "- a\n- b\n  - a\n- new\n");
  EXPECT_EQ(edited("- a\n- b\n  - a\n", {.markdown = "- a\n- b\n\nnew", .replaced = "- a\n- b"}),
            "- a\n- b\n  - a\n\nnew\n");
  EXPECT_EQ(edited("- One. Two is here.\n", {.markdown = "One.\n- Two", .replaced = "One. Two"}),
            "- One.\n- Two is here.\n");
  EXPECT_EQ(edited("- Call Ana today.\n", {.markdown = "Call Ana\n- new", .replaced = "Call Ana"}),
            "- Call Ana today.\n- new\n");
  EXPECT_THAT(edited("- a\n  - a\n", {.markdown = "a\n- new", .replaced = "a"}), StartsWith("error: "));
}

TEST(DocumentText, WhatStandsBelowAnItemKnowsItInOtherWords) {
  const std::tuple<const char*, const char*, const char*, const char*> cases[] = {
      {"- Call Ana today\n- Call Ana\n  - a\n", "- Call Ana today\n- Call Ana", "- Call Ana today\n- Call Ana\n- new",
       "- Call Ana today\n- Call Ana\n  - a\n- new\n"},
      {"- Rent: 100\n  - a\n", "- Rent: 100", "- Rent: 120\n- new", "- Rent: 120\n  - a\n- new\n"},
      {"- 事務所を探す\n  - a\n", "- 事務所を探す", "- 事務所を探します\n- new", "- 事務所を探します\n  - a\n- new\n"},
      {"- Call Ana today.\n", "Call Ana", "Write Ana\n- Call Ana", "- Write Ana\n- Call Ana today.\n"},
  };
  for (const auto& [text, replaced, written, after] : cases) {
    EXPECT_EQ(edited(text, {.markdown = written, .replaced = replaced}), after);
  }
}

TEST(DocumentText, BlanksBetweenWordsStayInACell) {
  EXPECT_EQ(edited("| a and b | c and d |\n", {.markdown = " & ", .replaced = " and ", .isEverywhere = true}),
            "| a & b | c & d |\n");
  EXPECT_EQ(edited("|a|b|\n", {.markdown = "- a", .replaced = "a"}), "|- a|b|\n");
}

TEST(DocumentText, ASignThatIsWrittenWithTheWordsIsTheirs) {
  const std::string text = "## Steps\n\n> 1. one\n> 2. two\n>    - [ ] three\n";
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"Steps", "# Plan", "# Plan\n\n> 1. one\n> 2. two\n>    - [ ] three\n"},
      {"one", "1. one\n2. new", "## Steps\n\n> 1. one\n> 2. new\n> 2. two\n>    - [ ] three\n"},
      {"three", "- [x] three", "## Steps\n\n> 1. one\n> 2. two\n>    - [x] three\n"},
      {"three", "* [x] three\n* new", "## Steps\n\n> 1. one\n> 2. two\n>    - [x] three\n>    - new\n"},
      {"- [ ] three", "* [x] three\n* new", "## Steps\n\n> 1. one\n> 2. two\n>    - [x] three\n>    - new\n"},
      {"## Steps\n\n> 1. one", "* Plan\n\n> 1. one", "- Plan\n\n> 1. one\n> 2. two\n>    - [ ] three\n"},
      {"three", "[x] three", "## Steps\n\n> 1. one\n> 2. two\n>    - [x] three\n"},
      {"three", "3 of 4", "## Steps\n\n> 1. one\n> 2. two\n>    - [ ] 3 of 4\n"},
  };
  for (const auto& [replaced, written, after] : cases) {
    EXPECT_EQ(edited(text, {.markdown = written, .replaced = replaced}), after);
  }
}

TEST(DocumentText, LinesEndWhereTheyHave) {
  const std::string text = "| a |\n| --- |\n| b |\n| c |\n\n- d\n- e\n\nf\n\ng\n";
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"| b |", "| x |\n", "| x |"},   {"| b |\n", "| x |", "| x |\n"},
      {"- d\n", "- x", "- x\n"},       {"f\n\n", "x", "x\n\n"},
      {"f\n\n", "x  ", "x  \n\n"},     {"f\n\n", "x \n\n", "x \n\n"},
      {"| b |", "\n| x |", "| x |"},   {"d", "\nx", "x"},
      {"f", "\n  x\n\n  y", "x\n\ny"}, {"- d", "\n\nx\n\n", "x"},
      {"- d", "- x\n", "- x"},         {"| b |\n", "| x |\n\n", "| x |\n"},
  };
  for (const auto& [replaced, written, there] : cases) {
    EXPECT_EQ(edited(text, {.markdown = written, .replaced = replaced}), text::replaceAll(text, replaced, there));
  }
  EXPECT_EQ(edited("a\n\nb\n", {.markdown = "\n", .replaced = "\n\n"}), "a\nb\n");
}

TEST(DocumentText, NothingIsLeftOfALineThatGoes) {
  const std::string text = "| a |\n| --- |\n| b |\n| c |\n\n- d\n  - e\n  - f\n\n> g\n> - h i\n\n## j\n\nk\n";
  const std::tuple<const char*, const char*> cases[] = {
      {"| b |", "| b |\n"}, {"| b |\n", "| b |\n"}, {"- e", "  - e\n"},
      {"- e\n", "  - e\n"}, {"  - e", "  - e\n"},   {"- h i", "> - h i\n"},
      {"h i", "> - h i\n"}, {"d", "- d\n"},         {"- e\n  - f", "  - e\n  - f\n"},
      {" i", " i"},         {" i\n", " i"},         {"j", "## j\n"},
  };
  for (const auto& [replaced, gone] : cases) {
    EXPECT_EQ(edited(text, {.markdown = "", .replaced = replaced}), text::replaceAll(text, gone, "")) << replaced;
  }
}

TEST(DocumentText, SignsOfAKeyboardStandForOthers) {
  const std::string text = "„Mara’s“ costs 5\u202F€\n";
  EXPECT_EQ(edited(text, {.markdown = "It's 6 €", .replaced = "\"Mara's\" costs 5 €"}), "It's 6 €\n");
  EXPECT_EQ(edited("9–17 h — daily\n", {.markdown = "8-17 h", .replaced = "9-17 h - daily"}), "8-17 h\n");
  for (const std::string date : {"12. May", "12\\. May"}) {
    EXPECT_EQ(edited("- 12\\. May: fair\n", {.markdown = "13. May", .replaced = date}), "- 13. May: fair\n");
  }
}

TEST(DocumentText, CodeKeepsItsMarginsAndLineEnds) {
  const std::string text = "```sh\nif x:\n\ny()\ndocker run \\\n  -p 80:80\n```\n";
  EXPECT_EQ(edited(text, {.markdown = "    y()", .replaced = "y()"}), text::replaceAll(text, "y()", "    y()"));
  EXPECT_EQ(edited(text, {.markdown = "podman run", .replaced = "docker run \\\n  -p 80:80"}),
            text::replaceAll(text, "docker run \\\n  -p 80:80", "podman run"));
  const std::string steps = "1. a\n\n   ```yaml\n   steps:\n     - name: b\n       run: c\n   ```\n";
  EXPECT_EQ(edited(steps, {.markdown = "- name: b\n  if: d", .replaced = "- name: b"}),
            text::replaceAll(steps, "b\n", "b\n       if: d\n"));
}

TEST(DocumentText, IsNoCodeAsAWhole) {
  const std::tuple<const char*, const char*> cases[] = {
      {"```markdown\n# a\n\n- b\n```", "# a\n\n- b\n"},
      {"\n```md\na\n\n```sh\nb\n```\n```\n", "a\n\n```sh\nb\n```\n"},
      {"```markdown\na\n\n```\nb\n```\n```", "a\n\n```\nb\n```\n"},
      {"```md\nRun:\n```\na\n```\n1. b\n   ```sh\n   c\n   ```\n```",
       "Run:\n```\na\n```\n1. b\n   ```sh\n   c\n   ```\n"},
      {"````markdown\na\n```\nb\n```\n````", "a\n```\nb\n```\n"},
      {"```markdown\na\n```\n\nb\n\n```sh\nc\n```", nullptr},
      {"```sh\na\n```", nullptr},
  };
  for (const auto& [written, text] : cases) {
    std::string markdown = written;
    EXPECT_TRUE(takeHead(markdown));
    EXPECT_EQ(markdown, text ? text : written);
  }
}

// Whoever adds a line may take the tool for one that adds.
TEST(DocumentText, AnAdditionReplacesNoPageHoweverShort) {
  const std::string phones = "| Who | Phone |\n| --- | --- |\n| Mara | 0301 22 |\n| Jens | 0301 23 |\n";
  const std::string sections = "# Offices\n\nBremen and Kiel\n\n# Phones\n\n" + phones;
  const std::string steps = "Open the valve, wait until the pump is silent, then close the valve again.";
  const std::string japanese = "返金は三十日以内に受け付けます。";
  std::string plan = "- [ ] Week 33: open\n";
  for (int week = 34; week < 50; ++week) plan += fmt::format("- [ ] Week {}: open\n", week);
  for (const auto& page : {phones, sections, steps, japanese, std::string("Ask Mara.")}) {
    for (const auto& added : {plan.substr(0, 20), plan}) {
      EXPECT_THAT(edited(page, {.markdown = added}), StartsWith("error: the document would lose ")) << page;
      EXPECT_EQ(edited(page, {.markdown = added, .isShorter = true}), added);
      EXPECT_EQ(edited(page, {.markdown = added + page}), added + page);
    }
  }
  EXPECT_THAT(edited(sections, {.markdown = "# Offices\n\nBremen, Kiel and Emden"}), StartsWith("error: "));
  const std::pair<std::string, std::string> mended[] = {
      {phones, "|Who|Phone|\n|:--|:--|\n|Mara|0301 22|\n|Jens|0301 24|"},
      {steps, "Open the valve, wait until the motor is silent, then close it again."},
      {"The release is on Friday.", "The release is on Monday."},
  };
  for (const auto& [before, after] : mended) EXPECT_EQ(edited(before, {.markdown = after}), after);
}

}  // namespace
}  // namespace pelora::wiki
