/*
 * Follows an edit proposal from a tool's result to the page that watches the conversation. A hook
 * that runs after a tool call hands a marked result to the daemon's route, which queues a frame
 * for the subscribers of that conversation's generation. One bridge serves both ends, so the first
 * test must start a server and save its port before it calls a tool, while the second posts to the
 * route directly.
 */
#include "agents/chat/edit_proposals.h"

#include <gmock/gmock.h>

#include "bridge/daemon_calls.h"
#include "bridge/generations.h"
#include "bridge/process_context.h"
#include "fakes/bridge.h"
#include "fakes/call.h"
#include "fakes/patience.h"
#include "fakes/variable.h"
#include "http/server.h"

namespace pelora::agents {
namespace {

// This process as both: the daemon, and the MCP server of an agent that chats in conversation 12.
class EditProposals : public testing::Test {
 protected:
  EditProposals() {
    room.answer(http::anyMethod, "/internal/edit-proposal",
                fromOwnProcess(http::with(handleInternalEditProposal, *bridge)));
    toolbox.afterCall(surfaceEditProposals(*bridge));
    for (const auto* name : {"propose_edit", "other"}) {
      // The tools return what the member holds at the time of the call, so a test sets it first.
      auto answer = [this](const Context&, const json::Raw&) -> Result<json::Raw> { return result; };
      fakes::need(toolbox.add({{.name = name, .run = answer}}));
    }
  }

  const Context patience = fakes::patience();
  fakes::TestBridge bridge;
  Room room;
  Toolbox toolbox{*bridge};
  json::Raw result;
};

TEST_F(EditProposals, ReachThoseWhoWatchTheConversation) {
  http::RouteTable routes;
  for (const auto& route : room.routes) ASSERT_TRUE(routes.add(route));
  http::Server daemon(http::guarded(routes));
  ASSERT_TRUE(daemon.listen("127.0.0.1", 0));
  ASSERT_TRUE(bridge->configuration().savePort(daemon.port()));
  auto page = bridge->generations().add(bridge.account(), "12", "cli:codex", [] {})->subscribe().frames;
  // True means that the call succeeded and its text came back unchanged; a failed call and an
  // altered result both give false.
  auto propose = [&](const char* tool, std::string meta) {
    result.text = fmt::format(R"({{"content":[],"_meta":{}}})", meta);
    auto answered = toolbox.invokeTool(patience, tool, {});
    return answered ? answered->text == result.text : false;
  };

  // Parsing this and writing it again could turn 1.50 into 1.5 or resolve the escapes, which the
  // comparison of the whole frame would show.
  std::string proposal = R"({"z":1.50,"editProposal":true,"contentMarkdown":"\u003cb> \ud83d\ude00"})";
  EXPECT_FALSE(propose("propose_edit", proposal)) << "nobody sees it";
  fakes::Variable conversation("PELORA_CONVERSATION_ID", " 12 ");
  EXPECT_TRUE(propose("other", proposal));
  EXPECT_TRUE(propose("propose_edit", R"({"editProposal":"true"})"));
  EXPECT_TRUE(propose("propose_edit", proposal));
  EXPECT_EQ(**page->pop(patience), "event: edit_proposal\ndata: " + proposal + "\n\n") << "as the agent's tool made it";
  // Three calls made one frame: neither the other tool nor a flag that is the string "true" counts
  // as a proposal.
  EXPECT_FALSE(page->poll());
  bridge->generations().get(bridge.account(), "12")->unsubscribe(page);
  EXPECT_FALSE(propose("propose_edit", proposal)) << "the window is closed";
}

TEST_F(EditProposals, AreDroppedWhenNobodyCanSeeThem) {
  auto page = bridge->generations().add(bridge.account(), "12", "cli:codex", [] {})->subscribe().frames;
  // The first key matches in spite of its case. A missing proposal, a blank conversation and one
  // without a generation give 204, unlike JSON that can't be read.
  const std::pair<const char*, int> cases[] = {
      {R"({"conversationid":"12","proposal":{}})", 200},
      {R"({"ConversationID":"12"})", 204},
      {R"({"ConversationID":" ","Proposal":{}})", 204},
      {R"({"ConversationID":"13","Proposal":{}})", 204},
      {"{", 400},
  };
  for (const auto& [body, status] : cases) {
    auto reply = fakes::call(room, "POST", "/internal/edit-proposal", body,
                             {{"X-Pelora-Internal-Secret", internalLoopbackSecret()}});
    EXPECT_EQ(reply.status, status) << body;
  }
}

}  // namespace
}  // namespace pelora::agents
