/*
 * Checks what a model is given to read: the system prompt, a glance at the wiki, the passages that
 * fit the question, and the client's own messages. The fixture fills a fake cloud and syncs it
 * into `wiki`; the tests then pass a chat as JSON to `assemble`, which calls `assembleMessages`
 * and keeps the sources. After a change to the cloud, a test has to sync again before it asks. The
 * last test covers the tool instructions for agents on their own.
 */
#include "chat/system_prompt.h"

#include <gmock/gmock.h>

#include "base/product_settings.h"
#include "chat/agent_instructions.h"
#include "fakes/bridge.h"
#include "fakes/cloud.h"
#include "wiki/schema.h"
#include "wiki/wiki.h"

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace pelora::chat {
namespace {

class SystemPromptTest : public testing::Test {
 protected:
  SystemPromptTest() {
    std::vector<fakes::CloudDocument> documents;
    for (int id = 1; id <= 7; ++id) {
      // Each body has 6 + 600 × 8 = 4,806 bytes, as ö takes two. All seven documents hold "gauge",
      // so the limit of five sources and the budget for text are both reached.
      std::string body = "gauge ";
      for (int i = 0; i < 600; ++i) body += "wörter ";
      documents.push_back({.id = id, .title = fmt::format("Gauge {}", id), .body = body});
    }
    cloud.setDocuments(std::move(documents));
    cloud.setSpaces({{.id = 5, .name = "People"}, {.id = 4, .name = "Gauges"}});
    wiki.sync(Context());
  }
  void TearDown() override { bridge->tasks().stop(); }

  // The messages as a model reads them, the first and the last as text, and the sources that the client is told.
  std::vector<std::string> assemble(const std::string& messages, const PromptOptions& options = {}) {
    auto assembled = assembleMessages(wiki, skills, Context(), json::decode<Messages>(messages).value(), options);
    sources = assembled.sources;
    std::vector<std::string> texts;
    for (const auto& message : assembled.messages) texts.push_back(message.text);
    // Just the first and the last message are turned into plain text. The others stay JSON, as
    // does a last one whose content isn't text, which lets tests compare them byte for byte.
    for (auto* text : {&texts.front(), &texts.back()}) {
      if (auto message = json::decode<ChatMessage>(*text)) *text = message->content;
    }
    return texts;
  }

  fakes::Cloud cloud;
  fakes::TestBridge bridge{{wiki::schema()}, [&](Config& config) { config.apiBase = cloud.apiBase(); }};
  wiki::Wiki wiki{*bridge, {}};
  Skills skills{*bridge};
  std::vector<GroundSource> sources;
};

TEST_F(SystemPromptTest, TellsWhatTheWikiHasOnTheQuestion) {
  auto messages = assemble(R"([{"role":"user","content":"Which gauge?"}])");
  EXPECT_THAT(messages[0], StartsWith("You are Pelora, "));
  auto question = messages[1];
  EXPECT_THAT(question, StartsWith("The user's wiki at a glance:\nSpaces: Gauges (id 4), People (id 5).\n"
                                   "Most recently updated documents:\n- [Gauge "));
  EXPECT_THAT(question, HasSubstr("\n\nWiki context:\n\n## Gauge "));
  EXPECT_THAT(question, EndsWith("...\n\n---\n\nThe user's message:\n\nWhich gauge?")) << "cut to the budget";
  EXPECT_EQ(sources.size(), 5u);
  EXPECT_EQ(sources[0].route, fmt::format("/documents/{}", sources[0].id));

  auto lean = assemble(R"([{"role":"user","content":"Which gauge?"}])", {.useTools = true});
  EXPECT_THAT(lean[0], HasSubstr("pelora_list_spaces"));
  EXPECT_LT(lean[1].size(), question.size());

  // A model's server reads anew what stands behind the first change.
  auto next = assemble(R"([{"role":"user","content":"Which gauge?"},{"role":"assistant","content":"The first."},
                           {"role":"user","content":"Why?"}])");
  EXPECT_EQ(next[0], messages[0]);
  // The wiki's text goes with the last question alone; the first one is now passed on as the
  // client wrote it.
  EXPECT_EQ(next[1], R"({"role":"user","content":"Which gauge?"})");
}

TEST_F(SystemPromptTest, FindsTheParagraphThatAnswers) {
  std::string filler, manual = "Manual of the house.\n";
  for (int i = 0; i < 200; ++i) filler += "Bis ich es sage, geschieht hier nichts. ";
  // Six fillers of 8,000 bytes each keep the answers far apart, so the whole document can't be
  // given within the 4,000 bytes allowed below. The filler also repeats "Bis" and "ich", words of
  // the question about the Attest, which mustn't outweigh the rare one.
  manual += filler + "\nThe  boiler is repaired by Ms Krüger.\nShe comes until\u00A03 May.\n" + filler +
            "\nParking costs 42 euros.\n" + filler + "\nEin Attest hilft ab dem dritten Tag.\n" + filler +
            "\n会議室の鍵は受付で借ります。\n" + filler + "Behind much else, the piano is tuned by Mr Sand. " + filler;
  cloud.setDocuments({{.id = 1, .title = "House", .body = manual},
                      {.id = 2, .title = "Must", .body = "By when must she be done? Must is a juice."},
                      {.id = 3, .title = "Bikes", .body = "Bicycles stand in the yard."},
                      {.id = 4, .title = "Bell", .body = "It rings.\n" + std::string(400, '.') + "\nIts rope hangs."}});
  wiki.sync(Context());
  // 460 bytes about bicycles, which have a document of their own; the boiler must still be found
  // when it is mentioned at the end or in the middle of such text.
  std::string mail;
  for (int i = 0; i < 20; ++i) mail += "The bicycles are done. ";
  // The earlier message, the question, and what must be found. "By when must she be done?" needs
  // the earlier question, as document 2 repeats its words without an answer, while a new subject
  // such as parking mustn't be drawn back to the boiler. The Japanese has no spaces, so matching
  // can't rest on them, and the piano stands in the middle of a long line.
  const std::tuple<const char*, std::string, const char*> cases[] = {
      {"Hello", mail + mail + mail + mail + mail + R"(\n\nWho repairs the boiler?)",
       "\nThe  boiler is repaired by Ms Krüger."},
      {"Hello", mail + "We need the boiler repaired. " + mail, "\nThe  boiler is repaired by Ms Krüger."},
      {"Hello", "Who repairs the boiler?", "\nThe  boiler is repaired by Ms Krüger.\nShe comes"},
      {"Who repairs the boiler?", "and by when must she be done?", "She comes until\u00A03 May."},
      {"Who repairs the boiler?", "What does parking cost?", "\nParking costs 42 euros."},
      {"Who repairs the boiler?", "Where are the bicycles?", "Bicycles stand in the yard."},
      {"Hello", "Bis wann brauche ich ein Attest?", "\nEin Attest hilft ab dem dritten Tag."},
      {"Hello", "会議室の予約と鍵はどうしますか？", "\n会議室の鍵は受付で借ります。"},
      {"Hello", "Who tunes the piano?", "the piano is tuned by Mr Sand."},
      {"Hello", "Where is the rope?", "/documents/4)\nIt rings."},  // short texts are told once
  };
  for (const auto& [before, question, answer] : cases) {
    auto heard = assemble(fmt::format(R"([{{"role":"user","content":"{}"}},{{"role":"user","content":"{}"}}])", before,
                                      question))
                     .back();
    EXPECT_THAT(heard, HasSubstr(answer)) << question;
    EXPECT_LT(heard.size(), question.size() + 4000);
  }
}

TEST_F(SystemPromptTest, ALargeWikiLeavesRoomForTheChat) {
  std::vector<fakes::CloudSpace> spaces;
  for (int id = 1; id <= 1000; ++id) spaces.push_back({.id = id, .name = fmt::format("Space {}", id)});
  cloud.setSpaces(spaces);
  wiki.sync(Context());
  const std::string question = R"([{"role":"user","content":"Hello"}])";
  auto prompt = assemble(question)[1];
  // Of 1,000 spaces, 900 to 999 are merely counted, so at most 100 are named.
  EXPECT_THAT(prompt, testing::ContainsRegex("Spaces: Space 1 .* and 9[0-9][0-9] more\\.\n"));
  EXPECT_LT(prompt.size(), 4000u);
  EXPECT_LT(assemble(question, {.contextSize = 2048})[1].size(), prompt.size() - 1000) << "it was trained for less";
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.localModelCtxSize = 2048; }));
  EXPECT_EQ(assemble(question)[1], prompt) << "that is what local models get, and this may be another one";
}

TEST_F(SystemPromptTest, KeepsTheClientsMessages) {
  const std::string image = R"({"role":"user","content":[{"type":"image_url","image_url":{"url":"x"}}]})";
  // The system messages A and B are joined into the first one, in their order; the blank one and
  // the one without text vanish. The others pass unchanged, even the 7, which makes four messages.
  auto texts = assemble(R"([{"role":"system","content":"A"},{"role":"user","content":"gauge"},7,
                            {"role":"system","content":" "},{"role":"system","content":[]},)" +
                        image + R"(,{"role":"system","content":"B"}])");
  ASSERT_EQ(texts.size(), 4u);
  EXPECT_THAT(texts[0], HasSubstr("\n\nA\n\nB\n\nThe user's wiki at a glance"));
  EXPECT_THAT(texts[0], Not(HasSubstr("Wiki context"))) << "the last message is no text to search for";
  EXPECT_TRUE(sources.empty());
  EXPECT_EQ(texts[1], R"({"role":"user","content":"gauge"})");
  EXPECT_EQ(texts[2], "7");
  EXPECT_EQ(texts[3], image);
}

TEST_F(SystemPromptTest, RepairsHalfCharacters) {
  const std::pair<const char*, const char*> cases[] = {
      {R"(cut \ud83d)", R"(cut \ufffd)"},
      {R"(\uDE00\ud83d\ud83d\ude00\n)", R"(\ufffd\ufffd\ud83d\ude00\n)"},
      {R"(C:\\ud83d \u00e9)", R"(C:\\ud83d \u00e9)"},
  };
  for (const auto& [sent, passed] : cases) {
    auto message = [](const char* text) { return fmt::format(R"({{"role":"user","content":"{}"}})", text); };
    // With the 7 behind it the message isn't the last one, so `assemble` leaves it as JSON and its
    // escapes stay visible.
    EXPECT_EQ(assemble("[" + message(sent) + ",7]", {.disableGrounding = true})[1], message(passed));
  }
}

TEST_F(SystemPromptTest, FollowsTheServiceAndTheUsersSwitches) {
  const std::string question = R"([{"role":"user","content":"gauge"}])";
  cloud.setConfiguration(product::cloud::systemPrompt, 1, "You are somebody else. ");
  ASSERT_TRUE(wiki::syncSystemPrompt(*bridge, Context()));
  EXPECT_EQ(assemble(question)[0], "You are somebody else. ");
  // The option switches the wiki off for one call, the configuration below for all that follow;
  // either is enough.
  EXPECT_EQ(assemble(question, {.disableGrounding = true})[1], "gauge");
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.disableGrounding = true; }));
  EXPECT_EQ(assemble(question)[1], "gauge");
  EXPECT_TRUE(sources.empty());
}

TEST(AgentInstructions, TellOfTheWikiOnlyWhereItIsUsed) {
  for (auto profile : {"general", " document ", "chat:general"}) {
    EXPECT_THAT(localRuntimeToolInstruction(profile), HasSubstr("pelora_search")) << profile;
  }
  // Outer blanks and a leading "chat:" don't count in a profile, but upper case does, and "chat:"
  // alone names none.
  for (auto profile : {"", "chat:", "General", "site", "none"}) EXPECT_EQ(localRuntimeToolInstruction(profile), "");
}

}  // namespace
}  // namespace pelora::chat
