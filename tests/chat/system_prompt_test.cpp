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
      std::string body = "gauge ";
      for (int i = 0; i < 600; ++i) body += "wörter ";
      documents.push_back({.id = id, .title = fmt::format("Gauge {}", id), .body = body});
    }
    cloud.setDocuments(std::move(documents));
    cloud.setSpaces({{.id = 5, .name = "People"}, {.id = 4, .name = "Gauges"}});
    wiki.sync(Context());
  }
  void TearDown() override { bridge->tasks().stop(); }

  // The messages as a model reads them, and how many sources the client is told.
  std::vector<std::string> assemble(const std::string& messages, const PromptOptions& options = {}) {
    auto assembled = assembleMessages(wiki, Context(), json::decode<Messages>(messages).value(), options);
    sources = assembled.sources;
    std::vector<std::string> texts;
    for (const auto& message : assembled.messages) texts.push_back(message.text);
    texts[0] = json::decode<ChatMessage>(texts[0]).value().content;
    return texts;
  }

  fakes::Cloud cloud;
  fakes::TestBridge bridge{{wiki::schema()}, [&](Config& config) { config.apiBase = cloud.apiBase(); }};
  wiki::Wiki wiki{*bridge, {}};
  std::vector<GroundSource> sources;
};

TEST_F(SystemPromptTest, TellsWhatTheWikiHasOnTheQuestion) {
  auto prompt = assemble(R"([{"role":"user","content":"Which gauge?"}])")[0];
  EXPECT_THAT(prompt, StartsWith("You are Pelora, "));
  EXPECT_THAT(prompt, HasSubstr("\n\nThe user's wiki at a glance:\nSpaces: Gauges (id 4), People (id 5).\n"
                                "Most recently updated documents:\n- [Gauge "));
  EXPECT_THAT(prompt, HasSubstr("\n\nWiki context:\n\n## Gauge "));
  EXPECT_THAT(prompt, EndsWith("...")) << "cut to the budget";
  EXPECT_EQ(sources.size(), 5u);
  EXPECT_EQ(sources[0].route, fmt::format("/documents/{}", sources[0].id));

  auto lean = assemble(R"([{"role":"user","content":"Which gauge?"}])", {.useTools = true})[0];
  EXPECT_THAT(lean, HasSubstr("pelora_list_spaces"));
  EXPECT_LT(lean.size(), prompt.size());
}

TEST_F(SystemPromptTest, ALargeWikiLeavesRoomForTheChat) {
  std::vector<fakes::CloudSpace> spaces;
  for (int id = 1; id <= 1000; ++id) spaces.push_back({.id = id, .name = fmt::format("Space {}", id)});
  cloud.setSpaces(spaces);
  wiki.sync(Context());
  const std::string question = R"([{"role":"user","content":"Hello"}])";
  auto prompt = assemble(question)[0];
  EXPECT_THAT(prompt, testing::ContainsRegex("Spaces: Space 1 .* and 9[0-9][0-9] more\\.\n"));
  EXPECT_LT(prompt.size(), 4000u);
  EXPECT_LT(assemble(question, {.contextSize = 2048})[0].size(), prompt.size() - 1000) << "it was trained for less";
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.localModelCtxSize = 2048; }));
  EXPECT_EQ(assemble(question)[0], prompt) << "that is what local models get, and this may be another one";
}

TEST_F(SystemPromptTest, KeepsTheClientsMessages) {
  const std::string image = R"({"role":"user","content":[{"type":"image_url","image_url":{"url":"x"}}]})";
  auto texts = assemble(R"([{"role":"system","content":"A"},{"role":"user","content":"gauge"},7,
                            {"role":"system","content":" "},{"role":"system","content":[]},)" +
                        image + R"(,{"role":"system","content":"B"}])");
  ASSERT_EQ(texts.size(), 4u);
  EXPECT_THAT(texts[0], EndsWith("\n\nA\n\nB"));
  EXPECT_THAT(texts[0], HasSubstr("at a glance"));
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
    EXPECT_EQ(assemble("[" + message(sent) + "]")[1], message(passed));
  }
}

TEST_F(SystemPromptTest, FollowsTheServiceAndTheUsersSwitches) {
  const std::string question = R"([{"role":"user","content":"gauge"}])";
  cloud.setConfiguration(product::cloud::systemPrompt, 1, "You are somebody else. ");
  ASSERT_TRUE(wiki::syncSystemPrompt(*bridge, Context()));
  EXPECT_THAT(assemble(question)[0], StartsWith("You are somebody else. \n\nThe user's wiki"));
  EXPECT_EQ(assemble(question, {.disableGrounding = true})[0], "You are somebody else. ");
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.disableGrounding = true; }));
  EXPECT_EQ(assemble(question)[0], "You are somebody else. ");
  EXPECT_TRUE(sources.empty());
}

TEST(AgentInstructions, TellOfTheWikiOnlyWhereItIsUsed) {
  for (auto profile : {"general", " document ", "chat:general"}) {
    EXPECT_THAT(localRuntimeToolInstruction(profile), HasSubstr("pelora_search")) << profile;
  }
  for (auto profile : {"", "chat:", "General", "site", "none"}) EXPECT_EQ(localRuntimeToolInstruction(profile), "");
}

}  // namespace
}  // namespace pelora::chat
