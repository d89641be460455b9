#include "agents/chat/chat_prompt.h"

#include <gmock/gmock.h>

#include "chat/agent_instructions.h"
#include "fakes/bridge.h"
#include "fakes/cloud.h"
#include "wiki/schema.h"
#include "wiki/wiki.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;
using testing::StartsWith;

namespace pelora::agents {
namespace {

class ChatPrompt : public testing::Test {
 protected:
  ChatPrompt() {
    cloud.setDocuments({{.id = 4, .title = "Gauges", .body = "A gauge shows the pressure."}});
    wiki.sync(Context());
  }
  void TearDown() override { bridge->tasks().stop(); }

  CLIChatPrompt prompt(std::vector<AgentChatMessage> messages, Known known = Known::nothing) {
    request.messages = std::move(messages);
    return promptFor(wiki, Context(), request, known);
  }

  fakes::Cloud cloud;
  fakes::TestBridge bridge{{wiki::schema()}, [&](Config& config) { config.apiBase = cloud.apiBase(); }};
  wiki::Wiki wiki{*bridge, {}};
  chat::Skills skills{*bridge};
  AgentChatRequest request;
};

TEST_F(ChatPrompt, TellsAnAgentWhatItNeedsForTheNewestMessage) {
  auto [text, numbers] = prompt({{"system", "On page 3."},
                                 {"user", " Hi "},
                                 {"ASSISTANT", "Hello."},
                                 {"user", "  "},
                                 {"tool", "What does a gauge show?"}});
  EXPECT_THAT(text, StartsWith("You are Pelora, "));
  EXPECT_THAT(text,
              HasSubstr("\n\nRelevant wiki context retrieved from Pelora before this CLI turn:\n\nThe user's wiki"));
  EXPECT_THAT(text, HasSubstr("A gauge shows the pressure."));
  EXPECT_THAT(text, EndsWith(" unless the user asks for a different scope.\n\nConversation so far:\n\n"
                             "Context: On page 3.\n\nUser: Hi\n\nAssistant: Hello.\n\nUser: What does a gauge show?\n\n"
                             "Respond to the most recent user message above.\n"));
  EXPECT_THAT(formatCLIChatPromptDiagnostics("codex", "12", numbers, skills),
              MatchesRegex("cli=codex conversation=12 transport=stdin prompt_bytes=[0-9]+ prompt_sha256=[0-9a-f]+ "
                           "messages=5 included=4 user_bytes=25 assistant_bytes=6 system_bytes=10 .*"
                           "always_on_total_count=0 always_on_total_body_bytes=0 always_on_total_names=\\[\\] "
                           "mcp_always_on_count=0 .* skills_in_process_prompt=false"));
  EXPECT_EQ(numbers.promptBytes, text.size());

  request.disableGrounding = true;
  EXPECT_THAT(prompt({{"user", "gauge"}}).text, Not(HasSubstr("wiki context")));
  EXPECT_THAT(prompt({{"user", " "}}).text, Not(HasSubstr("Conversation so far")));
}

TEST_F(ChatPrompt, AnAgentWithASessionGetsOnlyWhatIsNew) {
  const std::vector<AgentChatMessage> messages = {
      {"user", "One"}, {"assistant", "1"}, {" User", " Two "}, {"user", ""}};
  EXPECT_EQ(prompt(messages, Known::context).text, "Two");

  request.scope = {.feature = "site"};
  EXPECT_EQ(prompt(messages, Known::context).text, "Two") << "without a site there is nothing to build";
  request.scope.siteID = 3;
  EXPECT_THAT(prompt(messages, Known::context).text, StartsWith("Continue with the existing Pelora context"));
  EXPECT_THAT(
      prompt(messages, Known::conversation).text,
      StartsWith("Each \"Context:\" given before is out of date.\n\nContinue with the existing Pelora context"));
  EXPECT_THAT(prompt(messages, Known::context).text,
              EndsWith(fmt::format("{}\n\nUser request:\nTwo", chat::siteInstruction)));
  request.scope = {.feature = "design", .designSystemID = 3};
  EXPECT_THAT(prompt(messages).text, StartsWith(fmt::format("{}\n\nYou are Pelora, ", chat::designInstruction)));
}

}  // namespace
}  // namespace pelora::agents
