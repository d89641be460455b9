#include "chat/builder_tools.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/product_settings.h"
#include "bridge/generations.h"
#include "chat/builder_context.h"
#include "fakes/bridge.h"
#include "fakes/call.h"
#include "fakes/cloud.h"
#include "fakes/patience.h"
#include "http/replies.h"
#include "http/server.h"

namespace pelora::chat {
namespace {

// This process as both: the daemon, and the MCP server of an agent that builds in conversation 12.
class BuilderToolsTest : public testing::Test {
 protected:
  BuilderToolsTest() {
    builder.addTo(toolbox);
    cloud.replace(std::string(product::cloud::builderToolList),
                  fakes::answers(200, R"({"Tools":[{"name":"update_page","inputSchema":{}}]})"));
  }
  ~BuilderToolsTest() override {
    for (const auto& name : told) ::unsetenv(name.c_str());
  }

  void tell(const ToolScope& scope, const std::string& nonce) {
    for (const auto& [name, value] : localBuilderContextEnv(" 12 ", scope, nonce)) {
      ::setenv(name.c_str(), value.c_str(), 1);
      told.push_back(name);
    }
  }

  void answerCalls(int status, std::string body) {
    cloud.replace(std::string(product::cloud::builderToolCalls), fakes::answers(status, std::move(body)));
  }

  std::string call(std::string_view tool) {
    auto result = toolbox.invokeTool(context, tool, {R"({"title":"Home"})"});
    return result ? result->text : result.error().text();
  }

  const Context context = fakes::patience();
  std::vector<std::string> told;
  Queue<int> mayAnswer{10};
  fakes::Cloud cloud;
  fakes::TestBridge bridge{{}, [&](Config& config) { config.apiBase = cloud.apiBase() + "//"; }};
  BuilderTools builder{*bridge};
  Toolbox toolbox{*bridge};
};

TEST_F(BuilderToolsTest, ChangesReachThoseWhoWatchTheConversation) {
  http::RouteTable routes;
  for (const auto& route : builder.room().routes) ASSERT_TRUE(routes.add(route));
  http::Server daemon(http::guarded(routes));
  ASSERT_TRUE(daemon.listen("127.0.0.1", 0));
  ASSERT_TRUE(bridge->configuration().savePort(daemon.port()));
  auto page = bridge->generations().add(bridge.account(), "12", "model", [] {})->subscribe().frames;
  auto earlier = builder.listen("12"), turn = builder.listen(" 12");
  tell({.feature = "site", .siteID = 4, .visualReferenceFileIDs = {5, 0, 7, 5}}, builder.newLocalToolNonce("12"));

  answerCalls(200, R"({"Result":{"siteUpdated":true,"siteId":4,"draftChanges":[1],"text":"<b>"}})");
  EXPECT_EQ(call("update_page"),
            R"({"content":[{"type":"text","text":"{\n  \"draftChanges\": [\n    1\n  ],\n  \"siteId\": 4,\n)"
            R"(  \"siteUpdated\": true,\n  \"text\": \"\u003cb\u003e\"\n}"}]})");
  EXPECT_EQ(cloud.calls(product::cloud::builderToolList).back().query, "conversationId=12&feature=site&siteId=4");
  EXPECT_EQ(cloud.calls(product::cloud::builderToolCalls).back().body,
            R"({"Arguments":{"title":"Home"},"ConversationID":12,"DesignSystemID":0,"Feature":"site",)"
            R"("Name":"update_page","SiteID":4,"VisualReferenceFileIDs":[5,7]})");

  constexpr auto data = R"({"draftChanges":[1],"pageId":null,"siteId":4})";
  EXPECT_EQ(**page->pop(context), fmt::format("event: site_updated\ndata: {}\n\n", data));
  auto event = turn->poll();
  ASSERT_TRUE(event);
  EXPECT_EQ(event->data.text, data);
  EXPECT_EQ(resultOf(*event), R"({"draftChanges":[1],"pageId":null,"siteId":4,"siteUpdated":true})");
  EXPECT_FALSE(earlier->poll());
}

TEST_F(BuilderToolsTest, AnAgentLearnsWhyACallFailed) {
  EXPECT_EQ(call("update_page"), "unknown tool: update_page") << "it builds nothing";
  tell({.feature = "design", .designSystemID = 4}, "nonce");
  const std::tuple<int, const char*, const char*> cases[] = {
      {409, R"({"detail":" ","error":"locked by token=s3cret"})",
       "local tool invocation failed (HTTP 409): locked by token=[redacted]"},
      {503, R"({"detail":"a stack trace"})", "local tool invocation failed (HTTP 503)"},
      {400, "no JSON", "local tool invocation failed (HTTP 400)"},
  };
  for (const auto& [status, body, expected] : cases) {
    answerCalls(status, body);
    EXPECT_EQ(call("update_page"), expected);
  }
  constexpr auto mayBeDone = " - it may have been done all the same, so look before you try again";
  answerCalls(504, "");
  EXPECT_EQ(call("update_page"), std::string("HTTP 504") + mayBeDone);
  cloud.replace(std::string(product::cloud::builderToolCalls),
                [](http::Request&, http::ResponseWriter& reply) { (void)reply.takeOver(); });
  EXPECT_THAT(call("update_page"), testing::EndsWith(std::string("closed without an answer") + mayBeDone));
  EXPECT_EQ(call("another"), "unknown tool: another");
  cloud.replace(std::string(product::cloud::builderToolList), fakes::answers(502));
  EXPECT_EQ(call("another"), "local tool catalog failed (HTTP 502)");
  EXPECT_TRUE(toolbox.list(context, {ToolGroup::builder}).empty());
}

TEST_F(BuilderToolsTest, WinOverOthersOfTheSameName) {
  auto own = [](const Context&, const json::Raw&) { return textResult("here"); };
  ASSERT_TRUE(toolbox.add({{.name = "update_page", .run = own}, {.name = "search", .run = own}}));
  tell({.feature = "site", .siteID = 4}, "nonce");
  answerCalls(200, "{}");
  auto listed = toolbox.list(context, {ToolGroup::wiki, ToolGroup::builder});
  ASSERT_EQ(listed.size(), 2u) << "an agent would refuse a list with two of the same name";
  EXPECT_EQ(listed[1].text, R"({"name":"update_page","inputSchema":{}})");
  EXPECT_EQ(call("update_page"), textResult("null").text);
  EXPECT_EQ(call("search"), textResult("here").text);
}

// Agents give up a server that takes long to tell what it has, and do without its other tools, too.
TEST_F(BuilderToolsTest, ASlowServiceHoldsUpNothingElse) {
  cloud.replace(std::string(product::cloud::builderToolList), [&](http::Request& request, http::ResponseWriter& reply) {
    if (mayAnswer.pop(request.context)) http::writeJSONText(reply, 200, R"({"Tools":[{"name":"update_page"}]})");
  });
  BuilderTools hasty(*bridge, 1ms);
  Toolbox tools(*bridge);
  ASSERT_TRUE(tools.add({{.name = "ask", .run = [](auto&, auto&) { return textResult("asked"); }}}));
  hasty.addTo(tools);
  tell({.feature = "site", .siteID = 4}, "nonce");
  auto list = [&] { return tools.list(context, {ToolGroup::wiki, ToolGroup::builder}).size(); };
  EXPECT_EQ(list(), 1u);
  EXPECT_TRUE(tools.invokeTool(context, "ask", {"{}"}));
  mayAnswer.offer(0);
  EXPECT_TRUE(tools.awaitChange(context));
  EXPECT_EQ(list(), 2u) << "also while it is slow again";
  bridge->tasks().stop();
}

TEST_F(BuilderToolsTest, OnlyMCPServersOfTheConversationAreHeard) {
  auto ended = builder.newLocalToolNonce("12");
  auto local = builder.newLocalToolNonce("12"), managed = builder.managedBuilderToolNonce("12");
  auto other = builder.newLocalToolNonce("13");
  builder.releaseLocalToolNonce("12", ended);  // the later one stays
  EXPECT_EQ(builder.managedBuilderToolNonce("12"), managed);
  auto post = [&](const std::string& nonce, const std::string& event = "site_updated") {
    BuilderMessage message{" 12", nonce, {event, {"{\n}"}}};
    return fakes::call(builder.room(), "POST", "/internal/builder-event", json::encode(message)).status;
  };
  for (const auto& wrong : {ended, other, std::string(), local + "0", local.substr(1)}) {
    EXPECT_EQ(post(wrong), 403) << wrong;
    EXPECT_EQ(post(wrong, "other"), 403) << wrong;
  }
  EXPECT_EQ(post(local, "other"), 400);
  EXPECT_EQ(post(local), 204) << "nobody listens";
  auto turn = builder.listen("12");
  for (int i = 0; i < 16; ++i) EXPECT_EQ(post(managed), 200);
  EXPECT_EQ(post(managed), 204) << "the listener has fallen behind";
  builder.releaseLocalToolNonce("12", local);
  EXPECT_EQ(post(local), 403);
}

TEST(BuilderEvents, AreToldByTheResultOfATool) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"siteChangeProposal":true,"siteUpdated":true})",
       R"(site_change_proposal {"siteChangeProposal":true,"siteUpdated":true})"},
      {R"({"designSystemUpdated":true,"designSystemId":3,"more":1})", R"(design_system_updated {"designSystemId":3})"},
      {R"({"generatedImages":true})", R"(generated_images {"images":null})"},
      {R"({"siteUpdated":"true"})", "none"},
      {"null", "none"},
  };
  for (const auto& [result, expected] : cases) {
    auto event = builderEvent(*json::decode<json::Value>(result));
    EXPECT_EQ(event ? event->name + " " + event->data.text : "none", expected);
  }
}

}  // namespace
}  // namespace pelora::chat
