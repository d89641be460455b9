#include "turns_daemon.h"

namespace pelora::runtime {
namespace {

using testing::ElementsAre;

class TurnsTest : public testing::Test {
 protected:
  // A turn to its end.
  std::vector<std::string> take(const std::string& session, std::string_view requestID = "r1",
                                std::string_view more = {}) {
    return linesOf(daemon.ask("POST", session + "/turn", turn(requestID, more)).body);
  }
  static std::string turn(std::string_view requestID, std::string_view more = {}) {
    return fmt::format(R"({{"requestId":"{}","input":"hello"{}}})", requestID, more);
  }

  fakes::Cloud cloud;
  fakes::Folder folder;
  std::shared_ptr<fakes::ScriptedAdapter> agent = std::make_shared<fakes::ScriptedAdapter>();
  TurnsDaemon daemon{folder.path(), cloud.apiBase(), agent};
};

TEST_F(TurnsTest, ATurnIsDoneOnceHoweverOftenItIsAskedFor) {
  auto session = daemon.admit();
  auto first = daemon.ask("POST", session + "/turn", turn("r1"));
  EXPECT_THAT(linesOf(first.body),
              ElementsAre("message.completed assistant Hello", "status.changed completed", "done completed"));
  EXPECT_EQ(first.headers().get("Content-Type"), "text/event-stream");
  agent->instance.health.state = "unavailable";  // nobody needs it for what is there
  EXPECT_EQ(daemon.ask("POST", session + "/turn", turn("r1")).body, first.body);
  EXPECT_THAT(agent->told(), ElementsAre("start: hello"));
  EXPECT_THAT(linesOf(daemon.ask("GET", session + "/events?after=2").body),
              ElementsAre("status.changed completed", "done completed"));
}

TEST_F(TurnsTest, SaysWhyItRefuses) {
  auto session = daemon.admit();
  const std::tuple<std::string, std::string, std::string, int, std::string> cases[] = {
      {"GET", session + "/turn", "{}", 405, "POST only"},
      {"POST", session + "/turn", "{", 400, "bad JSON: "},
      {"POST", session + "/turn", "{}", 400, "requestId is required"},
      {"POST", "/nobody/turn", turn("r"), 404, "local AI runtime resource not found"},
      {"POST", session + "/turn", turn("r", R"(,"providerInstanceId":"claude-desktop")"), 409, "activeSegmentId"},
      {"POST", "", R"({"logicalConversationId":"a","providerInstanceId":"no"})", 404, "resource not found"},
      {"GET", session + "/events?after=x", "", 400, "after must be"},
      {"POST", session + "/stop", "", 409, "no AI turn is running in this session"},
      {"POST", session + "/approval", R"({"decision":"perhaps"})", 400, "decision must be allow or deny"},
  };
  for (const auto& [method, path, body, status, text] : cases) {
    auto reply = daemon.ask(method, path, body);
    EXPECT_EQ(reply.status, status) << path << reply.body;
    EXPECT_THAT(reply.body, testing::HasSubstr(text));
  }
  EXPECT_EQ(fakes::call(daemon.room, "GET", "/ai-runtime/session" + session).body, "origin not allowed\n");
  agent->instance.health.state = "updating";
  EXPECT_EQ(daemon.ask("POST", session + "/turn", turn("r")).status, 503);
  need(daemon.bridge->configuration().update([](Config& config) { config.userID = 0; }));
  EXPECT_EQ(daemon.ask("GET", session).status, 401);
  EXPECT_TRUE(agent->told().empty());
}

TEST_F(TurnsTest, EndsAsTheAgentDid) {
  const std::pair<fakes::ScriptedAdapter::Script, std::vector<std::string>> cases[] = {
      {[](auto&) {},
       {"error execution_failed runtime adapter returned an empty event stream", "status.changed failed",
        "done failed"}},
      {[](auto& stage) { stage.status("running"); },
       {"status.changed running", "error execution_failed the runtime stopped before finishing this turn",
        "status.changed failed", "done failed"}},
      {[](auto& stage) { stage.say("Hi"); },
       {"message.completed assistant Hi", "status.changed completed", "done completed"}},
      {[](auto& stage) {
         stage.status("completed");  // idle for a moment
         stage.status("interrupted");
       },
       {"status.changed completed", "status.changed interrupted", "done interrupted"}},
      {[](auto& stage) {
         stage.tell("message.delta", {});  // one that is no good
         stage.status("canceled");
       },
       {"status.changed canceled", "status.changed cancelled", "done cancelled"}},
  };
  auto session = daemon.admit();
  for (int number = 0; const auto& [script, lines] : cases) {
    agent->then(script);
    EXPECT_EQ(take(session, std::to_string(++number)), lines);
  }
}

}  // namespace
}  // namespace pelora::runtime
