/*
 * Calls the wiki's tools by name with JSON arguments, as an agent would, and compares the text
 * that they answer. The fixture puts three documents into a simulated cloud and syncs them;
 * several tests then set documents of their own and sync again. A refusal is also a text, one that
 * begins with "error: ". Reading tells a version, which later parts, whole replacements and
 * proposals pass back, so that a change in between is noticed.
 */
#include <gmock/gmock.h>

#include "cloud_wiki.h"
#include "wiki/sync.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace pelora::wiki {
namespace {

// The three documents differ in what the tests look for: only 1 has a createdByID, only 2 a space,
// and only 3 a summary and characters that JSON or HTML might escape.
class Tools : public CloudWikiTest {
 protected:
  Tools() {
    cloud.setDocuments({{.id = 1, .title = "Release plan", .body = "The release is on Friday.", .createdByID = 7},
                        {.id = 2, .title = "Holidays", .body = "Ask Mara.", .spaceID = 5},
                        {.id = 3, .title = "Containers", .body = "Use a std::vector<int> & co.", .summary = "C++"}});
    EXPECT_EQ(syncDocuments(*bridge, context), 3);
    EXPECT_EQ(syncSpaces(*bridge, context), 1);
  }
};

TEST_F(Tools, AnswerWithDataThatModelsCanRead) {
  // Answers are compared to the byte, so < and & must arrive unescaped. The id "3" may come as a
  // text, and what a document lacks, such as a space here, gets no line.
  const std::tuple<const char*, json::Value, std::string> cases[] = {
      {"pelora_search",
       {{"query", "vector"}},
       R"([
  {
    "id": 3,
    "title": "Containers",
    "snippet": "Use a std::vector<int> & co.",
    "updated": "2025-01-01T08:00:00Z"
  }
])"},
      {"pelora_list_spaces", {}, R"([
  {
    "id": 5,
    "name": "People",
    "slug": "people"
  }
])"},
      {"pelora_read_doc", {{"id", "3"}}, R"(---
id: 3
title: Containers
summary: C++
updated: 2025-01-01T08:00:00Z
version: v5d68a79bb32d
---

Use a std::vector<int> & co.)"},
      {"pelora_read_doc", {{"id", 9}}, "error: there is no document 9 in the wiki that this user may read"},
  };
  for (const auto& [name, arguments, answer] : cases) EXPECT_EQ(tool(name, arguments), answer);
  EXPECT_EQ(document(2), json::Value::parse(
                             R"({"id":2,"title":"Holidays","space_id":5,"updated":"2025-01-01T08:00:00Z",
                    "version":"vd168460ce79e","body":"Ask Mara."})"));
}

// Some agents see only the ends of a long answer.
TEST_F(Tools, ALongDocumentIsReadInPartsOfWhichTheLastTellsTheVersion) {
  std::string body;
  // Quotes and line breaks take two bytes each once encoded as JSON, so parts that were cut by
  // their plain length could be too long when sent.
  for (int i = 0; i < 5'000; ++i) body += fmt::format("Zeile {} für Über­gänge\n\n", i);
  for (int i = 0; i < 500; ++i) body += fmt::format("{} Она сказала: \"Это слово, ещё \"слово\" и \"слово\"\"\n\n", i);
  cloud.setDocuments({{.id = 1, .title = "Long", .body = body}});
  ASSERT_EQ(syncDocuments(*bridge, context), 1);
  std::string read, version = document(1)["version"];
  int part = 1;
  // next is only a flag, emptied when the head no longer says to read on. part is raised after the
  // last part too, so it ends as one more than the number of parts.
  for (std::string next = "go on"; !next.empty(); ++part) {
    std::string text = tool("pelora_read_doc", {{"id", 1}, {"part", part}, {"version", version}});
    // The separator has 6 characters. The dashes that open the head don't match it, as no line
    // break stands before them.
    auto head = text.substr(0, text.find("\n---\n\n") + 6);
    EXPECT_LT(json::encode(text).size(), 34'000u);
    EXPECT_LT(std::count(text.begin(), text.end(), '\n'), 2'000);
    read += text.substr(head.size());
    next = head.find("read on with") == head.npos ? "" : "go on";
    // Only the last part has the version on a line of its own; earlier ones name it within the
    // line that tells how to read on.
    EXPECT_EQ(head.find("\nversion: " + version) == head.npos, !next.empty());
  }
  EXPECT_GT(part, 5);
  // Equal only if the parts neither overlap nor leave anything out, blank lines at the cuts
  // included.
  EXPECT_EQ(read, std::string(document(1)["body"]));
  EXPECT_EQ(tool("pelora_read_doc", {{"id", 1}, {"part", part}, {"version", version}}),
            fmt::format("error: document 1 has no part {}, but {}", part, part - 1));

  // Nor do they always write all of it back.
  for (int i : {1, 2, part - 1}) {
    std::string text = tool("pelora_read_doc", {{"id", 1}, {"part", i}, {"version", version}});
    auto only = fmt::format("only part {} of {}; pass on what changes alone", i, part - 1);
    auto bare = text.substr(text.find("\n---\n\n") + 6);
    // Each part is sent back as if it were the whole document: with its head, without it, and with
    // a word added. The head lets the tool name the part; without it, the loss of the other parts
    // is what gets the text refused.
    for (const auto& markdown : {text, bare, i == 1 ? "Mended " + bare : bare + " mended"}) {
      auto answer = tool("pelora_update_document", {{"id", 1}, {"version", version}, {"markdown", markdown}});
      EXPECT_THAT(answer, HasSubstr(markdown == text ? only : "the document would lose "));
    }
    EXPECT_THAT(
        tool("propose_edit", {{"op", "replace_document"}, {"id", 1}, {"version", version}, {"content_markdown", text}}),
        HasSubstr(only));
  }
}

TEST_F(Tools, AWordIsReplacedWithoutWritingAllOfTheDocument) {
  std::string rest = "\n\n";  // a page that came from another wiki in one paragraph, with its pictures
  // With the long word below, the page has about 644,000 bytes, still under the 2,097,152 that a
  // text may have.
  for (int i = 0; i < 30'000; ++i) rest += "\\*a ";
  rest += std::string(1 << 19, 'x') + '\n';
  cloud.setDocuments(
      {{.id = 1, .title = "Manual", .body = "Users wait 10\u00A0s.\n\n| Users |\n| --- |\n| C:\\1 |" + rest}});
  ASSERT_EQ(syncDocuments(*bridge, context), 1);
  auto write = [&](const char* replaced, const char* text, bool isEverywhere = false) {
    return tool("pelora_update_document",
                {{"id", 1}, {"replaces", replaced}, {"markdown", text}, {"everywhere", isEverywhere}});
  };
  // Case counts: "Users" is there twice, "users" not at all.
  EXPECT_EQ(write("users", "People"),
            "error: the text that \"replaces\" names isn't in document 1, unless in addresses or mentions");
  EXPECT_EQ(write("Users", "People"),
            "error: that text is there 2 times; name more of it, or pass on \"everywhere\": true");
  EXPECT_THAT(write("Users", "People", true), StartsWith("Document 1 updated."));
  // The page has a no-break space between 10 and s, which the plain space given here must match.
  EXPECT_THAT(write("wait 10 s", "wait"), StartsWith("Document 1 updated."));
  // Both texts are taken literally; in a pattern or its replacement, \1 would mean a captured
  // group.
  EXPECT_THAT(write("C:\\1", "D:\\1"), StartsWith("Document 1 updated."));
  EXPECT_EQ(document(1)["body"], "People wait.\n\n| People |\n| --- |\n| D:\\1 |" + rest);
}

TEST_F(Tools, TheNextPartIsOfTheTextThatWasBegun) {
  auto readFrom = [&](int part, const json::Value& version) {
    return tool("pelora_read_doc", {{"id", 1}, {"part", part}, {"version", version}});
  };
  std::string body(50'000, 'a');
  cloud.setDocuments({{.id = 1, .title = "Long", .body = body}});
  ASSERT_EQ(syncDocuments(*bridge, context), 1);
  auto version = document(1)["version"];
  // Part 1 needs no version, and null counts as none. dump() adds the quotes with which the hint
  // shows the version.
  EXPECT_THAT(readFrom(1, nullptr),
              HasSubstr(fmt::format("part: 1 of 2; read on with \"part\": 2, \"version\": {}\n", version.dump())));
  EXPECT_THAT(readFrom(2, version), HasSubstr("part: 2 of 2\nversion: "));
  EXPECT_EQ(readFrom(2, nullptr), "error: version is required with part 2: pass on the one that part 1 tells");
  cloud.setDocuments({{.id = 1, .title = "Long", .body = "Anna's words\n\n" + body}});
  ASSERT_EQ(syncDocuments(*bridge, context), 1);
  // The 14 bytes put in front shift all that follows, so part 2 of the new text need not begin
  // where part 1 of the old one ended.
  EXPECT_EQ(readFrom(2, version), "error: document 1 has changed since part 1 was read; begin with part 1 again");
}

// Whoever has passed it on may have cut a text anywhere.
TEST_F(Tools, MuchIsOnlyRemovedFromADocumentOnPurpose) {
  std::string body = "First\n\n";
  for (int i = 0; i < 300; ++i) body += fmt::format("Paragraph {}\n\n", i);
  cloud.setDocuments({{.id = 1, .title = "Long", .body = body + "Last"}});
  ASSERT_EQ(syncDocuments(*bridge, context), 1);
  // The version is asked for at each call, because an update that succeeds changes the text it
  // stands for.
  auto write = [&](std::string text, bool isShorter) {
    return tool("pelora_update_document",
                {{"id", 1}, {"version", document(1)["version"]}, {"markdown", text}, {"shorter", isShorter}});
  };
  // Of the document's 4,401 bytes, half keeps about 2,200, while most lacks only some 13
  // paragraphs before the last word.
  auto half = body.substr(0, body.size() / 2), most = body.substr(0, body.size() - 200);
  // The second text has the right ending, so comparing the ends alone would not show the gap.
  for (const std::string& text : {half, half + "Last", std::string("New")}) {
    EXPECT_THAT(write(text, false), StartsWith("error: the document would lose ")) << text;
  }
  // Allowing a shorter text doesn't help here: such a mark shows that the text was cut on its way,
  // not by intent.
  for (const char* mark : {"…12 tokens truncated…", " [… more would be too long for this model]"}) {
    EXPECT_THAT(write(most + mark + "Last", true), StartsWith("error: a part of the text was left out")) << mark;
  }
  EXPECT_THAT(write(most + "Last", false), StartsWith("Document 1 updated."));
  EXPECT_THAT(write(half, true), StartsWith("Document 1 updated."));
}

TEST_F(Tools, TakeOnlyArgumentsThatTheyUnderstand) {
  // Null counts as absent, hence "title or markdown is required", whereas an empty array is a
  // value of the wrong type. A blank query is missing too, but an empty markdown is accepted and
  // gets as far as the check of the space.
  const std::tuple<const char*, json::Value, std::string> refused[] = {
      {"pelora_search", {{"query", 5}}, "query: a text expected"},
      {"pelora_search", {{"query", " "}}, "query is required"},
      {"pelora_list_recent", {{"space_id", "People"}}, "space_id: a whole number expected"},
      {"pelora_list_recent", {{"limit", 2.5}}, "limit: a whole number expected"},
      {"pelora_list_documents", {{"created_by_me", "true"}}, "created_by_me: true or false expected"},
      {"pelora_list_documents", {{"created_after", "May"}}, "created_after: a date like 2026-03-04 is expected"},
      {"pelora_update_document", {{"id", 1}, {"markdown", nullptr}}, "title or markdown is required"},
      {"pelora_update_document", {{"id", 1}, {"markdown", json::Value::array()}}, "markdown: a text expected"},
      {"pelora_list_recent", {{"space_id", 6}}, "there is no space 6; pelora_list_spaces tells the ids"},
      {"pelora_search",
       {{"query", "release"}, {"space_id", 6}},
       "there is no space 6; pelora_list_spaces tells the ids"},
      {"pelora_list_documents", {{"space_id", 6}}, "there is no space 6; pelora_list_spaces tells the ids"},
      {"pelora_create_document",
       {{"title", "New"}, {"markdown", ""}, {"space_id", 6}},
       "there is no space 6; pelora_list_spaces tells the ids"},
      {"pelora_update_document", {{"id", 9}, {"title", "New"}}, "there is no document 9 in the wiki"},
      {"pelora_list_recent", {{"since", "2025-09-01"}}, "there is no argument \"since\", only space_id, limit"},
      {"pelora_create_document", {{"title", "New"}}, "markdown is required"},
      {"propose_edit", {{"op", "delete"}}, "op must be one of replace_selection, spellcheck, insert, replace_document"},
      {"propose_edit",
       {{"op", "replace_document"}, {"content_markdown", "New"}},
       "id is required: that of the open document, or 0 while it has none"},
      {"pelora_create_document",
       {{"title", "x"}, {"markdown", std::string(3 << 20, '\n')}},
       "markdown: the text is longer than 2097152 bytes"},
  };
  for (const auto& [name, arguments, error] : refused) EXPECT_EQ(tool(name, arguments), "error: " + error);

  // Parsing the whole answer works only while the list isn't cut, since a cut one has a sentence
  // after the JSON.
  auto totalOf = [&](const json::Value& arguments) {
    return json::Value::parse(tool("pelora_list_documents", arguments))["total"];
  };
  EXPECT_EQ(totalOf({{"space_id", "5"}, {"created_after", nullptr}}), 1);
  // The name may differ in case and 5.0 is whole. The unknown "since" passes because it is null;
  // with a date it was refused above.
  EXPECT_EQ(totalOf({{"Space_ID", 5.0}, {"since", nullptr}}), 1);
  EXPECT_EQ(totalOf({{"space_id", nullptr}, {"created_by_me", true}}), 1);
}

TEST_F(Tools, AProposedDocumentIsThePresentOneWithWhatMarkdownCannotSay) {
  // The callout and its kind don't show in the markdown proposed below, so they can only come from
  // the present page.
  const std::string page =
      R"({"type":"doc","content":[{"type":"callout","attrs":{"kind":"note"},"content":[{"type":"paragraph","content":)"
      R"([{"type":"text","text":"Closed on Friday."}]}]}]})";
  cloud.setDocuments({{.id = 1, .title = "Hours", .body = page}});
  ASSERT_EQ(syncDocuments(*bridge, context), 1);
  // The code fence around the text must be taken off, or it would end up in the page.
  json::Value proposal = {{"op", "replace_document"},
                          {"content_markdown", "```markdown\nClosed on Monday.\n```"},
                          {"id", 1},
                          {"version", document(1)["version"]}};
  auto proposed = toolbox.invokeTool(context, "propose_edit", {json::encode(proposal)});
  ASSERT_TRUE(proposed) << proposed.error().text();
  EXPECT_EQ(json::Value::parse(proposed->text)["_meta"]["contentJson"], text::replaceAll(page, "Friday", "Monday"));

  // The test doesn't sync after this change, and the proposal with the old version must be refused
  // all the same.
  cloud.setDocuments({{.id = 1, .title = "Hours", .body = text::replaceAll(page, "Closed", "Open")}});
  EXPECT_EQ(tool("propose_edit", proposal), "error: document 1 has changed since it was read; read it again");
}

TEST_F(Tools, SayWhenAListWasCut) {
  // Each call finds all three documents. The query has one word from each, so a single matching
  // word has to be enough.
  const std::pair<const char*, json::Value> calls[] = {
      {"pelora_search", {{"query", "release mara vector"}}},
      {"pelora_list_recent", {}},
      {"pelora_list_documents", {}},
  };
  for (auto [name, arguments] : calls) {
    EXPECT_EQ(tool(name, arguments).find("There are more"), std::string::npos) << name;
    arguments["limit"] = 2;
    EXPECT_TRUE(tool(name, arguments).ends_with("\nThere are more than these 2. A higher limit lists up to 200."))
        << name;
    arguments["limit"] = 1;
    EXPECT_NE(tool(name, arguments).find("\nThere are more than this one. "), std::string::npos) << name;
  }
}

// Whoever reads on in the window asks the daemon, which copies the wiki.
TEST_F(Tools, AgentsGetListsThatTheySeeToTheEnd) {
  std::vector<fakes::CloudDocument> pumps;
  std::string body = "A pump";
  for (int i = 0; i < 30; ++i) body += " and a valve";
  for (int i = 1; i <= 200; ++i) {
    pumps.push_back({.id = i, .title = fmt::format("Pump {}", i), .body = body});
  }
  cloud.setDocuments(pumps);
  ASSERT_EQ(syncDocuments(*bridge, context), 200);
  // One less than the 200 pumps, so even an answer of full length has to say that there are more.
  const json::Value arguments{{"query", "pump"}, {"limit", 199}};
  auto forAgent = tool("pelora_search", arguments);
  EXPECT_LT(json::encode(forAgent).size(), 48'000u);
  // The array is closed before the note, however early the size ends it. The note stops after the
  // number: a higher limit would not bring more.
  EXPECT_THAT(forAgent, testing::ContainsRegex("\n\\]\nThere are more than these [0-9]+\\.$"));
  // After this pass the same search lists all 199, no longer cut by size.
  ASSERT_TRUE(wiki.pass(context).documents);
  EXPECT_THAT(tool("pelora_search", arguments), HasSubstr("There are more than these 199."));
}

}  // namespace
}  // namespace pelora::wiki
