#include "agents/access/permission_tools.h"

#include <gtest/gtest.h>

#include <future>

#include "agents/access/broker.h"
#include "base/json_value.h"
#include "bridge/generations.h"
#include "fakes/bridge.h"
#include "fakes/call.h"
#include "fakes/patience.h"
#include "fakes/variable.h"
#include "http/server.h"
#include "wiki/schema.h"

namespace pelora::agents {
namespace {

const http::Headers page = {{"Origin", "pelora-app://localhost"}};

// An agent's tool server and the daemon, with a run that asks for everything.
class PermissionToolsTest : public testing::Test {
 protected:
  void SetUp() override {
    fakes::need(toolbox.add(tools(*bridge)));
    for (const auto& route : room.routes) fakes::need(routes.add(route));
    fakes::need(daemon->listen("127.0.0.1", 0));
    fakes::need(bridge->configuration().savePort(daemon->port()));
  }
  void TearDown() override {
    patience.cancel();
    daemon.reset();
    bridge->tasks().stop();
  }

  // What the agent reads.
  std::future<std::string> call(std::string tool, std::string arguments, const Context& context) {
    return std::async(std::launch::async, [=, this] {
      auto result = toolbox.invokeTool(context, tool, {arguments});
      if (!result) return result.error().text();
      return json::Value::parse(result->text)["content"][0]["text"].get<std::string>();
    });
  }
  std::future<std::string> call(std::string tool, std::string arguments) {
    return call(std::move(tool), std::move(arguments), patience);
  }

  std::string shownID() {
    auto frame = watching->pop(patience);
    return frame ? json::Value::parse((*frame)->substr((*frame)->find('{')))["reqId"] : json::Value("");
  }

  int decide(json::Value decision) {
    return fakes::call(room, "POST", "/code-agent/permission-decision", decision.dump(), page).status;
  }

  Context patience = fakes::patience();
  fakes::TestBridge bridge{{wiki::schema()}};
  Broker broker{*bridge};
  Toolbox toolbox{*bridge};
  Room room = broker.room([](std::string_view id) {
    return id == "run-1"
               ? std::optional(Asker{.genKey = "run-1", .sessionKey = "42", .posture = PermissionPosture::ask})
               : std::nullopt;
  });
  http::RouteTable routes;
  std::unique_ptr<http::Server> daemon = std::make_unique<http::Server>(http::guarded(routes));
  fakes::Variable run{"PELORA_RUN_ID", "run-1"}, conversation{"PELORA_CONVERSATION_ID", ""};
  std::shared_ptr<Generation> generation = bridge->generations().add(bridge.account(), "run-1", "", {});
  Generation::Subscriber watching = generation->subscribe().frames;
};

TEST_F(PermissionToolsTest, ADecisionReachesTheAgentInItsOwnForm) {
  struct Case {
    std::string arguments;
    json::Value decision;
    std::string result;
  };
  const Case cases[] = {
      {R"({"tool_name":"Bash","tool_input":{"command":"ls"}})", {{"verdict", " Allow"}}, R"({"behavior":"allow"})"},
      {R"({"tool_name":"Bash","input":{"z":1.0,"command":"ls"},"tool_use_id":"7"})",
       {{"verdict", "allow"}, {"updatedInput", nullptr}},
       R"({"behavior":"allow","updatedInput":{"z":1.0,"command":"ls"}})"},
      {R"({"tool_name":"Bash","input":{"command":"ls"}})",
       {{"verdict", "allow"}, {"updatedInput", {{"command", "ls -l"}}}},
       R"({"behavior":"allow","updatedInput":{"command":"ls -l"}})"},
      {R"({"tool_name":"Bash","input":{"command":"ls"}})",
       {{"verdict", "deny"}},
       R"({"behavior":"deny","message":"Denied by the user."})"},
  };
  for (auto row : cases) {
    auto asked = call("request_permission", row.arguments);
    row.decision["reqId"] = shownID();
    EXPECT_EQ(decide(row.decision), 200);
    EXPECT_EQ(decide(row.decision), 404) << "a second click";
    EXPECT_EQ(asked.get(), row.result);
  }
}

TEST_F(PermissionToolsTest, AQuestionGetsTheAnswer) {
  const std::string fallback = "(the user did not provide an answer; proceed using your best judgement)";
  for (const auto& [answer, read] : {std::pair<std::string, std::string>(" the first ", "the first"), {"", fallback}}) {
    auto asked = call("ask_user", R"({"question":"Which?","options":[1,"yes",null,"no"]})");
    auto frame = watching->pop(patience).value();
    auto shown = json::Value::parse(frame->substr(frame->find('{')));
    EXPECT_EQ(shown["options"], json::Value({"yes", "no"}));
    EXPECT_EQ(decide({{"reqId", shown["reqId"]}, {"verdict", "allow"}, {"answer", answer}}), 200);
    EXPECT_EQ(asked.get(), read);
    if (answer.empty()) continue;
    EXPECT_NE((*watching->pop(patience))->find("question.resolved"), std::string::npos) << "for the run's session";
  }
  EXPECT_EQ(call("ask_user", R"({"question":"  "})").get(), "question is required");
}

TEST_F(PermissionToolsTest, BadDecisionsLeaveTheQuestionOpen) {
  auto asked = call("request_permission", R"({"tool_name":"Bash","input":{"command":"ls"}})");
  auto id = shownID();
  auto decision = json::Value{{"reqId", id}, {"verdict", "allow"}}.dump();
  EXPECT_EQ(fakes::call(room, "POST", "/code-agent/permission-decision", decision).status, 403) << "no page";
  EXPECT_EQ(decide({{"reqId", id}, {"verdict", "maybe"}}), 400);
  EXPECT_EQ(decide({{"reqId", id}, {"verdict", "allow"}, {"updatedInput", "ls"}}), 400);
  EXPECT_EQ(broker.pendingFor("run-1").size(), 1u);
  EXPECT_EQ(decide({{"reqId", id}, {"verdict", "deny"}}), 200);
  EXPECT_EQ(asked.get(), R"({"behavior":"deny","message":"Denied by the user."})");
}

TEST_F(PermissionToolsTest, TheQuestionGoesWithItsAgent) {
  auto agent = patience.child();
  auto asked = call("request_permission", R"({"tool_name":"Bash","input":{"command":"ls"}})", agent);
  auto id = shownID();
  agent.cancel();
  EXPECT_EQ(asked.get(), R"({"behavior":"deny","message":"permission broker unreachable"})");
  daemon->finish(5s);  // until the daemon has noticed
  EXPECT_EQ(decide({{"reqId", id}, {"verdict", "allow"}}), 404);
}

TEST_F(PermissionToolsTest, WhateverFailsIsANo) {
  auto asked = call("request_permission", R"({"tool_name":"Bash","input":{"command":"ls"}})");
  shownID();
  bridge->requestShutdown();
  EXPECT_EQ(asked.get(), R"({"behavior":"deny","message":"Run stopped before a decision was made."})");

  run.set("gone");
  const auto denied = [&] { return call("request_permission", R"({"tool_name":"Read","input":{}})").get(); };
  EXPECT_EQ(denied(), R"({"behavior":"deny","message":"No active Pelora question UI is attached to this request."})");
  daemon.reset();
  EXPECT_EQ(denied(), R"({"behavior":"deny","message":"permission broker unreachable"})");
  fakes::need(bridge->configuration().savePort(0));
  EXPECT_EQ(denied(), R"({"behavior":"deny","message":"permission broker unavailable"})");
}

// A chat has no run: its conversation asks.
TEST_F(PermissionToolsTest, AChatAsksAsItsConversation) {
  run.set("");
  conversation.set("7");
  auto chat = bridge->generations().add(bridge.account(), "7", "", {});
  watching = chat->subscribe().frames;
  auto asked = call("request_permission", R"({"tool_name":"Edit","input":{"file_path":"a.cpp"}})");
  EXPECT_EQ(decide({{"reqId", shownID()}, {"verdict", "allow"}}), 200);
  EXPECT_EQ(asked.get(), R"({"behavior":"allow","updatedInput":{"file_path":"a.cpp"}})");
  chat->finish();
  EXPECT_NE(call("request_permission", R"({"tool_name":"Read"})").get().find("No active"), std::string::npos);
}

}  // namespace
}  // namespace pelora::agents
