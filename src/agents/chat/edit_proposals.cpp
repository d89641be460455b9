#include "agents/chat/edit_proposals.h"

#include "bridge/daemon_calls.h"
#include "bridge/generations.h"
#include "bridge/process_context.h"
#include "http/replies.h"

namespace pelora::agents {

namespace {

struct EditProposal {
  std::string conversationID;
  json::Raw proposal;

  void members(auto&& json) {
    json("ConversationID", conversationID);
    json("Proposal", proposal);
  }
};

struct ToolResult {
  json::Raw meta;
  void members(auto&& json) { json("_meta", meta); }
};

struct Meta {
  bool editProposal = false;
  void members(auto&& json) { json("editProposal", editProposal); }
};

}  // namespace

Toolbox::Step surfaceEditProposals(Bridge& bridge) {
  return [&bridge](const Context& context, std::string_view tool, const json::Raw& result) -> Result<> {
    if (tool != "propose_edit") return {};
    auto meta = json::decode<ToolResult>(result.text).value_or(ToolResult()).meta;
    if (!json::decode<Meta>(meta.text).value_or(Meta()).editProposal) return {};
    const EditProposal proposal{toolContextFromEnv().stream(), std::move(meta)};
    auto reply = callDaemon(bridge, context.within(3s), "/internal/edit-proposal", json::encode(proposal));
    if (reply && reply->status == 200) return {};
    return fail("The edit can't be shown here: no open Pelora chat takes it. Tell the user what you would change.");
  };
}

void handleInternalEditProposal(http::Request& request, http::ResponseWriter& reply, Bridge& bridge) {
  auto message = http::readJSON<EditProposal>(request);
  if (!message) return http::writeError(reply, 400, "bad JSON: " + message.error().text());
  auto conversation = text::trimmed(message->conversationID);
  auto account = accountOfCaller(request, bridge);
  auto generation = conversation.empty() ? nullptr : bridge.generations().get(account, conversation);
  // Clients that join the stream later only get its text.
  bool isSeen = generation && generation->hasSubscribers();
  if (!isSeen || message->proposal.text.empty()) return reply.start(204);
  generation->record("edit_proposal", json::encode(message->proposal));  // on one line
  http::writeOK(reply);
}

}  // namespace pelora::agents
