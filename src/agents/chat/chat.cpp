#include "agents/chat/chat.h"

#include "agents/access/agent_facts.h"
#include "agents/adapters/coding_agent.h"
#include "agents/chat/edit_proposals.h"
#include "agents/turns/conversation_folders.h"
#include "bridge/daemon_calls.h"
#include "chat/chat_streams.h"
#include "http/replies.h"

namespace pelora::agents {

namespace {

constexpr std::size_t longestRequest = 70 << 20;  // pictures are in it
constexpr std::size_t mostImages = 10;

Result<> check(const AgentChatRequest& request) {
  const auto& cli = request.access.cli;
  TRY(checkSupportedCLI(cli));
  if (!request.images.empty() && cli != "codex") return fail("direct image input is supported for Codex CLI chat only");
  if (request.images.size() > mostImages) return fail("too many images: maximum {}", mostImages);
  if (saidBy("user", request.messages).empty()) return fail("at least one user message is required");
  return {};
}

std::string forHeader(std::string id) {
  std::replace_if(
      id.begin(), id.end(), [](unsigned char c) { return c < ' ' || c == 0x7f; }, ' ');
  return id;
}

}  // namespace

Room Chat::room() {
  Room room;
  auto chat = http::with(&Chat::handleCodeAgentChat, *this);
  room.answer("POST", "/code-agent/chat", http::until(ground_.bridge.shutdownRequested(), chat));
  room.answer(http::anyMethod, "/internal/edit-proposal",
              fromOwnProcess(http::with(handleInternalEditProposal, ground_.bridge)));
  return room;
}

void Chat::handleCodeAgentChat(http::Request& request, http::ResponseWriter& reply) {
  auto& bridge = ground_.bridge;
  auto refuse = [&](int status, std::string_view text) { http::writeError(reply, status, text); };
  auto chat = http::readJSON<AgentChatRequest>(request, longestRequest);
  if (!chat) return refuse(400, "bad JSON: " + chat.error().text());
  auto account = accountOf(*bridge.config());  // somebody else may sign in while programs are looked for
  auto& access = chat->access;
  if (auto applied = applyChatExecution(access); !applied) return refuse(400, applied.error().text());
  access.cli = normalizeCLI(access.cli);
  access.model = normalizeSubscriptionCLIModel(access.cli, access.model);
  access.reasoningEffort = normalizeReasoningEffort(access.reasoningEffort);
  if (auto checked = check(*chat); !checked) return refuse(400, checked.error().text());
  bool installed = ground_.launcher.hasProgram(request.context, access.cli);
  if (!installed) return refuse(400, cliNotFoundMessage(access.cli));
  auto id = text::trimmed(chat->conversationID);
  bool isTaken = id.starts_with("run-");  // by a run, which this would end
  if (id.empty() || isTaken || chat->isCompletionMode()) id = "cli-chat-" + newClientMsgID();
  auto folder = conversationFolder(*bridge.config(), account, id);
  if (!folder) return refuse(500, "prepare workspace: " + folder.error().text());
  auto service = resolveOpenRouterOverride(bridge, access);
  if (!service) return refuse(400, service.error().text());
  auto subscription = prepareSubscriptionEnvironment(bridge, access);
  if (!subscription) return refuse(400, subscription.error().text());

  reply.headers().set("X-Pelora-Conversation-Id", forHeader(id));
  if (isCloudConversationID(id)) reply.headers().set("X-Pelora-Bridge-Owns-Persistence", "1");

  auto context = bridge.context().within(24h);  // in which the user may answer a question; the rest takes less
  auto generation = bridge.generations().add(account, id, "cli:" + access.cli, [context] { context.cancel(); });
  ChatOrder order{.request = std::move(*chat),
                  .account = std::move(account),
                  .conversationID = std::move(id),
                  .folder = std::move(*folder),
                  .service = std::move(*service),
                  .subscription = std::move(*subscription)};
  auto turn = std::make_shared<ChatTurn>(ground_, context, generation, std::move(order));
  auto work = [turn = std::move(turn)] { turn->run(); };
  chat::runAndRelay(bridge, request.context, *generation, std::move(work), reply);
}

}  // namespace pelora::agents
