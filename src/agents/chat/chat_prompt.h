#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "agents/chat/chat_request.h"
#include "chat/skills.h"

namespace pelora::wiki {
class Wiki;
}

// The prompt that an agent's program gets for a turn of a chat.
namespace pelora::agents {

// How a prompt is made up, for the log. Sizes are in bytes.
struct CLIChatPromptDiagnostics {
  std::size_t messageCount = 0;
  std::size_t includedMessages = 0;  // those that aren't blank
  std::size_t userBytes = 0, assistantBytes = 0, systemBytes = 0;
  std::size_t identityBytes = 0, groundingBytes = 0, transcriptBytes = 0;
  std::size_t promptBytes = 0;
  std::string promptSHA256;
};

struct CLIChatPrompt {
  std::string text;
  CLIChatPromptDiagnostics diagnostics;
};

// What an agent's session knows already; each includes those before it.
enum class Known { nothing, conversation, context };

// For an agent that knows nothing: its instructions, what the wiki has on the user's question, and the conversation.
// For others: the context if that has changed, how to build where the chat is for that, and the user's last message.
CLIChatPrompt promptFor(wiki::Wiki& wiki, const Context& context, const AgentChatRequest& request, Known known);

std::string formatCLIChatPromptDiagnostics(std::string_view cli, std::string_view conversationID,
                                           const CLIChatPromptDiagnostics& diagnostics, chat::Skills& skills);

}  // namespace pelora::agents
