/*
 * Checks which tools a turn gets and what their server process is told. toolScopeOf reads from a
 * request what the turn works on, and prepareManagedMCPContext makes a command of it whose fifth
 * word is the path of a context file with account, run, conversation, secrets and environment.
 * That file lives as long as the returned tools hold it, so the tests read it while they still
 * have them.
 */
#include "agents/turns/run_tool_context.h"

#include "agents/access/permission_tools.h"
#include "bridge/generations.h"
#include "fakes/bridge.h"
#include "fakes/variable.h"

namespace pelora::agents {
namespace {

using fakes::need;

struct RunToolContext : testing::Test {
  // A turn that gets no tools is no error: the result is there, but its command is empty.
  Result<TurnTools> prepare(const runtime::ExecutionRequest& request) {
    return prepareManagedMCPContext(*bridge, builder, "codex", request);
  }

  fakes::TestBridge bridge;
  chat::BuilderTools builder{*bridge};
};

TEST_F(RunToolContext, TellsWhatATurnBuildsOn) {
  using Request = runtime::ExecutionRequest;
  // Two spellings of one file: "file-7" and "7" both mean 7, which may appear among the references
  // only once.
  runtime::AttachmentRef plan{.id = "file-7", .kind = "image"}, samePlan{.id = "7", .kind = "image"};
  struct Case {
    Request request;
    std::string_view feature;
    std::uint64_t site, designSystem, video;
    std::vector<std::uint64_t> references;
    bool getsTools;
  };
  // The site of an artifact request goes before the resource's, so 13 wins over 12. "new" names no
  // site yet and brings no tools, while the profile "chat:general" brings them without any
  // resource. An image becomes a visual reference if the message asks for something that looks
  // like it, not if it is to be used as the logo, and not if those words stand in an earlier
  // message.
  const Case cases[] = {
      {{.resourceType = "site", .resourceRef = " 12 "}, "site", 12, 0, 0, {}, true},
      {{.resourceType = "site", .resourceRef = "12", .artifactRequest = {{.siteID = 13}}}, "site", 13, 0, 0, {}, true},
      {{.resourceType = "site", .resourceRef = "new"}, "site", 0, 0, 0, {}, false},
      {{.resourceType = "design-system", .resourceRef = "5"}, "design", 0, 5, 0, {}, true},
      {{.resourceType = "design-system", .resourceRef = " 5"}, "design", 0, 0, 0, {}, false},
      {{.resourceType = "video-project", .resourceRef = "9"}, "video-project", 0, 0, 9, {}, true},
      {{}, "", 0, 0, 0, {}, false},
      {{.toolProfileID = "none"}, "", 0, 0, 0, {}, false},
      {{.toolProfileID = "chat:general"}, "", 0, 0, 0, {}, true},
      {{.resourceType = "site", .resourceRef = "1", .input = "Make it LOOK LIKE this", .attachments = {plan, samePlan}},
       "site",
       1,
       0,
       0,
       {7},
       true},
      {{.resourceType = "site",
        .resourceRef = "1",
        .input = "Use the attached image as the logo, see the screenshot",
        .attachments = {plan}},
       "site",
       1,
       0,
       0,
       {},
       true},
      {{.resourceType = "site",
        .resourceRef = "1",
        .input = "User: It shall look like this\n\nUser: Add a logo",
        .attachments = {plan},
        .earlierConversation = 33},
       "site",
       1,
       0,
       0,
       {},
       true},
  };
  for (const auto& [request, feature, site, designSystem, video, references, getsTools] : cases) {
    auto scope = toolScopeOf(request);
    auto told = std::tie(scope.feature, scope.siteID, scope.designSystemID, scope.videoProjectID);
    EXPECT_EQ(told, std::tie(feature, site, designSystem, video)) << json::encode(request);
    EXPECT_EQ(scope.visualReferenceFileIDs, references) << json::encode(request);
    EXPECT_EQ(!need(prepare(request)).command.empty(), getsTools) << json::encode(request);
  }
}

TEST_F(RunToolContext, OffersNoQuestionsThatNobodyWouldSee) {
  // The conversation is the last part of this ID, 31, and nobody follows it yet.
  auto tools = need(prepare({.logicalConversationID = "site:4:31", .resourceType = "site", .resourceRef = "4"}));
  auto context = need(json::decode<MCPProcessContext>(need(files::read(tools.command[4]))));
  auto offersQuestions = [&] {
    auto all = agents::tools(*bridge);
    return std::any_of(all.begin(), all.end(), [](const Tool& tool) { return tool.name == "ask_user"; });
  };
  // The first check needs this variable alone, to show that the question tool is offered in a
  // conversation. It is the variable from the context file, set next, that takes the tool away.
  fakes::Variable conversation("PELORA_CONVERSATION_ID", "31");
  EXPECT_TRUE(offersQuestions());
  fakes::Variable turn(noQuestionsVariable, context.environment[noQuestionsVariable]);
  EXPECT_FALSE(offersQuestions());

  auto stream = bridge->generations().add({"", 0, 0}, "31", "model", {});
  // The subscription has to be kept while the tools are prepared again, since it is what makes the
  // conversation a watched one.
  auto client = stream->subscribe();
  tools = need(prepare({.logicalConversationID = "site:4:31", .resourceType = "site", .resourceRef = "4"}));
  context = need(json::decode<MCPProcessContext>(need(files::read(tools.command[4]))));
  EXPECT_FALSE(context.environment.contains(noQuestionsVariable)) << "the user watches the conversation";
}

// An agent in a sandbox can write into its folder and the system's temporary one.
TEST_F(RunToolContext, TheServerReadsASecretThatGoesWithTheTurnAndLiesWhereNoAgentWrites) {
  auto tools = need(prepare({.tenantID = 4,
                             .userID = 7,
                             .logicalConversationID = "site:4:31",
                             .resourceType = "site",
                             .resourceRef = "4",
                             .service = "https://host",
                             .runID = "run-7",
                             .askedTools = {"publish"}}));
  EXPECT_THAT(tools.asked, testing::ElementsAre("publish"));
  // Checked before the fifth word is used, as a shorter command would be read past its end.
  ASSERT_EQ(tools.command.size(), 7);
  auto file = fs::path(tools.command[4]);
  auto context = need(json::decode<MCPProcessContext>(need(files::read(file))));
  EXPECT_EQ(context.conversationID, "31");
  EXPECT_EQ(context.runID, "run-7");
  EXPECT_EQ(context.account, Account("https://host", 4, 7)) << "whoever is signed in";
  EXPECT_FALSE(context.environment.contains(noQuestionsVariable));
  // The nonce belongs to the conversation: asking the builder again for "31" must give the same
  // one, or the server's calls wouldn't match it.
  EXPECT_EQ(context.toolNonce, builder.managedBuilderToolNonce("31"));
  EXPECT_EQ(context.internalSecret, internalLoopbackSecret());
  // The file lies in a folder directly below the data folder.
  EXPECT_EQ(file.parent_path().parent_path(), bridge->config()->dataFolder());
  // The file goes when its holder does, so a secret doesn't outlast the turn.
  tools.held.reset();
  EXPECT_FALSE(fs::exists(file));
}

}  // namespace
}  // namespace pelora::agents
